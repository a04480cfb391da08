#include "llm/answer/question_flags.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <vector>

namespace vembra::llm {

namespace {
constexpr std::string_view NO_AUTHOR_QUESTIONS[] = {
    "why ", "how ", "what do the author", "what did the author", "what does the author"};
constexpr std::string_view AUTHOR_CUES[] = {"who is the author", "who is author", "who are the authors",
    "who are the author", "author of", "authors of", "author(s) of", "authored by", "who wrote", "written by",
    "who created", "who authored", "who made", "papers by ", "paper by ", "whose paper", "whose resume", "whose cv",
    "whose document", "who is this resume", "who is this cv", "who does this belong to", "who is the candidate"};
constexpr std::string_view AUTHOR_QUESTIONS[] = {"authors", "author"};
constexpr std::string_view AUTHOR_BEGINNINGS[] = {"list the authors", "name the authors"};
constexpr std::string_view SUMMARY_CUES[] = {"summar", "what was in", "what is in", "what was inside", "what is inside",
    "what does it say", "overview", "tell me about", "abstract", "document about", "file about", "this about",
    "paper about", "article about"};
constexpr std::string_view PROJECT_CUES[] = {"project", "what was i doing", "what was i coding",
    "what was i working on", "what was i designing", "what did i design", "what did i code", "tech stack",
    "technologies", "architecture", "milestones", "achievements", "next step", "todos", "active focus"};
constexpr std::string_view LOCATION_CUES[] = {"where is", "where's", "wheres ", "where did i save", "where did i put",
    "where are", "where can i find", "file path", "what path", "which folder", "which directory", "location of"};
constexpr std::string_view RESUME_CUES[] = {
    "curriculum vitae", "candidate", "applicant", "work history", "job experience"};
constexpr std::string_view WORDS_BEFORE_AUTHOR[] = {"authored by ", "written by ", "papers by ", "paper by ",
    "articles by ", "article by ", "book by ", "research by ", "created by ", "made by ", "work by "};
constexpr std::string_view NO_AUTHORS[] = {"the", "whom", "you", "vembra", "anyone"};
constexpr size_t SHORTEST_AUTHOR = 3;

bool has_word(std::string_view lowered, std::string_view word)
{
    std::vector<std::string_view> const words = text::alphanumeric_runs(lowered);
    return is_one_of(word, words);
}

bool asks_for_author(std::string_view lowered)
{
    return !text::starts_with_any(lowered, NO_AUTHOR_QUESTIONS)
        && (text::contains_any(lowered, AUTHOR_CUES) || is_one_of(lowered, AUTHOR_QUESTIONS)
            || text::starts_with_any(lowered, AUTHOR_BEGINNINGS));
}

bool is_name(std::string_view word)
{
    for (text::Character const& c : text::characters(word)) {
        if (!text::is_letter(c.value) && c.value != '\'' && c.value != '-')
            return false;
    }
    return !word.empty();
}
} // namespace

QuestionFlags::QuestionFlags(std::string_view lowered)
    : author(asks_for_author(lowered))
    , summary(text::contains_any(lowered, SUMMARY_CUES))
    , project(text::contains_any(lowered, PROJECT_CUES))
    , location(text::contains_any(lowered, LOCATION_CUES))
    , resume(names_resume(lowered) || text::contains_any(lowered, RESUME_CUES))
{
}

bool names_resume(std::string_view lowered)
{
    return text::contains(lowered, "resume") || has_word(lowered, "cv");
}

std::optional<std::string> author_named_in(std::string_view lowered)
{
    for (std::string_view marker : WORDS_BEFORE_AUTHOR) {
        size_t const at = lowered.find(marker);
        if (at == lowered.npos)
            continue;
        std::string name;
        std::vector<std::string_view> words = text::words(text::trim_unless(lowered.substr(at + marker.size()),
            [](char32_t c) { return c >= 0x80 || text::is_ascii_letter_or_digit(char(c)); }));
        words.resize(std::min<size_t>(words.size(), 2));
        for (std::string_view word : words) {
            word = text::trim_chars(word, "!\"',.:;?");
            if (!is_name(word))
                break;
            name += (name.empty() ? "" : " ") + std::string(word);
        }
        if (name.size() >= SHORTEST_AUTHOR && !is_one_of(name, NO_AUTHORS))
            return name;
    }
    return std::nullopt;
}

} // namespace vembra::llm
