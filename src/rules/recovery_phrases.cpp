// Written by hand: every stored text is searched, and a pattern that counts words is slow on all of them.
#include "rules/recovery_phrases.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/character_set.h"

#include <algorithm>
#include <vector>

namespace vembra::rules {

namespace {
// Such phrases have 12, 15, 18, 21 or 24 words of three to eight letters, and none of those that hold sentences
// together.
constexpr size_t FEWEST = 12;
constexpr size_t MOST = 24;
constexpr std::string_view IN_SENTENCES[] = {"the", "and", "with", "from", "for", "are", "was", "were", "not", "has",
    "have", "had", "but", "its", "his", "her", "our", "their", "been", "which", "would", "should", "could", "than",
    "them", "those", "into",
    // Phrases in other languages have no words of three letters.
    "der", "die", "das", "den", "und", "ein", "ist", "mit", "von", "les", "des", "une", "que", "qui", "est", "sur",
    "los", "las", "del", "una", "por", "con", "che", "per", "non", "het", "een", "och", "att", "som", "det"};

bool is_word(std::string_view token)
{
    return token.size() >= 3 && token.size() <= 8 && std::ranges::all_of(token, text::is_ascii_lower)
        && !is_one_of(token, IN_SENTENCES);
}

// Such a phrase may hold these words, too.
bool is_label(std::string_view token)
{
    return is_one_of(token, {"phrase", "seed", "mnemonic"});
}

// "7.marble" as well
std::string_view without_number(std::string_view token)
{
    if (token.empty() || !text::is_ascii_digit(token[0]))
        return token;
    size_t const digits = count_first(token, "0123456789");
    return digits > 2 ? token : token.substr(digits + count_first(token.substr(digits), ".):"));
}

// Or another sign behind the last word.
std::string_view without_comma(std::string_view token)
{
    return token.size() > 3 && is_any(token.back(), ",;") ? token.substr(0, token.size() - 1) : token;
}

struct Run {
    size_t begin = 0;
    size_t end = 0;
    size_t words = 0;
    size_t numbers = 0;
};

// Of the words that phrases are made of, no two have the same four letters first, and few are plurals or short.
bool has_other_words(std::string_view text)
{
    constexpr size_t BEGINNING = 4;
    auto words = text::words(text);
    auto const is_plural = [](std::string_view word) {
        return word.ends_with('s') && !text::ends_with_any(word, {"ss", "us", "is"});
    };
    auto const is_short = [](std::string_view word) { return word.size() == 3; }; // "jan feb mar"
    if (std::ranges::count_if(words, is_plural) > 1
        || size_t(std::ranges::count_if(words, is_short)) * 3 > words.size())
        return true;
    std::ranges::sort(words);
    return std::ranges::adjacent_find(words, [](std::string_view a, std::string_view b) {
        return a != b && a.size() >= BEGINNING && a.substr(0, BEGINNING) == b.substr(0, BEGINNING);
    }) != words.end();
}

// Lines of source text begin with the same word: "import math".
bool repeats_words(std::string_view text)
{
    auto words = text::words(text);
    size_t const count = words.size();
    std::ranges::sort(words);
    words.erase(std::ranges::unique(words).begin(), words.end());
    return words.size() * 4 < count * 3;
}

// Where it stands by itself: numbered, behind a colon, or on lines of its own.
bool is_phrase(std::string_view text, Run const& run)
{
    if (run.words < FEWEST || run.words > MOST || run.words % 3 != 0
        || (run.numbers == 0 && repeats_words(text.substr(run.begin, run.end - run.begin)))
        || has_other_words(text.substr(run.begin, run.end - run.begin)))
        return false;
    std::string_view const before = text::trim_end_chars(text.substr(0, run.begin), " \t");
    std::string_view const behind = text::trim_start_chars(text.substr(run.end), " \t");
    bool const begins_line = before.empty() || before.back() == '\n';
    bool const ends_line = behind.empty() || behind.front() == '\n' || behind.front() == '\r';
    return run.numbers + 1 >= run.words || text::trim_end(before).ends_with(':')
        || is_label(before.substr(before.find_last_of(" \t\n") + 1))
        || (begins_line && ends_line
            && !std::ranges::is_sorted(text::words(text.substr(run.begin, run.end - run.begin))));
}
} // namespace

// Those between `begin` and `end`. What is done with goes to `result`.
static uint32_t cut_phrases(std::string_view all, size_t begin, size_t end_of_all, std::string& result, size_t& done)
{
    uint32_t count = 0;
    std::vector<Run> runs; // of words that follow each other, from the first of
                           // them and from behind each label
    bool is_behind_label = false;
    auto const end_run = [&] {
        auto const run = std::ranges::find_if(runs, [&](Run const& run) { return is_phrase(all, run); });
        if (run != runs.end()) {
            result.append(all, done, run->begin - done);
            result += "[REDACTED_PHRASE]";
            done = run->end;
            ++count;
        }
        runs.clear();
    };
    for (size_t at = begin; at < end_of_all;) {
        size_t const from = std::min(all.find_first_not_of(" \t\r\n", at), all.size());
        size_t const end = std::min(all.find_first_of(" \t\r\n", from), all.size());
        std::string_view const token = without_comma(all.substr(from, end - from));
        std::string_view const word = without_number(token);
        at = end;
        bool const has_number = word.size() < token.size();
        if ((!has_number || !word.empty()) && !is_word(word)) {
            end_run();
            continue;
        }
        std::string_view const number = token.substr(0, token.size() - word.size());
        bool const is_first = has_number && text::trim_chars(number, "0.):") == "1" && !number.starts_with("10");
        if (runs.empty() || ((is_behind_label || is_first) && runs.size() < MOST))
            runs.push_back({.begin = from});
        for (Run& run : runs) {
            run.numbers += has_number;
            run.words += !word.empty();
            run.end = from + token.size();
        }
        is_behind_label = is_label(token);
        if (from + token.size() < end)
            end_run();
    }
    end_run();
    return count;
}

// Whether a phrase may have it, but for words of sentences.
inline static bool may_belong(std::string_view token)
{
    constexpr size_t LONGEST = 8;
    if (text::is_ascii_digit(token[0]))
        token = without_number(token);
    else if (!text::is_ascii_lower(token[0]))
        return false;
    if (token.size() > LONGEST)
        return false;
    return token.empty() || (token.size() >= 3 && std::ranges::all_of(token, text::is_ascii_lower));
}

// Stretches that are long enough for a phrase and have nothing else. Hardly any text has one, so all else can be done
// at leisure; and they are long, so it's enough to look where one would end, most of the time.
template <typename Found> static void find_stretches(std::string_view text, Found const& found)
{
    constexpr size_t SHORTEST = 4 * 3 + 7 * 4 + 10; // letters and blanks; the last word may have a comma
    for (size_t begin = 0; begin + SHORTEST <= text.size();) {
        size_t end = begin + SHORTEST; // of a token that may belong
        while (end > begin && !text::is_ascii_space(text[end - 1]))
            --end;
        size_t const last = end;
        size_t breaker = begin; // behind the last token that can't belong
        while (end > begin) {
            size_t from = end;
            while (from > begin && text::is_ascii_space(text[from - 1]))
                --from;
            size_t const token_end = from;
            while (from > begin && !text::is_ascii_space(text[from - 1]))
                --from;
            if (token_end > from && !may_belong(text.substr(from, token_end - from))) {
                breaker = token_end;
                break;
            }
            end = from;
        }
        if (breaker > begin) {
            begin = breaker;
            continue;
        }
        if (last == begin) { // within a long token
            while (begin < text.size() && !text::is_ascii_space(text[begin]))
                ++begin;
            begin += begin < text.size();
            continue;
        }
        end = last;
        while (end < text.size()) {
            size_t next = end;
            while (next < text.size() && text::is_ascii_space(text[next]))
                ++next;
            size_t const token = next;
            while (next < text.size() && !text::is_ascii_space(text[next]))
                ++next;
            std::string_view const following = text.substr(token, next - token);
            if (next > token && !may_belong(following)) {
                if (may_belong(without_comma(following)))
                    end = next;
                break;
            }
            end = next;
        }
        found(begin, end);
        begin = end + 1;
    }
}

uint32_t cut_recovery_phrases(std::string& text)
{
    std::string_view const all = text;
    std::string result;
    size_t done = 0;
    uint32_t count = 0;
    find_stretches(all, [&](size_t begin, size_t end) { count += cut_phrases(all, begin, end, result, done); });
    if (count > 0) {
        result.append(all, done);
        text = std::move(result);
    }
    return count;
}

} // namespace vembra::rules
