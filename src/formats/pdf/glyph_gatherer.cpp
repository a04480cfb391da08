#include "formats/pdf/glyph_gatherer.h"

#include "base/text.h"
#include "formats/pdf/encoding.h"
#include "formats/text_decoding.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace vembra::formats::pdf {

// A gap between two letters that is a blank, as a share of the font size.
static constexpr double WORD_GAP = 0.13;
// A glyph next to it is that of a power or note, as a share of the font size.
static constexpr double SMALLER = 0.85;

// Old fonts have no accented letters: the accent is drawn over the letter as a glyph of its own, before or after it.
bool GlyphGatherer::join_accent(std::string_view text, double x, double width, double size)
{
    if (m_runs.empty() || m_last_glyph.length == 0 || std::fabs(m_last_glyph.middle - (x + width / 2)) > 0.25 * size)
        return false;
    std::string& written = m_runs.back().text;
    size_t start = written.size() - m_last_glyph.length;
    text::Character const before = text::character_at(written, start), now = text::character_at(text, 0);
    if (before.length != m_last_glyph.length || now.length != text.size())
        return false;
    char32_t both = with_accent(now.value, before.value);
    // A gap before an accent told nothing: the letter may still fill it.
    if (both && !m_guessed_blanks.empty() && m_guessed_blanks.back().at + 1 == start
        && x - m_last_glyph.end_before < WORD_GAP * size) {
        m_guessed_blanks.pop_back();
        --start;
    }
    both = both ? both : with_accent(before.value, now.value);
    if (!both)
        return false;
    written.resize(start);
    text::append(written, both);
    m_last_glyph.length = written.size() - start;
    m_runs.back().width = std::max(m_runs.back().width, x + width - m_runs.back().x);
    return true;
}

// A glyph goes on with the last run when it stands right behind it; a small gap is a blank that nobody wrote.
void GlyphGatherer::add(std::string_view text, double x, double y, double width, double size, int turn)
{
    constexpr double RUN_GAP = 1.0, OVERLAP = 0.5, SHIFT = 0.4;
    if (is_full() || !std::isfinite(x + y + width))
        return;
    bool const is_blank = text == " " || text == "\t" || text == "\u00a0";
    TextRun* run = m_runs.empty() ? nullptr : &m_runs.back();
    double const gap = run ? x - (run->x + run->width) : 0;
    double const larger = run ? std::max(size, run->size) : size;
    bool const is_on_line = run && run->turn == turn && std::fabs(run->y - y) <= SHIFT * larger;
    bool const goes_on = is_on_line && gap <= RUN_GAP * larger && gap >= -OVERLAP * larger;
    if (is_blank) {
        m_blank_pending = m_blank_pending || goes_on;
        return;
    }
    if (is_on_line && !m_blank_pending && join_accent(text, x, width, larger))
        return;
    m_text_budget -= std::min(m_text_budget, text.size());
    if (goes_on) {
        bool const is_guessed = !m_blank_pending && (gap >= WORD_GAP * size || is_note_mark(text, size));
        if (is_guessed && !run->text.empty())
            m_guessed_blanks.push_back({run->text.size(), gap});
        if ((is_guessed || m_blank_pending) && !run->text.ends_with(' '))
            run->text += ' ';
        else if (size < SMALLER * m_last_glyph.size && y > run->y)
            run->text += mark_before_raised(run->text, text);
        run->text += text;
        m_last_glyph = {text.size(), x + width / 2, size, run->x + run->width};
        run->width = std::max(run->width, x + width - run->x);
    } else {
        finish_run();
        m_runs.push_back({std::string(text), x, y, width, size, turn});
        m_last_glyph = {text.size(), x + width / 2, size, x};
    }
    m_blank_pending = false;
}

// The small number behind a word, or before a note, is none of its letters; that of a formula ("x2") belongs to it.
bool GlyphGatherer::is_note_mark(std::string_view text, double size) const
{
    std::string_view const written = m_runs.back().text;
    if (written.size() < 1 || !text::is_ascii_letter_or_digit(written.back())
        || !text::is_ascii_letter_or_digit(text[0]))
        return false;
    if (text::is_ascii_digit(text[0]) && size < SMALLER * m_last_glyph.size)
        return written.size() >= 3 && std::all_of(written.end() - 3, written.end(), text::is_ascii_lower);
    return m_last_glyph.size < SMALLER * size && std::all_of(written.begin(), written.end(), text::is_ascii_digit);
}

// Blanks between all the letters of a word were none: it is written wide, like "C O N T E N T S".
void GlyphGatherer::finish_run()
{
    constexpr size_t FEWEST = 3;
    std::vector<Blank> blanks = std::exchange(m_guessed_blanks, {});
    if (blanks.size() < FEWEST)
        return;
    std::string& text = m_runs.back().text;
    std::erase_if(blanks, [&](Blank const& blank) {
        return !text::is_letter(text::character_before(text, blank.at).value)
            || !text::is_letter(text::character_at(text, blank.at + 1).value);
    });
    if (blanks.size() < FEWEST || text::char_len(text) > 2 * blanks.size() + 1 + blanks.size() / 4)
        return;
    std::vector<double> gaps;
    for (Blank const& blank : blanks)
        gaps.push_back(blank.gap);
    std::nth_element(gaps.begin(), gaps.begin() + ptrdiff_t(gaps.size() / 2), gaps.end());
    double const widest = std::min(gaps[gaps.size() / 2] * 1.6, 0.6 * m_runs.back().size);
    for (auto blank = blanks.rbegin(); blank != blanks.rend(); ++blank) {
        if (blank->gap <= widest)
            text.erase(blank->at, 1);
    }
}

std::vector<TextRun> GlyphGatherer::take()
{
    finish_run();
    std::erase_if(m_runs, [](TextRun& run) {
        if (run.text.ends_with(' '))
            run.text.pop_back();
        return run.text.empty();
    });
    return std::move(m_runs);
}

} // namespace vembra::formats::pdf
