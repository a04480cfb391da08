#include "rules/text_quality.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace vembra::rules {

namespace {
enum Class : uint8_t {
    Nul,
    Bad,
    BadInAnyScript, // private planes: the rating of Latin text takes them for printable
    Control,
    Vowel,
    Consonant,
    OtherLetter,
    Numeric,
    WhiteSpace,
    Good,
    Unknown, // printable, but no sign of good text
    CLASSES
};

constexpr bool is_vowel(char c)
{
    return std::string_view("aeiouyAEIOUY").find(c) != std::string_view::npos;
}

constexpr auto ASCII_CLASSES = [] {
    std::array<Class, 128> classes {};
    for (int c = 1; c < 128; ++c) {
        classes[size_t(c)] = text::is_ascii_letter(char(c))   ? (is_vowel(char(c)) ? Vowel : Consonant)
            : text::is_ascii_digit(char(c))                   ? Numeric
            : c == ' ' || c == '\t' || c == '\n' || c == '\r' ? WhiteSpace
            : c < ' ' || c == 0x7f                            ? Control
                                                              : Good;
    }
    return classes;
}();

constexpr text::CharacterRange BAD[] = {{0xfffd, 0xfffd}, {0xe000, 0xf8ff}, {0xfff0, 0xffff}};
constexpr text::CharacterRange BAD_IN_ANY_SCRIPT[] = {{0xf0000, 0xffffd}, {0x100000, 0x10ffff}};
// Punctuation, and the marks that stand on the letters of many scripts.
constexpr text::CharacterRange GOOD[] = {{0xa0, 0xbf}, {0x2000, 0x206f}, {0x3000, 0x303f}, {0xff01, 0xff60},
    {0x60c, 0x60c}, {0x61b, 0x61b}, {0x61f, 0x61f}, {0x640, 0x640}, {0x300, 0x36f}, {0x591, 0x5c7}, {0x64b, 0x65f},
    {0x670, 0x670}, {0x900, 0x903}, {0x93a, 0x94f}, {0xe31, 0xe31}, {0xe34, 0xe3a}, {0xe47, 0xe4e}, {0x3099, 0x309c}};

Class class_of(char32_t c)
{
    if (c < 0xa0)
        return Control;
    if (text::is_in_any(c, BAD))
        return Bad;
    if (text::is_in_any(c, BAD_IN_ANY_SCRIPT))
        return BadInAnyScript;
    if (text::is_letter(c))
        return OtherLetter;
    if (c > 0xb1 && text::is_number(c))
        return Numeric;
    if (text::is_white_space(c))
        return WhiteSpace;
    return text::is_in_any(c, GOOD) ? Good : Unknown;
}

struct Counts {
    std::array<size_t, CLASSES> of {};

    explicit Counts(std::string_view text)
    {
        for (size_t at = 0; at < text.size();) {
            if (auto const byte = uint8_t(text[at]); byte < 0x80) {
                ++of[ASCII_CLASSES[byte]];
                ++at;
                continue;
            }
            text::Character const character = text::character_at(text, at);
            ++of[class_of(character.value)];
            at += character.length;
        }
    }

