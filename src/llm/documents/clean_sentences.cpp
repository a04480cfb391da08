#include "llm/documents/clean_sentences.h"

#include "base/text.h"
#include "rules/text_quality.h"
#include "rules/text_repair.h"

#include <algorithm>

namespace vembra::llm {

namespace {
constexpr std::string_view ABBREVIATIONS[] = {"et al.", "fig.", "figs.", "eq.", "eqs.", "sec.", "vol.", "no.", "dr.",
    "prof.", "mr.", "mrs.", "ms.", "vs.", "i.e.", "e.g.", "cf.", "inc.", "ltd.", "jr.", "sr.", "bzw.", "ca.", "evtl.",
    "ggf.", "ing.", "inkl.", "mag.", "nr.", "str.", "usw.", "z.b."};
constexpr std::string_view BOILERPLATE[] = {"academic editor:", "received:", "accepted:", "published:", "copyright:",
    "licensee mdpi", "creative commons attribution", "open access article distributed under", "all rights reserved",
    "permission to make digital or hard copies", "acm reference format:"};
constexpr std::string_view BOILERPLATE_BEGINNINGS[] = {"correspondence:", "citation:", "http://", "https://", "doi:"};

constexpr size_t READ_AT_MOST = 24'000; // characters
constexpr size_t SHORTEST_RATED_LINE = 25;
constexpr float LEAST_LINE_QUALITY = 0.45f;
constexpr float LEAST_SENTENCE_QUALITY = 0.65f;
constexpr size_t LONGEST_HEADING = 64;
constexpr size_t LONGEST_SENTENCE = 450;

// Without invisible characters. Blanks are not guessed: what needed that got it when it was stored.
std::string one_line(std::string_view text)
{
    return text::collapse_white_space(rules::reflow_paragraphs(text, rules::Blanks::Known));
}

bool is_unreadable(std::string_view line)
{
    size_t visible = 0;
    size_t bad = 0;
    for (auto [c, at, length] : text::characters(line)) {
        visible += !text::is_white_space(c);
        bad += c == 0xfffd || (text::is_control(c) && c != 0 && c != '\t' && c != '\n' && c != '\r');
    }
    return 4 * bad > visible;
}

void join_line(std::string& paragraph, std::string_view line)
{
    if (paragraph.ends_with('-'))
        paragraph.pop_back();
    else if (!paragraph.empty())
        paragraph += ' ';
    paragraph += line;
}

// Lines that belong together become one; a short line without a full stop may be a heading.
std::vector<std::string> rebuild_paragraphs(std::string_view text)
{
    std::vector<std::string> paragraphs(1);
    for (std::string_view line : text::split(text, "\n")) {
        line = text::trim(line);
        bool const may_be_heading =
            line.size() <= LONGEST_HEADING && !line.ends_with('.') && !line.ends_with(',') && !line.ends_with('-');
        if (line.empty() || (may_be_heading && paragraphs.back().ends_with('.')))
            paragraphs.emplace_back();
        if (!line.empty())
            join_line(paragraphs.back(), line);
    }
    return paragraphs;
}

bool is_good_sentence(std::string_view sentence, size_t least_bytes, size_t least_words)
{
    return sentence.size() >= least_bytes && sentence.size() <= LONGEST_SENTENCE
        && text::words(sentence).size() >= least_words && !is_publisher_boilerplate(sentence)
        && rules::text_quality_score(sentence) >= LEAST_SENTENCE_QUALITY;
}

void split_paragraph(std::string_view paragraph, std::vector<std::string>& sentences)
{
    size_t start = 0;
    for (size_t at = 0; (at = paragraph.find_first_of(".!?", at)) != paragraph.npos; ++at) {
        size_t const next = at + 1;
        if (next < paragraph.size() && !text::is_white_space(text::character_at(paragraph, next).value))
            continue;
        std::string_view const candidate = text::trim(paragraph.substr(start, next - start));
        if (!ends_sentence(candidate))
            continue;
        if (is_good_sentence(candidate, 30, 5))
            sentences.emplace_back(candidate);
        start = next;
    }
    std::string_view const rest = text::trim(paragraph.substr(start));
    if (is_good_sentence(rest, 35, 6))
        sentences.push_back(std::string(rest) + (text::contains(".!?", rest.back()) ? "" : "."));
}
} // namespace

bool ends_sentence(std::string_view candidate)
{
    std::string const lowered = text::ascii_lower(candidate);
    size_t const size = lowered.size();
    auto const ends_with_word = [&](std::string_view word) { // "Casino." isn't "no."
        return lowered.ends_with(word)
            && (size == word.size() || !text::is_ascii_letter(lowered[size - word.size() - 1]));
    };
    if (std::ranges::any_of(ABBREVIATIONS, ends_with_word))
        return false;
    if (size >= 3 && lowered[size - 1] == '.' && text::is_ascii_letter(lowered[size - 2])
        && (lowered[size - 3] == ' ' || lowered[size - 3] == '.'))
        return false;
    constexpr size_t LONGEST_ORDINAL = 2; // "on the 12. of March", but not "C25/30."
    std::string_view const number = text::trim_end_chars(lowered, ".");
    size_t const start = std::min(number.find_last_not_of("0123456789") + 1, number.size());
    size_t const digits = number.size() - start;
    return !lowered.ends_with('.') || digits == 0 || digits > LONGEST_ORDINAL
        || (start > 0 && number[start - 1] != ' ');
}

std::string prepare_analysis_text(std::string_view text, size_t budget)
{
    std::string result;
    size_t total = 0;
    for (std::string_view line : text::lines(text::first_chars(text, READ_AT_MOST))) {
        if (is_unreadable(line))
            continue;
        std::string const kept = one_line(line);
        if (kept.empty()
            || (kept.size() >= SHORTEST_RATED_LINE && rules::text_quality_score(kept) < LEAST_LINE_QUALITY))
            continue;
        if (!result.empty())
            result += '\n';
        result += kept;
        total += text::char_len(kept) + 1;
        if (total >= budget)
            break;
    }
    return result;
}

std::vector<std::string> split_clean_sentences(std::string_view text)
{
    std::vector<std::string> sentences;
    for (std::string const& paragraph : rebuild_paragraphs(text))
        split_paragraph(paragraph, sentences);
    return sentences;
}

bool is_publisher_boilerplate(std::string_view line)
{
    std::string const lowered = text::ascii_lower(line);
    return text::contains_any(lowered, BOILERPLATE) || text::starts_with_any(lowered, BOILERPLATE_BEGINNINGS);
}

std::vector<std::string_view> meaningful_lines(std::string_view text, size_t count)
{
    std::vector<std::string_view> result;
    for (std::string_view line : text::lines(text)) {
        if (result.size() == count)
            break;
        if (line = text::trim(line); !line.empty() && !is_publisher_boilerplate(line))
            result.push_back(line);
    }
    return result;
}

} // namespace vembra::llm
