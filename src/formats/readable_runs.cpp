#include "formats/readable_runs.h"

#include "base/text.h"
#include "formats/byte_order.h"

#include <algorithm>
#include <bit>

namespace vembra::formats {

namespace {
using Ranges = text::CharacterRange;

constexpr size_t FEWEST_CHARACTERS = 4;
constexpr Ranges LATIN[] = {{0, 0x7f}, {0xa0, 0x24f}, {0x2010, 0x203a}};
constexpr Ranges KANA_AND_CJK[] = {{0x3040, 0x30ff}, {0x4e00, 0x9fff}};
constexpr Ranges HANGUL[] = {{0xac00, 0xd7af}};
constexpr Ranges OTHER_SCRIPTS[] = {{0x400, 0x4ff}, {0x370, 0x3ff}, {0x600, 0x6ff}, {0x590, 0x5ff}, {0x900, 0x97f}};
constexpr Ranges NEVER_TEXT[] = {{0xd800, 0xdfff}, {0xe000, 0xf8ff}, {0xfff0, 0xffff}, {0xa000, 0xabff}};

bool is_printable(uint32_t byte)
{
    return (byte >= 0x20 && byte <= 0x7e) || byte == '\t' || byte == '\n' || byte == '\r';
}

bool is_east_asian(char32_t c)
{
    return text::is_in_any(c, KANA_AND_CJK) || text::is_in_any(c, HANGUL);
}

// Keeps a run that is long enough without the white space around it.
void end_run(std::vector<std::string>& runs, std::string& run)
{
    std::string_view const trimmed = text::trim(run);
    if (trimmed.size() >= FEWEST_CHARACTERS && text::char_len(trimmed) >= FEWEST_CHARACTERS)
        runs.emplace_back(trimmed);
    run.clear();
}

class Utf16Scan {
public:
    Utf16Scan(std::vector<std::string>& runs)
        : m_runs(runs)
    {
    }

    void add(uint32_t unit)
    {
        if (unit == 0xfeff)
            m_is_marked = true;
        else if (belongs(unit))
            text::append(m_run, unit);
        else
            end();
    }

    void end()
    {
        if (!is_plausible_text(m_run))
            m_run.clear();
        end_run(m_runs, m_run);
        m_has_letter = m_is_running = m_is_marked = false;
    }

private:
    bool belongs(uint32_t unit)
    {
        bool const is_ascii = unit < 0x80 && is_printable(unit);
        if (is_ascii && text::is_ascii_letter_or_digit(char(unit)))
            return m_has_letter = m_is_running = true;
        if (is_ascii && (m_has_letter || m_is_marked || m_is_running))
            return m_is_running = true;
        // Without a mark, a text begins with a Latin letter or digit.
        bool const is_two_letters = is_printable(unit >> 8) && is_printable(unit & 0xff);
        return (m_is_marked || (m_is_running && !is_two_letters)) && unit > 0x9f && !text::is_in_any(unit, NEVER_TEXT)
            && ((unit & 0xff) != 0 || m_is_marked || !is_east_asian(unit))
            && (text::is_letter_or_number(unit) || text::is_white_space(unit));
    }

    std::vector<std::string>& m_runs;
    std::string m_run;
    bool m_has_letter = false;
    bool m_is_running = false;
    bool m_is_marked = false;
};
} // namespace

std::vector<std::string> scan_8bit_runs(ByteView bytes)
{
    std::string_view const all = text_of(bytes);
    std::vector<std::string> runs;
    std::string run;
    for (size_t at = 0; at < all.size();) {
        if (is_printable(uint8_t(all[at]))) {
            run += all[at++];
            continue;
        }
        auto const [character, from, length] = text::character_at(all, at);
        bool const is_text = length > 1 && character != 0xfffd && !text::is_control(character);
        if (is_text)
            run += all.substr(from, length);
        else
            end_run(runs, run);
        at += is_text ? length : 1;
    }
    end_run(runs, run);
    return runs;
}

std::vector<std::string> scan_utf16_runs(ByteView bytes, ByteOrder order)
{
    std::vector<std::string> runs;
    for (size_t const start : {0, 1}) {
        Utf16Scan scan(runs);
        for (size_t at = start; at + 2 <= bytes.size(); at += 2)
            scan.add(order == ByteOrder::Big ? big_endian(bytes, at, 2) : little_endian(bytes, at, 2));
        scan.end();
    }
    return runs;
}

bool is_plausible_text(std::string_view run)
{
    constexpr std::string_view PUNCTUATION = "\t\n\f\r (,-.:;";
    size_t count = 0, letters = 0, alphanumeric = 0, ascii_letters = 0, east_asian = 0, odd = 0, row = 0,
           longest_row = 0;
    bool is_latin = true, has_punctuation = false, is_of_known_scripts = true;
    uint32_t scripts = 0; // one bit for each
    for (auto const [c, at, length] : text::characters(run)) {
        ++count;
        letters += text::is_letter(c);
        alphanumeric += text::is_letter_or_number(c);
        is_latin &= text::is_in_any(c, LATIN);
        row = is_east_asian(c) ? row + 1 : 0;
        longest_row = std::max(longest_row, row);
        if (row > 0) {
            ++east_asian;
            odd += (c & 0xff) == 0;
            scripts |= text::is_in_any(c, HANGUL) ? 2 : 1;
        } else if (c < 0x80 && text::contains(PUNCTUATION, char(c))) {
            has_punctuation = true;
        } else if (c < 0x80 && text::is_ascii_letter_or_digit(char(c))) {
            ascii_letters += text::is_ascii_letter(char(c));
        } else if (text::is_in_any(c, OTHER_SCRIPTS)) {
            auto const script =
                std::ranges::find_if(OTHER_SCRIPTS, [&](Ranges r) { return c >= r.first && c <= r.last; });
            scripts |= 4u << (script - std::begin(OTHER_SCRIPTS));
        } else {
            is_of_known_scripts = false;
        }
    }
    if (count < FEWEST_CHARACTERS)
        return false;
    if (is_latin)
        return letters >= 2 && alphanumeric * 2 >= count;
    if (!is_of_known_scripts || (std::popcount(scripts) > 1 && count < 16))
        return false;
    return east_asian == 0
        || (longest_row >= 2 && odd * 3 < east_asian && (east_asian >= 8 || has_punctuation || ascii_letters > 0));
}

} // namespace vembra::formats