    float sum(std::initializer_list<Class> classes) const
    {
        size_t sum = 0;
        for (Class one : classes)
            sum += of[one];
        return float(sum);
    }
    float all() const { return sum({Nul, Bad, BadInAnyScript, Control}) + printable() - float(of[BadInAnyScript]); }
    float printable() const
    {
        return sum({BadInAnyScript, Vowel, Consonant, OtherLetter, Numeric, WhiteSpace, Good, Unknown});
    }
    float ascii_letters() const { return sum({Vowel, Consonant}); }
};

// What unreadable characters take off a score.
float corrected(float score, float all, float nul, float damaged)
{
    if (nul > 0) {
        float const weight = std::min(nul / all * 2.5f + 0.55f, 0.9f);
        score = (1 - weight) * score - 0.35f * weight;
    }
    if (damaged > 0)
        score -= std::min(damaged / all * 2.5f, 0.8f);
    return std::clamp(score, 0.0f, 1.0f);
}

constexpr size_t FREQUENT_WORDS = 8; // the first of the common ones
constexpr std::string_view COMMON_WORDS[] = {"the", "and", "of", "to", "in", "is", "for", "with", "on", "as", "are",
    "by", "from", "that", "this", "an", "or", "at", "be", "we", "can", "not", "which", "have", "has"};
constexpr std::string_view UNITS[] = {"D", "K", "G", "F", "C", "B", "W", "V", "A", "X", "FA", "KB", "MB", "GB", "TB",
    "PB", "EB", "KiB", "MiB", "GiB", "TiB", "Hz", "KHz", "MHz", "GHz", "THz", "MW", "GW", "KW"};
constexpr std::string_view NUMBER_OPENERS = "!\"$&)*+,./:;=?";
constexpr std::string_view NO_JOINERS = "\"$&()*+;=";

bool is_unit_suffix_word(std::string_view word)
{
    size_t end = 1;
    while (end < word.size() && text::is_ascii_letter(word[end]))
        ++end;
    return is_unit(word.substr(1, end - 1));
}

// Whether a letter, one character that `joins`, and a letter follow each other.
template <typename Predicate> bool has_inside(std::string_view word, Predicate const& joins)
{
    for (size_t i = 1; i + 1 < word.size(); ++i) {
        if (joins(word[i]) && text::is_ascii_letter(word[i - 1]) && text::is_ascii_letter(word[i + 1]))
            return true;
    }
    return false;
}

bool is_unpronounceable(std::string_view word)
{
    int vowels = 0;
    int run = 0;
    int longest_run = 0;
    for (char c : word) {
        if (!text::is_ascii_letter(c))
            continue;
        vowels += is_vowel(c);
        run = is_vowel(c) ? 0 : run + 1;
        longest_run = std::max(longest_run, run);
    }
    return vowels == 0 || longest_run >= 4;
}

// Nearly every word: small letters, perhaps a capital, perhaps a mark at the end.
bool is_plain(std::string_view word)
{
    return text::is_ascii_lower(word[1]) && word.back() > 0
        && std::all_of(word.begin(), word.end() - 1, [](char c) { return text::is_ascii_letter(c); });
}

// Whether a word of at least three bytes looks like the work of a bad extraction.
bool is_broken(std::string_view word)
{
    if (is_plain(word))
        return false;
    size_t characters = 0;
    for (size_t at = 0; at < word.size(); ++characters) {
        text::Character const c = text::character_at(word, at);
        if (c.value == 0 || c.value == 0xfffd)
            return true;
        at += c.length;
    }
    if (characters < 3)
        return false;
    auto const upper = std::count_if(word.begin(), word.end(), text::is_ascii_upper);
    bool const has_lower = std::any_of(word.begin(), word.end(), text::is_ascii_lower);
    if (!has_lower && upper >= 3 && (text::is_ascii_digit(word[0]) || text::contains(NUMBER_OPENERS, word[0]))
        && !is_unit_suffix_word(word))
        return true;
    if (has_inside(word, [](char c) { return text::contains(NO_JOINERS, c); }))
        return true;
    if (characters > 3 && word != "L2Cache" && word != "H2O" && has_inside(word, text::is_ascii_digit))
        return true;
    return !has_lower && upper > 4 && is_unpronounceable(word);
}

struct Words {
    size_t all = 0;
    size_t long_ones = 0;
    size_t broken = 0;
    size_t frequent = 0;
    size_t common = 0;

    explicit Words(std::string_view text)
    {
        for (std::string_view word; !(word = text::next_word(text)).empty();) {
            ++all;
            if (word.size() >= 3) {
                ++long_ones;
                broken += is_broken(word);
            }
            look_up(word);
        }
    }

