#include "meetings/note.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/query/due_days.h"

#include <algorithm>
#include <fmt/format.h>
#include <iterator>
#include <set>

namespace vembra::meetings {

using records::MeetingUtteranceRecord;
using rules::KeyNote;
using rules::minutes_and_seconds;

namespace {

std::string place_of(MeetingUtteranceRecord const& utterance)
{
    return fmt::format("{} @ {}", utterance.speaker_label, minutes_and_seconds(utterance.start_offset_ms));
}

std::string link_to(MeetingUtteranceRecord const& utterance)
{
    return fmt::format("[{}](utterance://{}?offset={})", place_of(utterance), utterance.id, utterance.start_offset_ms);
}

std::string place_of(KeyNote const& note)
{
    return note.offset_ms ? "You @ " + minutes_and_seconds(*note.offset_ms) : "";
}

std::set<std::string> telling_words(std::string_view text)
{
    constexpr size_t SHORTEST = 3;
    constexpr std::string_view COMMON[] = {"the", "and", "for", "with", "this", "that", "from", "are", "was", "were"};
    std::set<std::string> words;
    for (std::string_view const run : text::alphanumeric_runs(text)) {
        std::string word = text::lower(run);
        if (word.size() >= SHORTEST && !is_one_of(word, COMMON))
            words.insert(std::move(word));
    }
    return words;
}

bool shares_words(std::string_view a, std::string_view b)
{
    std::set<std::string> const words = telling_words(a);
    return std::ranges::any_of(telling_words(b), [&](std::string const& word) { return words.contains(word); });
}

// Finds what was said that a note is about.
class Sources {
public:
    explicit Sources(std::vector<MeetingUtteranceRecord> const& utterances)
        : m_utterances(utterances)
    {
        for (MeetingUtteranceRecord const& utterance : utterances)
            m_words.push_back(telling_words(utterance.text));
    }

    MeetingUtteranceRecord const* of(KeyNote const& note) const
    {
        std::set<std::string> const wanted = telling_words(note.text);
        if (wanted.empty())
            return said_at(note.offset_ms.value_or(0));
        size_t most = 0;
        MeetingUtteranceRecord const* best = nullptr;
        for (size_t i = 0; i < m_words.size(); ++i) {
            auto const shared =
                size_t(std::ranges::count_if(wanted, [&](auto const& word) { return m_words[i].contains(word); }));
            if (shared > most) {
                most = shared;
                best = &m_utterances[i];
            }
        }
        return best;
    }

private:
    // The last that had begun, or the first of all.
    MeetingUtteranceRecord const* said_at(int64_t offset_ms) const
    {
        auto const later =
            std::ranges::upper_bound(m_utterances, offset_ms, {}, &MeetingUtteranceRecord::start_offset_ms);
        if (later != m_utterances.begin())
            return &*std::prev(later);
        return m_utterances.empty() ? nullptr : &m_utterances.front();
    }

