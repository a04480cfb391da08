#include "llm/answer/for_assistants.h"

#include "base/lists.h"
#include "base/text.h"
#include "llm/answer/places.h"
#include "rules/directives.h"
#include "storage/search/excerpts.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <set>

namespace vembra::llm {

namespace {
using records::ChatCitation;

// By bench/questions these hold 95 % of the answers that all passages hold, in half of the bytes.
constexpr size_t WHOLE_PASSAGES = 2;
constexpr size_t LONGEST_PASSAGE = 1200; // characters
constexpr size_t STRETCH = 160; // of the others

double weight_of(std::span<storage::QuestionWord const> words, std::span<storage::WordPlace const> places)
{
    std::set<size_t> held;
    for (storage::WordPlace const& place : places)
        held.insert(place.word);
    double weight = 0;
    for (size_t const word : held)
        weight += words[word].weight;
    return weight;
}

// Begins with the last sentence that holds most of the question: what follows it tells more than what stands before.
std::string stretch_of(std::span<storage::QuestionWord const> words, std::string_view text)
{
    auto const places = find_words(words, text);
    size_t best = 0;
    double most = 0;
    auto first = places.begin();
    for (size_t begin = 0, end = 0; begin < text.size(); begin = end) {
        end = text.find_first_of("\n.!?", begin);
        while (end < text.size() && text[end] != '\n' && end + 1 < text.size() && text[end + 1] > ' ')
            end = text.find_first_of("\n.!?", end + 1);
        end = std::min(end, text.size() - 1) + 1;
        auto const last = std::find_if(first, places.end(), [&](auto const& place) { return place.at >= end; });
        if (double const weight = weight_of(words, {first, last}); weight > 0 && weight >= most) {
            most = weight;
            bool const is_far = first->at - begin > STRETCH / 2; // in a long one
            best = is_far ? first->at : begin;
        }
        first = last;
    }
    std::string_view const rest = text::trim(text.substr(best));
    std::string_view const part = text::first_chars(rest, STRETCH);
    if (part.size() == rest.size())
        return std::string(part);
    return fmt::format("{}...", text::trim_end(part.substr(0, part.find_last_of(" \n"))));
}

// Whatever stands between the words, and in whichever case.
bool tells(std::string_view text, std::string_view words)
{
    auto const bare = [](std::string_view part) {
        return " " + text::join(text::alphanumeric_runs(text::lower(part)), " ") + " ";
    };
    return text::alphanumeric_runs(words).empty() || text::contains(bare(text), bare(words));
}

// Passages overlap, and a letter's head stands over each of its parts.
std::string without_told_lines(std::string_view text, std::set<std::string>& told)
{
    constexpr size_t SHORT = 20; // may mean something else each time
    std::vector<std::string_view> lines;
    for (std::string_view const line : text::lines(text)) {
        if (text::trim(line).size() < SHORT || told.emplace(text::trim(line)).second)
            lines.push_back(line);
    }
    return text::join(lines, "\n");
}

struct Entry {
    ChatCitation const& passage;
    std::vector<std::string> notes; // its times, and where it stands
    std::string text = {};
    uint64_t earlier = 0; // the number of another passage of this document
};

// "[2] Lease (2027-02-03, Page 4) /home/ann/house.pdf", and then "[3] in [2] (Page 9)". A title that the path or the
// text tells isn't told again.
std::string written(Entry const& entry)
{
    ChatCitation const& passage = entry.passage;
    if (entry.earlier)
        return fmt::format("[{}] in [{}]{}\n{}", passage.citation_index, entry.earlier,
            entry.notes.empty() ? "" : fmt::format(" ({})", text::join(entry.notes, ", ")), entry.text);
    bool const is_told = tells(passage.file_path_or_url + "\n" + entry.text, passage.title);
    std::string text = fmt::format(
        "[{}] {}({})", passage.citation_index, is_told ? "" : passage.title + " ", text::join(entry.notes, ", "));
    if (!passage.file_path_or_url.empty())
        text += " " + passage.file_path_or_url;
    return entry.text.empty() ? text : text + "\n" + entry.text;
}

// When a window was open: "2027-02-03 09:05–10:30", where the end is known.
std::string time_of_window(ChatCitation const& window, TimeZone const& zone)
{
    constexpr size_t CLOCK = 5;
    std::string const start = date_of(window, zone);
    std::string const place = window.locator_label.value_or("");
    size_t const at = start.size() < CLOCK ? place.npos : place.find(start.substr(start.size() - CLOCK));
    return at == place.npos ? start : start.substr(0, start.size() - CLOCK) + place.substr(at);
}
} // namespace

std::string_view told_place(std::optional<std::string> const& locator_label)
{
    constexpr std::string_view UNNAMED = "Section";
    std::string_view const place = locator_label ? std::string_view(*locator_label) : std::string_view();
    return text::trim(place.ends_with(UNNAMED) && (place == UNNAMED || place.ends_with("] Section"))
            ? place.substr(0, place.size() - UNNAMED.size())
            : place);
}

std::vector<std::string> write_for_assistants(
    std::span<storage::QuestionWord const> words, std::span<ChatCitation const> passages, TimeZone const& zone)
{
    std::vector<Entry> entries;
    struct Document {
        uint64_t first_passage;
        std::set<std::string> lines = {};
    };
    std::map<std::string, Document> told;
    std::map<std::string, size_t> windows;
    size_t texts_told = 0;
    for (ChatCitation const& passage : passages) {
        std::string const source = passage.title + "\n" + passage.file_path_or_url;
        if (is_one_of(passage.source_kind, {"Session", "FocusBlock"})) { // their text says what stands around it
            auto const [known, is_new] = windows.emplace(source, entries.size());
            std::string const project = passage.project_name.value_or("");
            if (is_new)
                entries.push_back({passage, {}, tells(passage.title, project) ? "" : "Project: " + project});
            entries[known->second].notes.push_back(time_of_window(passage, zone));
            continue;
        }
        std::string const text = without_trails(passage.snippet);
        std::string const part = under_columns(passage,
            ++texts_told > WHOLE_PASSAGES ? stretch_of(words, text)
                                          : storage::Excerpts(words, LONGEST_PASSAGE).next(text, 0, {}).value_or(""));
        std::string const date = date_of(passage, zone);
        auto const [known, is_new] = told.emplace(source, Document {passage.citation_index});
        Entry& entry = entries.emplace_back(Entry {passage, {}});
        if (is_new)
            entry.notes.push_back(date);
        else
            entry.earlier = known->second.first_passage;
        // The newest of several versions is marked with its date, which stands here already.
        std::string place = text::replace_all(told_place(passage.locator_label), " • " + date, "");
        if (!place.empty() && !tells(passage.title + "\n" + part, place))
            entry.notes.push_back(std::move(place));
        size_t const chunk = passage.chunk_id.value_or("").rfind('#');
        if (part.size() < passage.snippet.size() / 2 && chunk != std::string::npos)
            entry.notes.push_back("from_chunk " + passage.chunk_id->substr(chunk + 1));
        entry.text = text::trim(rules::scrub_untrusted_directives(without_told_lines(part, known->second.lines)));
    }

    std::vector<std::string> texts;
    for (Entry const& entry : entries)
        texts.push_back(written(entry));
    return texts;
}

} // namespace vembra::llm
