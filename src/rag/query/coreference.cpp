#include "rag/query/coreference.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/query/own_work.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::rag {

namespace {
using records::ChatMessage;

constexpr std::string_view EXPLICIT_SCOPES[] = {"@active", "@doc:", "@file:", "@project:", "@workspace:", "@branch:"};
constexpr std::string_view BACK_REFERENCES[] = {"this file", "this doc", "this document", "this paper", "the paper",
    "that paper", "the document", "that document", "that decision", "the decision", "same project", "what about",
    "how about", "tell me more"};
constexpr std::string_view PRONOUNS[] = {"it", "its", "that", "those", "them"};
constexpr std::string_view PERSONS[] = {
    "they", "their", "he", "him", "his", "she", "her", "sie", "ihn", "ihm", "ihr", "davon", "dazu"};
constexpr std::string_view CONTINUATIONS[] = {"and ", "or ", "but ", "und ", "oder ", "aber ", "et ", "y "};
constexpr std::string_view BARE_QUESTIONS[] = {"when", "where", "who", "why", "how", "how much", "how many", "how long",
    "since when", "until when", "which one", "wann", "wo", "wer", "warum", "wie viel", "seit wann", "bis wann"};
constexpr std::string_view CARRIED[] = {"@doc:", "@file:", "@project:", "@workspace:", "@branch:"};
constexpr std::string_view NAMING[] = {"@doc:", "@file:", "@project:", "@workspace"};
constexpr std::string_view TITLE_KINDS[] = {"Decision: ", "Note: ", "Focus Episode: "};
constexpr std::string_view PASSAGE_MARK = " (Document Passage)";
constexpr size_t LOOKED_BACK = 4; // messages
constexpr size_t MOST_CARRIED = 3;
constexpr size_t LONGEST_TOPIC = 80;
constexpr size_t MOST_WORDS = 10; // of a question that needs a topic
constexpr size_t MOST_WORDS_OF_PERSON = 6; // a longer one has named who it speaks of

bool refers_back(std::string_view lowered)
{
    std::vector<std::string_view> const words = text::words(lowered);
    return text::contains_any(lowered, BACK_REFERENCES) || text::starts_with_any(lowered, CONTINUATIONS)
        || is_one_of(text::trim_chars(lowered, "?!. "), BARE_QUESTIONS)
        || std::ranges::any_of(words, [&](std::string_view word) {
               word = text::trim_unless(word, text::is_letter_or_number);
               return is_one_of(word, PRONOUNS) || (words.size() <= MOST_WORDS_OF_PERSON && is_one_of(word, PERSONS));
           });
}

bool is_carried(std::string_view lowered_token)
{
    return text::starts_with_any(lowered_token, CARRIED) || lowered_token == "@workspace";
}

// A directive goes to the next blank, or to the quotation mark that closes its name.
std::vector<std::string> directives_in(std::string_view message)
{
    std::vector<std::string> tokens;
    std::vector<std::string> known;
    for (size_t at = 0; (at = message.find('@', at)) != message.npos && tokens.size() < MOST_CARRIED;) {
        if (at > 0 && !text::is_white_space(text::character_before(message, at).value)) {
            ++at;
            continue;
        }
        size_t end = std::min(message.find_first_of(" \t\r\n", at), message.size());
        size_t const quote = message.substr(0, end).find('"', at);
        if (size_t const closing = quote == message.npos ? quote : message.find('"', quote + 1);
            closing != message.npos)
            end = closing + 1;
        std::string_view const token = text::trim_end_chars(message.substr(at, end - at), ",.;!?");
        std::string lowered = text::ascii_lower(token);
        if (is_carried(lowered) && !is_one_of(lowered, known)) {
            tokens.emplace_back(token);
            known.push_back(std::move(lowered));
        }
        at = end;
    }
    return tokens;
}

std::string topic_of(ChatMessage const& answer)
{
    std::string_view title = answer.citations.empty() ? "" : text::trim(answer.citations[0].title);
    for (std::string_view kind : TITLE_KINDS) {
        if (title.starts_with(kind)) {
            title = text::trim(title.substr(kind.size()));
            break;
        }
    }
    if (title.ends_with(PASSAGE_MARK))
        title = text::trim(title.substr(0, title.size() - PASSAGE_MARK.size()));
    title = text::trim_chars(title, "\"'()[]");
    return text::char_len(title) <= LONGEST_TOPIC ? std::string(title) : "";
}

// "What did I do on Monday?" "And on Tuesday?"
std::optional<std::string> take_other_time(std::string_view asked, std::span<ChatMessage const> earlier)
{
    while (!earlier.empty() && earlier.back().role != "user")
        earlier = earlier.first(earlier.size() - 1);
    if (earlier.empty() || asked.empty() || !names_only_time(asked)
        || !lists_own_time(resolve_coreference(earlier.back().content, earlier.first(earlier.size() - 1))))
        return std::nullopt;
    return fmt::format("what did I do {}", asked);
}
} // namespace

std::string resolve_coreference(std::string_view question, std::span<ChatMessage const> earlier)
{
    std::string_view const asked = text::trim(question);
    std::string const lowered = text::ascii_lower(asked);
    if (!earlier.empty() && text::equals_ignoring_ascii_case(earlier.back().role, "user")
        && text::trim(earlier.back().content) == asked)
        earlier = earlier.first(earlier.size() - 1);
    if (auto other = take_other_time(asked, earlier))
        return std::move(*other);
    if (earlier.empty() || asked.empty() || text::contains_any(lowered, EXPLICIT_SCOPES) || !refers_back(lowered))
        return std::string(question);

    std::vector<std::string> directives;
    std::string topic;
    for (size_t i = 0; i < std::min(earlier.size(), LOOKED_BACK); ++i) {
        ChatMessage const& message = earlier[earlier.size() - 1 - i];
        if (directives.empty() && text::equals_ignoring_ascii_case(message.role, "user"))
            directives = directives_in(message.content);
        if (topic.empty() && text::equals_ignoring_ascii_case(message.role, "assistant"))
            topic = topic_of(message);
    }
    std::string const composed =
        directives.empty() ? std::string(asked) : fmt::format("{} {}", text::join(directives, " "), asked);
    bool const names_something = std::ranges::any_of(directives,
        [](std::string const& directive) { return text::starts_with_any(text::ascii_lower(directive), NAMING); });
    if (names_something || topic.empty() || text::words(asked).size() > MOST_WORDS
        || text::contains(lowered, text::ascii_lower(topic)))
        return composed;
    return fmt::format("{} ({})", composed, topic);
}

} // namespace vembra::rag
