#include "ingestor/extractors/writing/transcript.h"

#include "base/json/reader.h"
#include "base/lists.h"
#include "base/text.h"
#include "formats/text_decoding.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>

namespace vembra::ingestor::extractors::crm_comms {

namespace {
struct TranscriptEntry {
    std::optional<std::string> timestamp;
    std::string speaker; // empty when nobody knows
    std::string text;
};
using Entries = std::vector<TranscriptEntry>;

// What one person says in a row is one entry, up to a length.
void push_transcript_entry(Entries& entries, TranscriptEntry entry)
{
    constexpr size_t MOST_BYTES = 600;
    if (entries.empty() || entries.back().speaker != entry.speaker
        || entries.back().text.size() + entry.text.size() >= MOST_BYTES)
        return entries.push_back(std::move(entry));
    (entries.back().text += entries.back().text.ends_with(' ') ? "" : " ") += entry.text;
}

std::string clean_timestamp(std::string_view text)
{
    text = text::next_word(text);
    return std::string(text.substr(0, text.find_first_of(".,")));
}

// Live captions say the last words of the line before again.
std::string new_caption_text(std::string_view previous, std::string_view text)
{
    if (previous.empty() || text.empty())
        return std::string(text);
    if (text.starts_with(previous))
        return std::string(text::trim(text.substr(previous.size())));
    std::vector<std::string_view> const before = text::words(previous);
    std::vector<std::string_view> const words = text::words(text);
    for (size_t k = std::min(before.size(), words.size()); k >= 2; --k) {
        if (std::equal(before.end() - ptrdiff_t(k), before.end(), words.begin()))
            return text::join(std::vector(words.begin() + ptrdiff_t(k), words.end()), " ");
    }
    return std::string(text);
}

// "<v Ann>Hello" says who speaks; all other tags are layout.
std::string without_tags(std::string_view text, std::string& speaker)
{
    std::string result;
    while (!text.empty()) {
        size_t const begin = std::min(text.find('<'), text.size());
        result += text.substr(0, begin);
        text.remove_prefix(begin);
        size_t const end = text.find('>');
        if (end == text.npos)
            return result.append(text);
        std::string_view const tag = text::trim(text.substr(1, end - 1));
        if (speaker.empty() && text::starts_with_any(tag, {"v ", "v."}))
            speaker = text::trim(tag.substr(std::min(tag.find(' '), tag.size())));
        text.remove_prefix(end + 1);
    }
    return result;
}

// "Ann: Hello"
void split_speaker(TranscriptEntry& entry)
{
    constexpr size_t LONGEST_NAME = 40;
    size_t const colon = entry.text.find(": ");
    std::string_view const name = std::string_view(entry.text).substr(0, std::min(colon, entry.text.size()));
    bool const is_name = colon != entry.text.npos && !name.empty() && name.size() <= LONGEST_NAME
        && !text::contains(name, "http")
        && text::runs_of(name,
               [](char32_t c) {
                   return text::is_letter_or_number(c) || text::is_white_space(c) || c == '-' || c == '.';
               })
            == std::vector {name};
    if (!is_name)
        return;
    entry.speaker = text::trim(name);
    entry.text = text::trim(std::string_view(entry.text).substr(colon + 2));
}

Entries extract_transcript(std::string_view text)
{
    Entries entries;
    std::string previous;
    std::vector<std::string_view> const lines = text::lines(text);
    auto const end_of_block = [&](size_t at) {
        while (at < lines.size() && !text::trim(lines[at]).empty())
            ++at;
        return at;
    };
    for (size_t at = 0; at < lines.size(); ++at) {
        if (text::starts_with_any(text::trim(lines[at]), {"WEBVTT", "NOTE", "STYLE", "REGION"})) {
            at = end_of_block(at);
        } else if (size_t const arrow = lines[at].find("-->"); arrow != lines[at].npos) {
            size_t const end = end_of_block(at + 1);
            TranscriptEntry entry {clean_timestamp(lines[at].substr(0, arrow)), "", ""};
            std::string const spoken =
                text::join(std::vector(lines.begin() + ptrdiff_t(at) + 1, lines.begin() + ptrdiff_t(end)), " ");
            entry.text = text::collapse_white_space(without_tags(spoken, entry.speaker));
            if (entry.speaker.empty())
                split_speaker(entry);
            std::string fresh = new_caption_text(previous, entry.text);
            previous = std::exchange(entry.text, std::move(fresh));
            if (!entry.text.empty())
                push_transcript_entry(entries, std::move(entry));
            at = end;
        }
    }
    return entries;
}

// The members of a JSON object, each as it stands in the file.
using Members = std::map<std::string, std::string_view, std::less<>>;
std::optional<Members> members_of(std::string_view json)
{
    Members members;
    json::Reader reader(json);
    Result<void> const read = reader.object([&](std::string_view key) -> Result<void> {
        std::string const name(key);
        members[name] = TRY(reader.raw());
        return {};
    });
    return read ? std::optional(std::move(members)) : std::nullopt;
}

std::string_view first_member(Members const& members, std::initializer_list<std::string_view> names)
{
    for (std::string_view const name : names) {
        if (auto const found = members.find(name); found != members.end())
            return found->second;
    }
    return "";
}

std::string string_in(std::string_view json)
{
    std::string text;
    return json::Reader(json).read(text) ? std::string(text::trim(text)) : "";
}

template <typename Each> bool each_element(std::string_view json, Each&& each)
{
    json::Reader reader(json);
    return reader.peek() == json::Reader::Kind::Array && reader.array([&]() -> Result<void> {
        each(TRY(reader.raw()));
        return {};
    });
}

std::string sentences_in(std::string_view json)
{
    std::vector<std::string> sentences;
    each_element(json, [&](std::string_view element) {
        auto const members = members_of(element);
        std::string text = string_in(members ? first_member(*members, {"text"}) : element);
        if (!text.empty())
            sentences.push_back(std::move(text));
    });
    return text::join(sentences, " ");
}

std::optional<std::string> timestamp_in(std::string_view json)
{
    if (json.empty())
        return std::nullopt;
    json::Reader reader(json);
    if (reader.peek() == json::Reader::Kind::String)
        return clean_timestamp(string_in(json));
    double number = 0;
    if (reader.peek() != json::Reader::Kind::Number || !reader.read(number))
        return "";
    auto const seconds = uint64_t(std::clamp(number, 0.0, 1e18));
    return fmt::format("{:02}:{:02}:{:02}", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

Entries parse_json_transcript(std::string_view json)
{
    if (auto const document = members_of(json))
        json = first_member(*document, {"utterances", "segments", "messages"});
    Entries entries;
    each_element(json, [&](std::string_view element) {
        auto const members = members_of(element);
        if (!members)
            return;
        std::string text = string_in(first_member(*members, {"text", "content", "sentence"}));
        if (text.empty())
            text = sentences_in(first_member(*members, {"sentences"}));
        if (!text.empty())
            push_transcript_entry(entries,
                {timestamp_in(first_member(*members, {"start", "startTime", "timestamp"})),
                    string_in(
                        first_member(*members, {"speaker", "speakerName", "speaker_name", "user", "participant"})),
                    std::move(text)});
    });
    return entries;
}

std::string line_of(TranscriptEntry const& entry)
{
    std::string line = entry.timestamp && !entry.timestamp->empty() ? "[" + *entry.timestamp + "] " : "";
    line += entry.speaker + (entry.speaker.empty() ? "" : ": ");
    return line + entry.text;
}

Sections pack_transcript(Entries const& entries)
{
    constexpr size_t MOST_BYTES = 1'200;
    Sections sections;
    std::string buffer;
    std::string first;
    std::string last;
    auto const flush = [&] {
        bool const has_times = !first.empty() && !last.empty();
        sections.push_back({has_times ? fmt::format("Transcript {}\u2013{}", first, last)
                                      : fmt::format("Transcript Segment {}", sections.size() + 1),
            std::string(text::trim(std::exchange(buffer, "")))});
        first.clear();
    };
    for (TranscriptEntry const& entry : entries) {
        std::string const line = line_of(entry);
        if (!buffer.empty() && buffer.size() + line.size() >= MOST_BYTES)
            flush();
        if (entry.timestamp) {
            if (first.empty())
                first = *entry.timestamp;
            last = *entry.timestamp;
        }
        (buffer += buffer.empty() ? "" : "\n") += line;
    }
    if (!text::trim(buffer).empty())
        flush();
    return sections;
}
} // namespace

Sections read_transcript(ByteView file)
{
    std::string const all = formats::read_text(file);
    std::string_view const text = text::trim(all);
    Entries entries;
    if (text::starts_with_any(text, {"{", "["}))
        entries = parse_json_transcript(text);
    if (entries.empty())
        entries = extract_transcript(text);
    return pack_transcript(entries);
}

} // namespace vembra::ingestor::extractors::crm_comms
