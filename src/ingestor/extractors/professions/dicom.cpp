#include "ingestor/extractors/professions/dicom.h"

#include "base/lists.h"
#include "base/text.h"
#include "formats/byte_order.h"
#include "formats/text_decoding.h"

#include <algorithm>

namespace vembra::ingestor::extractors::healthcare {

namespace {
using Tags = std::initializer_list<uint32_t>;
using Representations = std::initializer_list<std::string_view>;

struct Entry {
    uint32_t tag; // group and element
    std::string_view name;
    bool is_personal;
};
constexpr Entry ENTRIES[] = {
    {0x0008'0020, "StudyDate", true},
    {0x0008'0060, "Modality", false},
    {0x0008'0070, "Manufacturer", false},
    {0x0008'0080, "InstitutionName", true},
    {0x0008'0090, "ReferringPhysicianName", true},
    {0x0008'1030, "StudyDescription", false},
    {0x0008'103e, "SeriesDescription", false},
    {0x0008'1048, "PhysiciansOfRecord", true},
    {0x0008'1050, "PerformingPhysicianName", true},
    {0x0008'1070, "OperatorsName", true},
    {0x0010'0010, "PatientName", true},
    {0x0010'0020, "PatientID", true},
    {0x0010'0030, "PatientBirthDate", true},
    {0x0010'0040, "PatientSex", true},
    {0x0010'1040, "PatientAddress", true},
    {0x0018'0015, "BodyPartExamined", false},
    {0x0018'1030, "ProtocolName", false},
};
constexpr Entry OTHER_OF_PATIENT {0, "PatientTag", true};

Entry const* entry_of(uint32_t tag)
{
    Entry const* const entry = std::ranges::find(ENTRIES, tag, &Entry::tag);
    if (entry != std::end(ENTRIES))
        return entry;
    return tag >> 16 == 0x0010 ? &OTHER_OF_PATIENT : nullptr;
}

// By the names of this format: "ISO_IR 100" is Western, "\ISO 2022 IR 149" is ASCII and Korean.
formats::NamedEncoding const* encoding_of(std::string_view character_sets)
{
    constexpr std::pair<std::string_view, std::string_view> NAMES[] = {{"13", "shift_jis"}, {"58", "gb2312"},
        {"87", "iso-2022-jp"}, {"100", "iso-8859-1"}, {"101", "iso-8859-2"}, {"109", "iso-8859-3"},
        {"110", "iso-8859-4"}, {"126", "iso-8859-7"}, {"127", "iso-8859-6"}, {"138", "iso-8859-8"},
        {"144", "iso-8859-5"}, {"148", "iso-8859-9"}, {"149", "euc-kr"}, {"166", "tis-620"}, {"192", "utf-8"}};
    std::string_view name = text::trim(character_sets);
    name = name.substr(name.find_last_of(" \\") + 1); // all without one
    auto const* const found = std::ranges::find(NAMES, name, [](auto& one) { return one.first; });
    return formats::encoding_named(found == std::end(NAMES) ? name : found->second);
}

// Empty for what isn't text.
std::string text_of_value(ByteView value, formats::NamedEncoding const* encoding)
{
    constexpr std::string_view PADDING("\0 ", 2);
    std::string bytes(text_of(value));
    for (char const* const announcement : {"\x1b$)A", "\x1b$)C"}) // of Chinese and Korean, which are known by then
        bytes = text::replace_all(bytes, announcement, "");
    std::string const text = encoding ? formats::decode_text(bytes_of(bytes), *encoding) : text::repaired(bytes);
    std::string_view const trimmed = text::trim_chars(text, PADDING);
    for (auto const& [character, at, length] : text::characters(trimmed)) {
        if (character == 0xfffd || (text::is_control(character) && !text::contains("\t\n\r", char(character))))
            return "";
    }
    return std::string(trimmed);
}
} // namespace

Extraction read_dicom_header(ByteView file, bool hides_persons)
{
    constexpr size_t PREAMBLE = 128, FIRST_ELEMENT = 132, MOST_BYTES = 524'288;
    constexpr uint32_t UNKNOWN_LENGTH = 0xffff'ffff, CHARACTER_SETS = 0x0008'0005;
    if (file.size() < FIRST_ELEMENT || text_of(file.subspan(PREAMBLE, 4)) != "DICM")
        return fail(ErrorCode::Unreadable, "Not a valid DICOM file (missing DICM magic at offset 128)");
    ByteView const header = file.first(std::min(file.size(), MOST_BYTES));
    std::vector<std::string> lines;
    formats::NamedEncoding const* encoding = nullptr;
    for (size_t at = FIRST_ELEMENT; at + 8 <= header.size();) {
        uint32_t const tag = formats::little_endian(header, at, 2) << 16 | formats::little_endian(header, at + 2, 2);
        if (is_one_of(tag, Tags {0xfffe'e000, 0xfffe'e00d, 0xfffe'e0dd})) { // around the items of a list
            at += 8;
            continue;
        }
        if (is_one_of(tag, Tags {0x7fe0'0008, 0x7fe0'0009, 0x7fe0'0010})) {
            lines.emplace_back("PixelData: [SKIPPED-HEADER-ONLY]");
            break;
        }
        std::string_view const representation = text_of(header.subspan(at + 4, 2));
        bool const is_named = std::ranges::all_of(representation, text::is_ascii_upper);
        bool const is_long = is_one_of(representation,
            Representations {"OB", "OD", "OF", "OL", "OV", "OW", "SQ", "SV", "UC", "UN", "UR", "UT", "UV"});
        size_t const length_at = at + (!is_named ? 4 : is_long ? 8 : 6);
        size_t const width = is_named && !is_long ? 2 : 4;
        size_t const value_at = length_at + width;
        if (value_at > header.size())
            break;
        uint32_t const length = formats::little_endian(header, length_at, width);
        if (width == 4 && length == UNKNOWN_LENGTH) { // of a list, whose elements follow
            at = value_at;
            continue;
        }
        if (length > header.size() - value_at)
            break;
        at = value_at + length;
        bool const is_number = is_named
            && is_one_of(representation,
                Representations {"AT", "FD", "FL", "OB", "OD", "OF", "OL", "OV", "OW", "SL", "SQ", "SS", "SV", "UL",
                    "UN", "US", "UV"});
        if (tag == CHARACTER_SETS)
            encoding = encoding_of(text_of(header.subspan(value_at, length)));
        Entry const* const entry = is_number ? nullptr : entry_of(tag);
        std::string const value = entry ? text_of_value(header.subspan(value_at, length), encoding) : "";
        if (!value.empty())
            lines.push_back(
                std::string(entry->name) + ": " + (hides_persons && entry->is_personal ? "[REDACTED-PHI]" : value));
    }
    if (lines.empty())
        return Sections();
    return Sections {{"DICOM Study Metadata (Header-Only)", text::join(lines, "\n")}};
}

} // namespace vembra::ingestor::extractors::healthcare
