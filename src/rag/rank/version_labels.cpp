#include "rag/rank/version_labels.h"

#include "base/date_text.h"
#include "base/lists.h"
#include "base/text.h"
#include "base/time.h"
#include "rag/candidate.h"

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

// What the titles of all versions of a document have in common.
std::string version_key(std::string_view title)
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
    std::erase_if(words, is_version_word);
    return text::join(words, " ");
}

bool may_be_versions(ChatCitation const& one, ChatCitation const& other)
{
    std::string const keys[] = {version_key(one.title), version_key(other.title)};
    std::vector<std::string_view> names[] = {text::alphanumeric_runs(keys[0]), text::alphanumeric_runs(keys[1])};
    std::ranges::sort(names, {}, &std::vector<std::string_view>::size);
    return !names[0].empty()
        && std::ranges::all_of(names[0], [&](std::string_view word) { return is_one_of(word, names[1]); });
}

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
    return date_text(civil_from_utc_ms(time_ms));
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
    std::map<std::string, std::vector<ChatCitation*>> groups;
    for (ChatCitation& passage : passages) {
        std::string key = passage.timestamp_ms > 0 ? version_key(passage.title) : "";
        if (key.size() > 1)
            groups[std::move(key)].push_back(&passage);
    }
    for (auto& [key, versions] : groups) {
        // A README in one folder is no version of that in another.
        std::erase_if(versions, [all = versions](ChatCitation const* one) {
            return std::ranges::any_of(all, [&](ChatCitation const* other) {
                std::string_view const paths[] = {one->file_path_or_url, other->file_path_or_url};
                return paths[0] != paths[1] && text::file_name(paths[0]) == text::file_name(paths[1]);
            });
        });
        if (versions.empty())
            continue;
        auto const time_of = [](ChatCitation const* version) { return epoch_ms(version->timestamp_ms); };
        auto const [oldest, newest] = std::ranges::minmax(versions, {}, time_of);
        bool const have_one_source = std::ranges::all_of(
            versions, [&](ChatCitation const* version) { return source_of(*version) == source_of(*versions[0]); });
        if (have_one_source || time_of(oldest) == time_of(newest))
            continue;
        for (ChatCitation* version : versions)
            label(*version, time_of(newest));
    }
}

void put_newest_first(std::span<storage::QuestionWord const> words, std::span<ChatCitation> passages)
{
    std::vector<std::vector<bool>> held;
    std::vector<float> scores;
    for (ChatCitation const& passage : passages) {
        auto& holds = held.emplace_back(words.size());
        for (auto const& place : find_words(words, passage.title + "\n" + passage.snippet))
            holds[place.word] = true;
        scores.push_back(passage.score);
    }
    for (size_t i = 1; i < passages.size(); ++i) {
        bool const says_all = !is_one_of(false, held[i]);
        size_t first = i; // that is as near and a day older
        for (size_t k = i; k-- > 0;) {
            if (held[k] == held[i] && has_text(passages[k]) && has_text(passages[i])
                && source_of(passages[k]) != source_of(passages[i])
                && (says_all || may_be_versions(passages[k], passages[i])) && passages[k].timestamp_ms > 0
                && epoch_ms(passages[k].timestamp_ms) + DAY_MS <= epoch_ms(passages[i].timestamp_ms))
                first = k;
        }
        std::rotate(&passages[first], &passages[i], &passages[i] + 1);
        std::rotate(held.begin() + ptrdiff_t(first), held.begin() + ptrdiff_t(i), held.begin() + ptrdiff_t(i) + 1);
    }
    for (size_t i = 0; i < passages.size(); ++i) { // the scores go on falling
        passages[i].score = scores[i];
        passages[i].citation_index = i + 1;
    }
}

} // namespace vembra::rag
