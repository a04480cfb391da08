#include "rag/query/small_talk.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <vector>

namespace vembra::rag {

namespace {
constexpr std::string_view ASSISTANT_NAMES[] = {"vembra", "assistant", "bot", "ai"};
constexpr std::string_view GREETINGS[] = {"how are you", "how are you doing", "how are you doing today",
    "how are you today", "how is it going", "hows it going", "whats up", "what is up", "how goes it", "good morning",
    "good afternoon", "good evening", "guten morgen", "guten tag", "guten abend"};
constexpr std::string_view GREETING_OPENERS[] = {
    "hi", "hello", "hey", "howdy", "yo", "greetings", "sup", "hallo", "servus", "moin", "bonjour", "salut", "hola"};
constexpr std::string_view GREETING_TAILS[] = {
    "there", "again", "friend", "everyone", "folks", "team", "buddy", "mate"};
constexpr std::string_view THANKS[] = {"thanks", "thank", "thx", "ty", "cheers", "danke", "dank", "merci", "gracias",
    "appreciate", "appreciated", "grateful"};
constexpr std::string_view THANKS_FILLERS[] = {"you", "u", "so", "much", "very", "schön", "sehr", "vielen", "dir",
    "beaucoup", "muchas", "a", "lot", "ton", "bunch", "it", "that", "this", "for", "the", "your", "help", "awesome",
    "great", "cool", "nice", "perfect", "good", "sweet", "neat", "ok", "okay", "k", "got", "gotcha", "sounds",
    "wonderful", "super", "really", "many", "again", "mate", "man", "buddy", "pal", "friend", "all", "everything"};
constexpr std::string_view FAREWELLS[] = {"bye", "bye bye", "goodbye", "good bye", "see ya", "see you", "see you later",
    "see you soon", "talk soon", "talk to you later", "ttyl", "cya", "good night", "goodnight", "have a good one",
    "have a great day", "have a good day", "take care", "catch you later", "bye for now", "tschüss", "tschüß", "ciao",
    "auf wiedersehen", "gute nacht", "au revoir", "adios", "adiós"};
constexpr std::string_view HELP_QUESTIONS[] = {"help", "what can you do", "what can you do for me", "what do you do",
    "how can you help", "how can you help me", "what are your capabilities", "what are your features",
    "what features do you support", "which features do you support", "what do you support", "who are you",
    "what are you", "what is this", "what is this app", "what is this tool", "how does this work", "how do i use this"};
constexpr std::string_view TASK_WORDS[] = {"debug", "fix", "find", "search", "summarize", "explain", "write", "code",
    "error", "bug", "compile", "build", "test", "query", "file", "doc"};
constexpr std::string_view FEATURE_WORDS[] = {
    "feature", "features", "capability", "capabilities", "support", "command", "commands", "usage", "guide"};

bool is_file_like(std::string_view word)
{
    word = text::trim_unless(word, [](char32_t c) { return c == '.' || text::is_letter_or_number(c); });
    size_t const dot = word.rfind('.');
    if (dot == word.npos)
        return false;
    std::string_view const extension = word.substr(dot + 1);
    return !text::alphanumeric_runs(word.substr(0, dot)).empty() && !extension.empty() && extension.size() <= 10
        && std::all_of(extension.begin(), extension.end(), text::is_ascii_letter_or_digit);
}
} // namespace

bool mentions_file_or_scope(std::string_view message)
{
    std::vector<std::string_view> const words = text::words(message);
    return message.find_first_of("@/\\") != message.npos || std::any_of(words.begin(), words.end(), is_file_like);
}

std::string normalize_small_talk(std::string_view message)
{
    std::string const lowered = text::ascii_lower(message);
    std::vector<std::string_view> const all = text::alphanumeric_runs(lowered);
    std::vector<std::string_view> words;
    std::copy_if(all.begin(), all.end(), std::back_inserter(words),
        [](std::string_view word) { return !is_one_of(word, ASSISTANT_NAMES); });
    return text::join(words.empty() ? all : words, " ");
}

bool is_thanks_message(std::string_view message)
{
    if (text::contains(message, '?') || mentions_file_or_scope(message))
        return false;
    std::string const normalized = normalize_small_talk(message);
    std::vector<std::string_view> const words = text::words(normalized);
    return words.size() <= 6
        && std::any_of(words.begin(), words.end(), [](auto word) { return is_one_of(word, THANKS); })
        && std::all_of(words.begin(), words.end(),
            [](auto word) { return is_one_of(word, THANKS) || is_one_of(word, THANKS_FILLERS); });
}

bool is_farewell_message(std::string_view message)
{
    return !text::contains(message, '?') && !mentions_file_or_scope(message)
        && is_one_of(normalize_small_talk(message), FAREWELLS);
}

bool is_assistant_help_question(std::string_view message)
{
    if (mentions_file_or_scope(message))
        return false;
    std::string const normalized = normalize_small_talk(message);
    std::vector<std::string_view> const words = text::words(normalized);
    if (words.empty() || words.size() > 8)
        return false;
    if (is_one_of(normalized, HELP_QUESTIONS))
        return true;
    return words.front() == "help"
        && std::none_of(words.begin(), words.end(), [](auto word) { return is_one_of(word, TASK_WORDS); })
        && std::any_of(words.begin(), words.end(), [](auto word) { return is_one_of(word, FEATURE_WORDS); });
}

bool is_small_talk_query(std::string_view message)
{
    if (mentions_file_or_scope(message))
        return false;
    std::string const normalized = normalize_small_talk(message);
    if (normalized.empty() || is_thanks_message(message) || is_farewell_message(message)
        || is_assistant_help_question(message) || is_one_of(normalized, GREETINGS))
        return true;
    std::vector<std::string_view> const words = text::words(normalized);
    return words.size() <= 6 && is_one_of(words.front(), GREETING_OPENERS)
        && std::all_of(words.begin() + 1, words.end(), [](auto word) { return is_one_of(word, GREETING_TAILS); });
}

} // namespace vembra::rag
