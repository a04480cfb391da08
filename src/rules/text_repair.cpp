#include "rules/text_repair.h"

#include "base/text.h"
#include "formats/text_decoding.h"
#include "rules/missing_blanks.h"
#include "rules/text_quality.h"

#include <algorithm>

namespace vembra::rules {

std::string dehyphenate_lines(std::string_view written)
{
    if (!text::contains(written, '\n'))
        return std::string(written);
    std::vector<std::string_view> const lines = text::lines(written);
    std::string text;
    text.reserve(written.size());
    bool is_continued = false;
    for (size_t i = 0; i < lines.size(); ++i) {
        std::string_view const line = is_continued ? text::trim_start(lines[i]) : lines[i];
        auto const cut = i + 1 < lines.size() ? formats::before_cut(line, lines[i + 1]) : std::nullopt;
        text += cut ? *cut : line;
        is_continued = cut.has_value();
        if (!cut && i + 1 < lines.size())
            text += '\n';
    }
    return text;
}

// What a repaired text has instead of a character; 0 for nothing.
static char32_t repaired_character(char32_t c)
{
    if (c < 0x80)
        return (c < ' ' && c != '\t' && c != '\n' && c != '\r') || c == 0x7f ? 0 : c;
    if (c < 0xA0 || c == 0xAD || (c >= 0x200B && c <= 0x200D) || c == 0xFEFF || c == 0xFFFD || c == 0xFFFE
        || c == 0xFFFF)
        return 0;
    if (c == 0xA0)
        return ' ';
    if ((c >= 0x2010 && c <= 0x2015) || c == 0x2212)
        return '-';
    if (c >= 0x2018 && c <= 0x201B)
        return '\'';
    return c >= 0x201C && c <= 0x201F ? '"' : c;
}

static std::string clean_characters(std::string_view written)
{
    std::string text;
    text.reserve(written.size());
    for (auto const [character, at, length] : text::characters(written)) {
        if (char32_t const repaired = repaired_character(character))
            text::append(text, repaired);
    }
    return text;
}

std::string repair_extracted_text(std::string_view written)
{
    std::string const clean = clean_characters(dehyphenate_lines(written));
    return join_cut_words(insert_missing_blanks(clean));
}

// The dots that lead the eye from a title to its page number say nothing, and there are hundreds on a page.
static std::string shorten_leaders(std::string_view written)
{
    constexpr size_t LONGEST = 3;
    std::string text;
    text.reserve(written.size());
    size_t dots = 0;
    for (size_t i = 0; i < written.size(); ++i) {
        bool const is_between = written[i] == ' ' && dots > 0 && i + 1 < written.size() && written[i + 1] == '.';
        if (written[i] == '.')
            ++dots;
        else if (!is_between)
            dots = 0;
        if (!is_between && dots <= LONGEST)
            text += written[i];
    }
    return text;
}

static std::string repair_line(std::string_view line, Blanks blanks)
{
    return blanks == Blanks::Guessed ? repair_extracted_text(line)
                                     : shorten_leaders(text::collapse_white_space(clean_characters(line)));
}

std::string reflow_paragraphs(std::string_view written, Blanks blanks)
{
    auto is_row = [](std::string_view line) { return line.size() > 1 && line.front() == '|' && line.back() == '|'; };
    std::string const text = dehyphenate_lines(written);
    std::vector<std::string> paragraphs;
    for (std::string_view piece : text::split(text, "\n\n")) {
        std::vector<std::string_view> lines;
        for (std::string_view line : text::lines(piece)) {
            if (line = text::trim(line); !line.empty())
                lines.push_back(line);
        }
        std::string paragraph;
        if (std::any_of(lines.begin(), lines.end(), is_row)) {
            for (std::string_view line : lines) {
                std::string const kept = repair_line(line, is_row(line) ? Blanks::Known : blanks);
                if (!kept.empty())
                    paragraph += (paragraph.empty() ? "" : "\n") + kept;
            }
        } else {
            for (std::string_view const line : lines)
                formats::add_line(paragraph, line);
            paragraph = repair_line(paragraph, blanks);
        }
        if (!paragraph.empty())
            paragraphs.push_back(std::move(paragraph));
    }
    return text::join(paragraphs, "\n\n");
}

// Japanese, Chinese, Thai, Lao, Tibetan, Burmese and Khmer put no blanks between words.
static constexpr text::CharacterRange WITHOUT_BLANKS[] = {{0x3040, 0x30FF}, {0x3400, 0x9FFF}, {0xF900, 0xFAFF},
    {0x20000, 0x3FFFF}, {0x0E00, 0x0EFF}, {0x0F00, 0x109F}, {0x1780, 0x17FF}};

static size_t count_letters(std::string_view word)
{
    size_t letters = 0;
    for (auto const [character, at, length] : text::characters(word))
        letters += text::is_letter(character) && !text::is_in_any(character, WITHOUT_BLANKS);
    return letters;
}

bool is_run_together_text(std::string_view written)
{
    constexpr size_t SHORTEST = 50, LONGEST_WORD = 30;
    written = text::trim(written);
    if (written.size() < SHORTEST)
        return false;
    size_t letters = 0, in_long_words = 0;
    for (std::string_view rest = written, word; !(word = text::next_word(rest)).empty();) {
        size_t const count = count_letters(word);
        letters += count;
        // A path or a link is long by nature.
        in_long_words += count > LONGEST_WORD && word.find_first_of("/\\") == word.npos ? count : 0;
    }
    return in_long_words * 5 > letters * 4;
}

static bool keeps_its_form(std::string_view word)
{
    if (text::contains(word, "http://") || text::contains(word, "https://")
        || (text::contains(word, '@') && word.size() < 65))
        return true;
    return word.size() >= 4 && word.size() <= 20 && std::all_of(word.begin(), word.end(), [](char c) {
        return text::is_ascii_upper(c) || text::is_ascii_digit(c) || c == '-';
    });
}

std::string respace_run_together_text(std::string_view written)
{
    using namespace text;
    std::string spaced;
    spaced.reserve(written.size() + written.size() / 8);
    for (size_t at = 0; at < written.size();) {
        size_t const end = std::min(written.find_first_of(" \t\r\n\f\v", at), written.size());
        std::string_view const word = written.substr(at, end - at);
        bool const whole = keeps_its_form(word);
        for (size_t i = 0; i < word.size(); ++i) {
            char const a = word[i], b = i + 1 < word.size() ? word[i + 1] : '\0';
            spaced += a;
            if (whole || !b)
                continue;
            std::string_view const behind = word.substr(i + 1);
            bool const year = behind.size() >= 4 && std::all_of(behind.begin(), behind.begin() + 4, is_ascii_digit)
                && (behind.size() == 4 || !is_ascii_digit(behind[4]));
            if ((is_ascii_lower(a) && (is_ascii_upper(b) || is_ascii_digit(b)))
                || (is_ascii_digit(a) && is_ascii_letter(b)) || ((is_ascii_letter_or_digit(a) || a == ':') && b == '$')
                || ((a == ':' || a == ',') && is_ascii_letter(b)) || (a == ',' && year))
                spaced += ' ';
        }
        if (end < written.size())
            spaced += written[end];
        at = end + 1;
    }
    return spaced;
}

bool looks_like_text(std::string_view written)
{
    constexpr size_t TOO_SHORT_TO_JUDGE = 12;
    written = text::trim(written);
    if (written.empty())
        return false;
    size_t characters = 0, unusable = 0;
    for (auto const [c, at, length] : text::characters(written)) {
        ++characters;
        bool const is_line_or_tab = c == '\t' || c == '\n' || c == '\r';
        unusable +=
            (text::is_control(c) && !is_line_or_tab) || (c >= 0xE000 && c <= 0xF8FF) || (c >= 0xFFF0 && c <= 0xFFFF);
    }
    if (unusable * 10 > characters)
        return false;
    return characters < TOO_SHORT_TO_JUDGE || score_text_quality(written) >= 0.5f;
}

} // namespace vembra::rules
