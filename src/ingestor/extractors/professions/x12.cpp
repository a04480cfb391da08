#include "ingestor/extractors/professions/x12.h"

#include "base/text.h"
#include "formats/text_decoding.h"
#include "ingestor/sections.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::ingestor::extractors::healthcare {

namespace {
class Segment {
public:
    Segment(std::string_view text, std::string_view separator)
        : m_elements(text::split(text::trim_chars(text, "\r\n "), separator))
    {
    }
    std::string_view operator[](size_t index) const
    {
        return index < m_elements.size() ? text::trim(m_elements[index]) : "";
    }

private:
    std::vector<std::string_view> m_elements;
};

struct Line {
    std::string_view segment;
    std::string_view form; // with the numbers of the elements
};
constexpr Line LINES[] = {
    {"ISA", "X12 Envelope: Sender={6} | Receiver={8} | Date={9}"},
    {"BHT", "BHT: {1} | {2} | {3}"},
    {"BPR", "BPR: {1} | {2} | {3}"},
    {"CLM", "Claim: ID={1} | Charge=${2}"},
    {"CLP", "Claim Payment: ID={1} | Status={2} | Billed=${3} | Paid=${4}"},
    {"CAS", "Adjustment: Group={1} | Reason={2} | Amount=${3}"},
    {"DTP", "Date ({1}): {3}"},
    {"REF", "Reference ({1}): {2}"},
    {"AMT", "Amount ({1}): ${2}"},
};

std::string_view name_of_transaction(std::string_view code)
{
    constexpr std::pair<std::string_view, std::string_view> NAMES[] = {
        {"837", "Health Care Claim"},
        {"835", "Health Care Claim Payment/Remittance"},
        {"270", "Eligibility Benefit Inquiry"},
        {"271", "Eligibility Benefit Response"},
        {"276", "Claim Status Request"},
        {"277", "Claim Status Response"},
        {"810", "Invoice"},
        {"850", "Purchase Order"},
    };
    auto const* const found = std::ranges::find(NAMES, code, [](auto& name) { return name.first; });
    return found == std::end(NAMES) ? "EDI Transaction" : found->second;
}

std::string line_of(Segment const& s, std::string_view component_separator)
{
    if (s[0] == "ST")
        return fmt::format("Transaction Set: {} ({}) | Control={}", s[1], name_of_transaction(s[1]), s[2]);
    if (s[0] == "NM1") {
        std::string const name = text::collapse_white_space(fmt::format("{} {} {}", s[3], s[4], s[5]));
        return name.empty() && s[9].empty() ? "" : fmt::format("Entity ({}): {} [ID: {}]", s[1], name, s[9]);
    }
    if (s[0] == "SVC")
        return fmt::format(
            "Service: {} | Charge=${} | Paid=${}", text::replace_all(s[1], component_separator, ":"), s[2], s[3]);
    if (s[0] == "NTE")
        return s[2].empty() ? "" : fmt::format("Note ({}): {}", s[1], s[2]);
    Line const* const line = std::ranges::find(LINES, s[0], &Line::segment);
    if (line == std::end(LINES))
        return "";
    return fmt::format(fmt::runtime(line->form), s[0], s[1], s[2], s[3], s[4], s[5], s[6], s[7], s[8], s[9]);
}
} // namespace

Sections read_x12(ByteView file)
{
    constexpr size_t ENVELOPE_BYTES = 106; // the first segment always has this length
    std::string const decoded = formats::decode_text(file).text;
    std::string_view const text = text::trim_start(decoded);
    if (text.size() < ENVELOPE_BYTES || !text.starts_with("ISA") || !text::is_ascii(text.substr(0, ENVELOPE_BYTES)))
        return {};
    std::string lines;
    std::string code;
    for (std::string_view const part : text::split(text, text.substr(105, 1))) {
        Segment const segment(part, text.substr(3, 1));
        if (segment[0] == "ST")
            code = segment[1];
        (lines += line_of(segment, text.substr(104, 1))) += '\n';
    }
    return pack_titled_lines(lines, code.empty() ? "X12 EDI Summary" : "X12 EDI " + code + " Summary");
}

} // namespace vembra::ingestor::extractors::healthcare
