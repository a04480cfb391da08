#include "rag/rank/version_labels.h"

#include "base/text.h"
#include "base/time.h"
#include "rag/candidate.h"
#include "rag/query/phrases.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>

namespace vembra::rag {

namespace {
using records::ChatCitation;

constexpr size_t LONGEST_EXTENSION = 6; // with its dot
constexpr std::string_view VERSION_WORDS[] = {"final", "draft", "rev", "updated", "latest"};

bool is_version_word(std::string_view word)
{
    auto const is_number = [](std::string_view text) {
        return !text.empty() && std::ranges::all_of(text, text::is_ascii_digit);
    };
    return is_one_of(word, VERSION_WORDS) || (word.starts_with('v') && is_number(word.substr(1)))
        || (word.size() == 4 && is_number(word));
}

struct Title {
    std::string name;
    std::string key; // what the titles of all versions of a document have in common
};

Title read_title(std::string_view title)
{
    std::string const lowered = text::ascii_lower(text::trim(title));
    std::string_view key = lowered;
    for (std::string_view kind : {"decision:", "note:"}) {
        if (key.starts_with(kind)) {
            key = text::trim(key.substr(kind.size()));
            break;
        }
    }
    size_t const dot = key.rfind('.');
    if (dot != key.npos && key.size() - dot <= LONGEST_EXTENSION)
        key = key.substr(0, dot);
    std::vector<std::string_view> words = text::alphanumeric_runs(key);
    Title result {.name = text::join(words, " ")};
    std::erase_if(words, is_version_word);
    result.key = text::join(words, " ");
    return result;
}

std::string_view folder_of(std::string_view path_or_url)
{
    return path_or_url.substr(0, path_or_url.find_last_of("/\\") + 1);
}

struct Version {
    ChatCitation* passage;
    std::string name;
    std::string source;

    // Every project has its README, so equal names mean something within one folder only.
    bool is_of_same_document(Version const& other) const
    {
        return source != other.source
            && (name != other.name
                || folder_of(passage->file_path_or_url) == folder_of(other.passage->file_path_or_url));
    }
};

std::string source_of(ChatCitation const& passage)
{
    return text::ascii_lower(
        passage.artifact_id && !passage.artifact_id->empty() ? *passage.artifact_id : passage.title);
}

std::string date_of(int64_t time_ms)
{
    constexpr int64_t LAST_DATE = 253'402'300'799'999; // the year 9999
    if (time_ms > LAST_DATE)
        return "unknown-date";
    CivilTime const date = civil_from_utc_ms(time_ms);
    return fmt::format("{:04}-{:02}-{:02}", date.year, date.month, date.day);
}

void label(ChatCitation& passage, int64_t newest)
{
    std::optional<std::string>& place = passage.locator_label;
    if (place && (text::contains(*place, "[LATEST") || text::contains(*place, "[EARLIER")))
        return;
    int64_t const time = epoch_ms(passage.timestamp_ms);
    std::string const mark = fmt::format("[{} • {}]", time == newest ? "LATEST" : "EARLIER", date_of(time));
    place = place ? mark + " " + *place : mark;
}
} // namespace

void label_result_versions(std::span<ChatCitation> passages)
{
    std::map<std::string, std::vector<Version>> groups;
    for (ChatCitation& passage : passages) {
        Title title = passage.timestamp_ms > 0 ? read_title(passage.title) : Title();
        if (title.key.size() > 1)
            groups[title.key].push_back({&passage, std::move(title.name), source_of(passage)});
    }
    for (auto& [key, group] : groups) {
        std::vector<Version> versions;
        std::ranges::copy_if(group, std::back_inserter(versions), [&](Version const& one) {
            return std::ranges::any_of(group, [&](Version const& other) { return one.is_of_same_document(other); });
        });
        auto const time_of = [](Version const& version) { return epoch_ms(version.passage->timestamp_ms); };
        auto const [oldest, newest] = std::ranges::minmax_element(versions, {}, time_of);
        if (versions.empty() || time_of(*oldest) == time_of(*newest))
            continue;
        for (Version const& version : versions)
            label(*version.passage, time_of(*newest));
    }
}

} // namespace vembra::rag
