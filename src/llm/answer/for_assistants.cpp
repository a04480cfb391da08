#include "llm/answer/for_assistants.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "llm/answer/places.h"
#include "rag/rank/selection.h"
#include "rules/directives.h"
#include "storage/search/chunk_search.h"
#include "storage/search/excerpts.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <set>

namespace vembra::llm {

namespace {
using records::ChatCitation;

// Chosen with bench/questions.
constexpr size_t LONGEST_PASSAGE = 1200; // characters of the nearest one, and of the second
// Of the second when it says much less of what was asked, and of others when they say as much.
constexpr size_t LONGEST_DOUBTFUL = 500;
constexpr size_t STRETCH = 160; // of the rest, and on to the end of the sentence if that isn't far
constexpr size_t LONGEST_STRETCH = 280;
constexpr double MUCH_LESS = 0.5;
constexpr double AS_MUCH = 0.9;
constexpr double NOISE = 0.4; // what says less than this part of the nearest one has a word in common with the question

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

bool is_head_of_mail(std::string_view line)
{
    return text::starts_with_any(text::trim(line), {"Subject: ", "From: ", "To: ", "Cc: ", "Date: "});
}

// Begins with the last sentence that holds most of the question: what follows it tells more than what stands before. A
// mail's head and the name under a letter hold much of it and tell nothing.
std::string stretch_of(std::span<storage::QuestionWord const> words, std::string_view text)
{
    constexpr double NEAR_END = 0.8;
    if (text::char_len(text) <= LONGEST_STRETCH)
        return std::string(text);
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
        double const weight = is_head_of_mail(text.substr(begin, end - begin))
            ? 0
            : weight_of(words, {first, last}) * (text.size() - begin < STRETCH / 2 ? NEAR_END : 1);
        if (weight > 0 && weight >= most) {
            most = weight;
            bool const is_far = first->at - begin > STRETCH / 2; // in a long one
            best = is_far ? first->at : begin;
        }
        first = last;
    }
    std::string_view const rest = text::trim(text.substr(best));
    std::string_view const longest = text::first_chars(rest, LONGEST_STRETCH);
    if (longest.size() == rest.size())
        return std::string(rest);
    std::string_view const part = text::first_chars(rest, STRETCH);
    size_t end = part.size();
    while (end < longest.size() && rest[end - 1] != '\n' && !(text::contains(".!?", rest[end - 1]) && rest[end] <= ' '))
        ++end;
    if (end == longest.size())
        end = std::min(part.size(), part.find_last_of(" \n"));
    return fmt::format("{}...", text::trim_end(rest.substr(0, end)));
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
    size_t earlier = 0; // the number of another passage of this document
};

// "Notes on the roof - gedit" and "Decision: Slate" say what a path or text tells without the last or first word.
std::string_view untold_title(ChatCitation const& passage, std::string_view text)
{
    constexpr std::string_view DECISION = "Decision: ";
    std::string_view const title = passage.title;
    if (title.starts_with(DECISION) && tells(text, title.substr(DECISION.size())))
        return "Decision";
    return tells(fmt::format("{}\n{}", passage.file_path_or_url, text), title) ? std::string_view() : title;
}

// Whoever wrote a document mustn't pass for another source: no line of it begins as an entry does.
std::string without_false_entries(std::string_view text)
{
    static Pattern const NUMBER(R"((?m)^(\s*)\[(\d+)\])");
    return NUMBER.replace_all(
        text, [](Pattern::Match const& match) { return fmt::format("{}({})", match[1], match[2]); });
}

// "[2] Lease (2027-02-03, Page 4) /home/ann/house.pdf", and then "[3] in [2] (Page 9)". A folder is written once.
std::string written(Entry const& entry, size_t number, std::string& folder)
{
    std::string text = fmt::format("[{}] ", number);
    if (entry.earlier) {
        text += fmt::format("in [{}]", entry.earlier);
    } else if (std::string_view const title = untold_title(entry.passage, entry.text); !title.empty()) {
        text += text::collapse_white_space(title);
    }
    if (!entry.notes.empty())
        text += fmt::format("{}({})", text.ends_with(' ') ? "" : " ", text::join(entry.notes, ", "));
    std::string const path = text::replace_all(entry.passage.file_path_or_url, "\n", " ");
    if (!entry.earlier && !path.empty() && !path.starts_with("vembra://")) { // those lead nowhere
        std::string_view const name = text::file_name(path);
        std::string_view const its_folder = std::string_view(path).substr(0, path.size() - name.size());
        bool const is_told = !name.empty() && its_folder.size() > SAME_FOLDER.size() && its_folder == folder;
        text += fmt::format(" {}{}", is_told ? SAME_FOLDER : its_folder, name);
        folder = its_folder;
    }
    return entry.text.empty() ? text : text + "\n" + entry.text;
}

std::string text_of(ChatCitation const& passage)
{
    std::string const text = without_trails(passage.snippet);
    if (passage.source_kind == "VaultAnalytics") { // only its first line tells something when it's nothing
        std::vector<std::string_view> lines = text::split(text, "\n");
        auto const is_empty = [](std::string_view line) { return line.find_first_of("123456789") == line.npos; };
        lines.erase(std::remove_if(lines.begin() + 1, lines.end(), is_empty), lines.end());
        return text::join(lines, "\n");
    }
    return storage::is_written_overview(passage.chunk_id.value_or("")) ? rag::without_labels(text) : text;
}

// The number of the chunk in which a part of a passage ends. Short passages are filled up from the one before, and the
// part may lie there. 0 is the beginning.
size_t where_to_read_on(ChatCitation const& passage, size_t number, std::string_view text, std::string_view part)
{
    constexpr size_t LAST_WORDS = 40;
    size_t const own_length = passage.byte_end.value_or(0) - passage.byte_start.value_or(0);
    part = text::trim_end_chars(part, ". \n");
    part.remove_prefix(part.size() - std::min(part.size(), LAST_WORDS));
    size_t const at = text.find(part);
    bool const lies_before = own_length > 0 && at != text.npos && at + part.size() + own_length * 9 / 10 <= text.size();
    return lies_before && number > 0 ? number - 1 : number;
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
    // What headings are called where there is none.
    constexpr std::string_view UNNAMED[] = {
        "Section", "Email Headers", "Neural Intelligence Overview", "Category: decision"};
    std::string_view place = locator_label ? std::string_view(*locator_label) : std::string_view();
    for (std::string_view const name : UNNAMED) {
        if (place == name || place.ends_with(fmt::format("] {}", name)))
            place.remove_suffix(name.size());
    }
    return text::trim(place);
}

static std::vector<std::string> write(std::span<storage::QuestionWord const> words,
    std::span<ChatCitation const> passages, TimeZone const& zone, std::set<std::string> const& spoken_for, bool are_cut)
{
    std::vector<std::string> all;
    std::vector<double> weights;
    for (ChatCitation const& passage : passages) {
        all.push_back(text_of(passage));
        weights.push_back(weight_of(words, find_words(words, passage.title + "\n" + all.back())));
    }
    double const nearest = weights.empty() ? 0 : std::ranges::max(weights);

    std::vector<Entry> entries;
    struct Document {
        size_t first_passage;
        std::set<std::string> lines = {};
    };
    std::map<std::string, Document> told;
    std::map<std::string, size_t> windows;
    size_t texts_told = 0;
    for (size_t i = 0; i < passages.size(); ++i) {
        ChatCitation const& passage = passages[i];
        std::string const source = passage.title + "\n" + passage.file_path_or_url;
        bool const is_window = is_one_of(passage.source_kind, {"Session", "FocusBlock"});
        bool const may_be_noise = is_window || (passage.chunk_id && !spoken_for.contains(*passage.chunk_id));
        if (may_be_noise && texts_told > 1 && weights[i] < NOISE * nearest)
            continue;
        if (is_window) { // their text says what stands around it
            auto const [known, is_new] = windows.emplace(source, entries.size());
            std::string const project = passage.project_name.value_or("");
            if (is_new)
                entries.push_back({passage, {}, tells(passage.title, project) ? "" : "Project: " + project});
            entries[known->second].notes.push_back(time_of_window(passage, zone));
            continue;
        }
        ++texts_told;
        bool const is_near = texts_told <= 2;
        bool const is_doubtful = !is_near || (texts_told == 2 && may_be_noise && weights[i] < MUCH_LESS * nearest);
        bool const is_brief = !is_near && (nearest == 0 || weights[i] < AS_MUCH * nearest);
        size_t const longest = is_doubtful ? LONGEST_DOUBTFUL : LONGEST_PASSAGE;
        std::string const part = are_cut
            ? all[i]
            : under_columns(passage,
                is_brief ? stretch_of(words, all[i])
                         : storage::Excerpts(words, longest).next(all[i], 0, {}).value_or(""));
        std::string const date = date_of(passage, zone);
        auto const [known, is_new] = told.emplace(source, Document {entries.size() + 1});
        std::string const text(text::trim(
            without_false_entries(rules::scrub_untrusted_directives(without_told_lines(part, known->second.lines)))));
        if (!is_new && text.empty())
            continue;
        Entry& entry = entries.emplace_back(Entry {passage, {}, text});
        if (is_new)
            entry.notes.push_back(date);
        else
            entry.earlier = known->second.first_passage;
        // The newest of several versions is marked with its date, which stands here already.
        std::string place = text::replace_all(told_place(passage.locator_label), " • " + date, "");
        if (!place.empty() && !tells(passage.title + "\n" + part, place))
            entry.notes.push_back(std::move(place));
        std::string_view const chunk = passage.chunk_id ? std::string_view(*passage.chunk_id) : std::string_view();
        auto const number = text::number<size_t>(chunk.substr(chunk.rfind('#') + 1));
        bool const is_whole = part.size() >= all[i].size() / 2 && !text::trim_end(part).ends_with("...");
        if (size_t const next = number ? where_to_read_on(passage, *number, all[i], part) : 0;
            next > 0 && (are_cut || !is_whole))
            entry.notes.push_back(fmt::format("from_chunk {}", next));
    }

    std::vector<std::string> texts;
    std::string folder;
    for (Entry const& entry : entries)
        texts.push_back(written(entry, texts.size() + 1, folder));
    return texts;
}

std::vector<std::string> write_for_assistants(rag::RetrievalResult const& found, TimeZone const& zone)
{
    std::set<std::string> spoken_for; // by more than their words
    for (ChatCitation const& passage : found.passages) {
        std::string const id = text::ascii_lower("documentchunk:" + passage.chunk_id.value_or(""));
        auto const detail = std::ranges::find(found.score_details, id, &rag::TdRrfScoreDetail::item_id);
        bool const is_near = detail != found.score_details.end()
            && std::max(detail->vector_reciprocal, detail->graph_reciprocal) > detail->fts_reciprocal;
        if (passage.chunk_id && (is_near || found.evidence.score))
            spoken_for.insert(*passage.chunk_id);
    }
    return write(found.words, found.passages, zone, spoken_for, false);
}

std::vector<std::string> write_cut_passages(
    std::span<storage::QuestionWord const> words, std::span<ChatCitation const> passages, TimeZone const& zone)
{
    return write(words, passages, zone, {}, true);
}

} // namespace vembra::llm
