#include "llm/documents/phrases.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <set>

namespace vembra::llm {

namespace {

constexpr std::string_view STOP_WORDS[] = {"the", "this", "that", "these", "those", "in", "on", "at", "by", "for",
    "with", "from", "to", "of", "and", "or", "but", "we", "our", "their", "its", "is", "are", "was", "were", "be",
    "has", "have", "had", "can", "may", "will", "should", "would", "could", "recent", "paper", "study", "article",
    "section", "table", "figure", "abstract", "introduction", "conclusion", "references", "acknowledgments",
    "copyright", "licensee", "mdpi", "basel", "switzerland", "received", "revised", "accepted", "published", "academic",
    "editor", "university", "department", "institute", "school", "college", "laboratory", "center", "january",
    "february", "march", "april", "june", "july", "august", "september", "october", "november", "december", "open",
    "access", "creative", "commons", "attribution", "review"};

constexpr std::string_view TECHNOLOGIES[] = {"Python", "Rust", "C++", "C", "Go", "Java", "TypeScript", "JavaScript",
    "SQLite", "PostgreSQL", "SQL", "Docker", "Kubernetes", "Linux", "Windows", "PyTorch", "TensorFlow", "React",
    "Slurm", "CUDA", "ONNX", "SentenceTransformers"};

bool is_capitalized(std::string_view word)
{
    return word.size() >= 2 && text::is_ascii_upper(word.front())
        && std::any_of(word.begin() + 1, word.end(), text::is_ascii_letter);
}

struct Phrase {
    std::string words;
    int count = 0;
};

void count_phrase(std::vector<Phrase>& phrases, std::string const& words)
{
    if (words.size() < 5 || words.size() > 48)
        return;
    auto known = std::ranges::find(phrases, words, &Phrase::words);
    if (known == phrases.end())
        known = phrases.insert(phrases.end(), {words});
    ++known->count;
}

} // namespace

std::vector<std::string> extract_capitalized_phrases(std::string_view text, std::vector<std::string> const& people)
{
    constexpr size_t MOST = 8;
    constexpr size_t LONGEST_PHRASE = 4; // words
    std::set<std::string, std::less<>> names;
    for (std::string const& person : people) {
        for (std::string_view word : text::alphanumeric_runs(person))
            names.insert(text::lower(word));
    }
    std::vector<Phrase> phrases;
    std::vector<std::string_view> run;
    auto const end_run = [&] {
        if (run.size() >= 2 && run.size() <= LONGEST_PHRASE)
            count_phrase(phrases, text::join(run, " "));
        run.clear();
    };
    for (std::string_view line : text::lines(text)) {
        bool begins_sentence = true; // where every word has a capital
        for (std::string_view const written : text::words(line)) {
            std::string_view const word = text::trim_unless(
                written, [](char32_t c) { return text::is_letter_or_number(c) || c == '#' || c == '+' || c == '-'; });
            std::string const lowered = text::lower(word);
            bool const is_name = !begins_sentence && is_capitalized(word) && !is_one_of(lowered, STOP_WORDS)
                && !names.contains(lowered) && !text::contains(written, "REDACTED");
            if (is_name)
                run.push_back(word);
            if (!is_name || text::contains(".,;:)", written.back()))
                end_run();
            bool const is_mark = word.find_first_not_of('#') == word.npos; // of a list or a heading
            begins_sentence = text::contains(".!?:", written.back()) || (begins_sentence && is_mark);
        }
        end_run();
    }
    std::ranges::stable_sort(phrases, std::greater(), &Phrase::count);

    // In a long text a name that it is about comes back.
    int const least = text.size() < 1500 ? 1 : text.size() < 6000 ? 2 : 3;
    std::vector<std::string> topics;
    for (Phrase const& phrase : phrases) {
        if (phrase.count >= least && topics.size() < MOST)
            topics.push_back(phrase.words);
    }
    return topics;
}

std::vector<std::string> technologies_in(std::string_view text, std::string_view name, records::DocumentSourceKind kind)
{
    bool const is_code = kind == records::DocumentSourceKind::Code;
    std::string const file = text::lower(text::trim(name));
    std::string const lowered = text::lower(text);
    std::set<std::string, std::less<>> written;
    std::set<std::string, std::less<>> words;
    for (std::string_view token : text::runs_of(text,
             [](char32_t c) { return text::is_letter_or_number(c) || c == '#' || c == '+' || c == '-' || c == '.'; })) {
        token = text::trim_chars(token, "-.");
        written.emplace(token);
        words.insert(text::lower(token));
    }
    auto const has_word = [&](std::initializer_list<std::string_view> any) {
        return std::ranges::any_of(any, [&](std::string_view word) { return words.contains(word); });
    };
    // Names that are also words or letters count only where they can't mean anything else.
    auto const is_named = [&](std::string_view technology) {
        if (technology == "C")
            return (is_code && (written.contains("C") || text::ends_with_any(file, {".c", ".h"})))
                || has_word({"c99", "c11", "c17"})
                || text::contains_any(lowered, {"ansi c", "iso c", "c language", "c compiler"});
        if (technology == "Go")
            return (is_code && (written.contains("Go") || file.ends_with(".go")))
                || has_word({"golang", "go.mod", "goroutine", "goroutines"}) || text::contains(text, "Go 1.");
        if (technology == "Rust")
            return written.contains("Rust") || (is_code && (has_word({"rust"}) || file.ends_with(".rs")));
        if (technology == "Windows")
            return written.contains("Windows") || has_word({"win32", "winrt"});
        return words.contains(text::lower(technology));
    };
    std::vector<std::string> found;
    for (std::string_view technology : TECHNOLOGIES) {
        if (is_named(technology))
            found.emplace_back(technology);
    }
    return found;
}

} // namespace vembra::llm