    void look_up(std::string_view word)
    {
        while (!word.empty() && !text::is_ascii_letter(word.front()))
            word.remove_prefix(1);
        while (!word.empty() && !text::is_ascii_letter(word.back()))
            word.remove_suffix(1);
        if (word.size() < 2 || word.size() > 5)
            return;
        for (size_t i = 0; i < std::size(COMMON_WORDS); ++i) {
            if (word.size() == COMMON_WORDS[i].size() && text::equals_ignoring_ascii_case(word, COMMON_WORDS[i])) {
                ++common;
                frequent += i < FREQUENT_WORDS;
                return;
            }
        }
    }
};

float vowel_term(float ratio)
{
    if (ratio > 0.55f)
        return std::clamp(1 - (ratio - 0.55f) * 2, 0.2f, 1.0f);
    if (ratio >= 0.25f)
        return 1;
    return ratio >= 0.18f ? (ratio - 0.10f) / 0.15f : ratio / 0.18f * 0.25f;
}

float word_bonus(Words const& words, float vowels, float health)
{
    if (words.all < 15)
        return words.common > 0 ? 0.2f : vowels >= 0.75f && health >= 0.85f ? 0.16f : 0;
    if (words.frequent > 0 || words.common > 1)
        return std::min(float(words.common) / float(words.all) / 0.12f * 0.35f + 0.65f, 1.0f) * 0.2f;
    return words.common == 1 && health > 0.85f ? 0.11f : 0;
}

float score_latin_text(std::string_view text, Counts const& counts)
{
    float const all = counts.all();
    float const printable = counts.printable() / all;
    float const ascii_letters = counts.ascii_letters();
    float const letters = ascii_letters + float(counts.of[OtherLetter]);
    float const numeric = float(counts.of[Numeric]);
    float const nul = float(counts.of[Nul]);
    float const damaged = counts.sum({Bad, Control});
    if (letters + numeric == 0)
        return 0;
    if ((letters > 0 && float(counts.of[OtherLetter]) / letters >= 0.3f)
        || (letters + numeric > 3 && numeric / (letters + numeric) >= 0.5f))
        return corrected(printable, all, nul, damaged);
    if (ascii_letters == 0)
        return 0;

    float const vowels = vowel_term(float(counts.of[Vowel]) / ascii_letters);
    Words const words(text);
    float const health = words.long_ones > 0 ? 1 - float(words.broken) / float(words.long_ones) : 1;
    float score = 0.25f * health + 0.25f * vowels + 0.3f * printable + word_bonus(words, vowels, health);
    if (health < 0.65f)
        score *= 0.75f * health;
    return corrected(score, all, nul, damaged);
}
} // namespace

bool is_unit(std::string_view letters)
{
    return is_one_of(letters, UNITS);
}

float score_text_quality(std::string_view text)
{
    return text::trim(text).empty() ? 0 : score_latin_text(text, Counts(text));
}

float text_quality_score(std::string_view text)
{
    if (text::trim(text).empty())
        return 0;
    Counts const counts(text);
    float const ascii_letters = counts.ascii_letters();
    float const other_letters = float(counts.of[OtherLetter]);
    if (other_letters == 0 || (ascii_letters > 0 && 2 * other_letters < ascii_letters))
        return score_latin_text(text, counts);

    float const all = counts.all();
    float const good = counts.sum({Vowel, Consonant, OtherLetter, Numeric, WhiteSpace, Good}) / all;
    float const letters = (ascii_letters + other_letters) / std::max(all - float(counts.of[WhiteSpace]), 1.0f);
    float const score = 0.5f * good + (letters >= 0.4f ? 0.5f : letters / 0.4f * 0.5f);
    return corrected(score, all, float(counts.of[Nul]), counts.sum({Bad, BadInAnyScript, Control}));
}

} // namespace vembra::rules