    std::vector<MeetingUtteranceRecord> const& m_utterances;
    std::vector<std::set<std::string>> m_words;
};

// A sentence that may decide or promise something.
struct Candidate {
    std::string_view text;
    MeetingUtteranceRecord const* source;
    std::string place;
    bool is_said = false; // by the speaker of the source; otherwise the user's note is about it
};

std::vector<Candidate> candidates(Conversation const& conversation)
{
    Sources const sources(conversation.utterances);
    std::vector<Candidate> all;
    for (KeyNote const& note : conversation.notes) {
        MeetingUtteranceRecord const* const source = sources.of(note);
        all.push_back({note.text, source, source ? place_of(*source) : place_of(note)});
    }
    for (MeetingUtteranceRecord const& utterance : conversation.utterances)
        all.push_back({utterance.text, &utterance, place_of(utterance), true});
    return all;
}

// Where a sentence says one of these, at the beginning of a word.
size_t find_cue(std::string_view sentence, std::span<std::string_view const> cues)
{
    for (std::string_view const cue : cues) {
        for (size_t at = sentence.find(cue); at != sentence.npos; at = sentence.find(cue, at + 1)) {
            if (at == 0 || !text::is_letter_or_number(text::character_before(sentence, at).value))
                return at;
        }
    }
    return sentence.npos;
}

// Who asks whether something was decided, or says that it wasn't, decides nothing.
bool decides(std::string_view said)
{
    constexpr std::string_view CUES[] = {
        "decided", "agreed", "decision:", "approve", "ship ", "finalize", "migrate to", "adopt "};
    constexpr std::string_view DENIALS[] = {"n't ", "n’t ", "not ", "never ", "nobody "};
    while (!said.empty()) {
        size_t const end = std::min(said.find_first_of(".?!"), said.size());
        std::string_view const sentence = said.substr(0, end);
        size_t const cue = find_cue(sentence, CUES);
        bool const is_question = end < said.size() && said[end] == '?';
        if (cue != sentence.npos && !is_question && !text::contains_any(sentence.substr(0, cue), DENIALS))
            return true;
        said.remove_prefix(std::min(end + 1, said.size()));
    }
    return false;
}

// "Alex" in "Alex will send the deck"; empty when nobody says "will".
std::string_view subject_of_will(std::string_view sentence)
{
    size_t const will = text::find_ignoring_ascii_case(sentence, " will ");
    if (will == sentence.npos)
        return {};
    auto const before = text::words(sentence.substr(0, will));
    return before.empty() ? std::string_view() : text::trim_unless(before.back(), text::is_letter);
}

bool promises(std::string_view said)
{
    constexpr std::string_view THINGS[] = {"it", "that", "this", "there", "what", "which", "who"};
    std::string_view const subject = subject_of_will(said);
    return text::starts_with_any(said, {"[ ]", "- [ ]"})
        || text::contains_any(said, {"@", "todo:", "action:", "owns ", "follow up", "send "})
        || (!subject.empty() && !is_one_of(subject, THINGS));
}

std::optional<std::string> owner_of(Candidate const& candidate)
{
    constexpr size_t SHORTEST_NAME = 2;
    constexpr std::string_view OTHERS[] = {"you", "he", "she", "they"};
    for (std::string_view const word : text::words(candidate.text)) {
        if (!word.starts_with('@'))
            continue;
        std::string_view const name = text::trim_unless(word, text::is_letter_or_number);
        if (!name.empty())
            return std::string(name);
    }
    std::string_view const subject = subject_of_will(candidate.text);
    std::string const plain = text::lower(subject);
    if (is_one_of(plain, OTHERS))
        return std::nullopt; // whoever that is
    bool const is_name = subject.size() >= SHORTEST_NAME && !text::is_lower(text::character_at(subject, 0).value);
    if (is_name && plain != "we")
        return std::string(subject);
    return candidate.is_said ? std::optional(candidate.source->speaker_label) : std::nullopt;
}

} // namespace

Outcome outcome_by_words(Conversation const& conversation, int64_t now_ms, TimeZone const& zone)
{
    Outcome outcome;
    std::set<std::string> decided;
    std::set<std::string> promised;
    for (Candidate const& candidate : candidates(conversation)) {
        std::string const said = text::lower(text::trim(candidate.text));
        if (decides(said) && decided.insert(said).second)
            outcome.decisions.push_back({std::string(candidate.text), candidate.place});
        if (promises(said) && promised.insert(said).second)
            outcome.action_items.push_back({std::string(text::trim(text::trim_start_chars(candidate.text, "-*[] "))),
                owner_of(candidate), rag::due_time(said, now_ms, zone)});
    }
    return outcome;
}

Outcome grounded(Outcome outcome, Conversation const& conversation, int64_t now_ms, TimeZone const& zone)
{
    Sources const sources(conversation.utterances);
    struct Place {
        std::string name;
        std::string_view text;
    };
    auto const find = [&](std::string const& written) -> std::optional<Place> {
        if (telling_words(written).empty())
            return std::nullopt;
        if (MeetingUtteranceRecord const* const said = sources.of({written, {}}))
            return Place {place_of(*said), said->text};
        for (KeyNote const& note : conversation.notes) {
            if (shares_words(note.text, written))
                return Place {place_of(note), note.text};
        }
        return std::nullopt;
    };
    std::erase_if(outcome.decisions, [&](Decision& decision) {
        auto const place = find(decision.text);
        decision.source = place ? place->name : "";
        return !place;
    });
    std::erase_if(outcome.action_items, [&](ActionItem& item) {
        auto const place = find(item.text);
        if (place)
            item.due_at_ms = rag::due_time(fmt::format("{} {}", item.text, place->text), now_ms, zone);
        return !place;
    });
    return outcome;
}

std::vector<std::string> speakers(std::span<MeetingUtteranceRecord const> utterances)
{
    std::set<std::string> labels;
    for (MeetingUtteranceRecord const& utterance : utterances) {
        if (std::string_view const label = text::trim(utterance.speaker_label); !label.empty())
            labels.emplace(label);
    }
    return {labels.begin(), labels.end()};
}

static std::string first_paragraph(Conversation const& conversation)
{
    auto const& [title, notes, utterances] = conversation;
    if (utterances.empty() && notes.empty())
        return "Bot-free local meeting note recorded with zero raw audio retained.";
    std::vector<std::string> names = speakers(utterances);
    if (names.empty())
        names = {"You"};
    std::string const anchors = notes.empty() ? "" : fmt::format("Anchored around {} key note(s) and ", notes.size());
    return fmt::format("**{}** ({} participants: {}). {}{} captured utterance(s).", title, names.size(),
        text::join(names, ", "), anchors, utterances.size());
}

static std::string highlights(Conversation const& conversation)
{
    constexpr size_t MOST_WITHOUT_NOTES = 6;
    std::string text;
    Sources const sources(conversation.utterances);
    for (KeyNote const& note : conversation.notes) {
        if (MeetingUtteranceRecord const* const said = sources.of(note))
            text += fmt::format("- **{}** — \"{}\"\n  - Provenance: {}\n", note.text, said->text, link_to(*said));
        else
            text += note.offset_ms ? fmt::format("- **{}** [{}]\n", note.text, place_of(note))
                                   : fmt::format("- **{}**\n", note.text);
    }
    if (!conversation.notes.empty())
        return text;
    for (size_t i = 0; i < std::min(conversation.utterances.size(), MOST_WITHOUT_NOTES); ++i) {
        MeetingUtteranceRecord const& said = conversation.utterances[i];
        text += fmt::format("- **{}**: {} {}\n", said.speaker_label, said.text, link_to(said));
    }
    return text;
}

std::string write_note(Conversation const& conversation, Outcome const& outcome)
{
    std::string note = fmt::format("## Summary\n{}\n\n## Notes & Verbatim Highlights\n{}\n## Decisions\n",
        outcome.summary.empty() ? first_paragraph(conversation) : outcome.summary, highlights(conversation));
    for (Decision const& decision : outcome.decisions)
        note += fmt::format("- {}\n", decision.text);
    note += outcome.decisions.empty() ? "- No explicit decisions flagged.\n\n## Action Items\n" : "\n## Action Items\n";
    for (ActionItem const& item : outcome.action_items)
        note += fmt::format("- [ ] {}{}\n", item.text, item.owner ? fmt::format(" (@{})", *item.owner) : "");
    if (outcome.action_items.empty())
        note += "- No open action items captured.\n";
    return note;
}

} // namespace vembra::meetings
