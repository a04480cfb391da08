#include "rag/query/recall_cue.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/query/phrases.h"

#include <vector>

namespace vembra::rag {

static constexpr std::string_view RECALL_PHRASES[] = {"there was a", "there is a", "i remember", "something about",
    "which file", "which function", "that function", "function i wrote", "function which i wrote", "helper i wrote",
    "script i wrote", "what was that called", "what was that about", "couple of weeks ago", "few weeks ago",
    "a while back", "where is that", "find that", "contract clause"};
static constexpr std::string_view RECALL_STOP_WORDS[] = {"a", "an", "the", "there", "was", "is", "were", "are", "i",
    "me", "my", "we", "our", "you", "remember", "recall", "think", "maybe", "something", "about", "which", "what",
    "where", "when", "who", "how", "that", "this", "those", "these", "file", "function", "helper", "method", "script",
    "doc", "document", "paper", "wrote", "write", "written", "worked", "working", "reviewed", "read", "made", "did",
    "do", "does", "to", "for", "of", "in", "on", "with", "from", "and", "or", "it", "called", "named", "ago", "couple",
    "few", "weeks", "week", "days", "day", "months", "month", "last", "find", "show", "explain", "certain", "things",
    "thing"};

RecallCue analyse_recall_cue(std::string_view question)
{
    constexpr size_t MOST_TERMS = 12;
    constexpr size_t SHORTEST_TERM = 2;
    std::string const lowered = text::ascii_lower(question);
    std::vector<std::string_view> terms;
    for (std::string_view term : text::runs_of(lowered, is_hyphenated_word_char)) {
        if (terms.size() < MOST_TERMS && term.size() >= SHORTEST_TERM && !is_one_of(term, RECALL_STOP_WORDS)
            && !is_one_of(term, terms))
            terms.push_back(term);
    }
    return {text::join(terms, " "), contains_any_phrase_bounded(lowered, RECALL_PHRASES)};
}

} // namespace vembra::rag
