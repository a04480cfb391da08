#include "ingestor/extractors/office/legacy_office.h"

#include "base/date_text.h"
#include "base/lists.h"
#include "base/text.h"
#include "formats/byte_order.h"
#include "formats/compound_file.h"
#include "formats/html.h"
#include "formats/pipe_table.h"
#include "formats/readable_runs.h"
#include "formats/text_decoding.h"
#include "ingestor/extractors/office/ppt.h"
#include "ingestor/extractors/office/word_binary.h"
#include "ingestor/extractors/office/xls.h"
#include "ingestor/section_writer.h"

#include <algorithm>
#include <set>

namespace vembra::ingestor::extractors::legacy_office {

using formats::CompoundFile;

namespace {
std::string wide_text(ByteView bytes)
{
    std::string const text = formats::decode_text(bytes, formats::encoding_of_code_page(1200));
    return std::string(text::trim(text::trim_chars(text, std::string_view("\0", 1))));
}

std::string html_text(ByteView bytes)
{
    return formats::html_to_text(formats::decode_text(bytes).text);
}

// The first of several streams that is there says it, even when it says nothing.
struct Property {
    std::string_view stream;
    std::string (*text)(ByteView);
};
template <size_t N> std::string property(CompoundFile const& file, Property const (&ways)[N])
{
    for (Property const& way : ways) {
        bool const is_there = std::ranges::any_of(file.entries(), [&](CompoundFile::Entry const& entry) {
            return entry.type == 2 && text::equals_ignoring_ascii_case(entry.name, way.stream);
        });
        if (is_there)
            return way.text(file.read_compound_stream(way.stream).value_or(Bytes()));
    }
    return "";
}

std::string narrow_text(ByteView bytes)
{
    return std::string(text::trim(formats::decode_text(bytes).text));
}

// When a message was sent, from the list of its short properties: each a tag, flags and eight bytes. Those of its
// recipients and attachments have the same name, but begin elsewhere.
std::string sent_at(CompoundFile const& file)
{
    constexpr uint32_t SUBMIT_TIME = 0x00390040;
    constexpr size_t HEADER = 32, PROPERTY = 16, VALUE = 8;
    constexpr int64_t UNIX_EPOCH_MS = 11'644'473'600'000; // since the year 1601
    for (CompoundFile::Entry const& entry : file.entries()) {
        if (!text::equals_ignoring_ascii_case(entry.name, "__properties_version1.0"))
            continue;
        Bytes const properties = file.read_compound_stream(entry).value_or(Bytes());
        for (size_t at = HEADER; at + PROPERTY <= properties.size(); at += PROPERTY) {
            if (formats::little_endian(properties, at, 4) != SUBMIT_TIME)
                continue;
            uint64_t const ticks = formats::little_endian(properties, at + VALUE, 4)
                | uint64_t(formats::little_endian(properties, at + VALUE + 4, 4)) << 32;
            return minute_text(civil_from_utc_ms(int64_t(ticks / 10'000) - UNIX_EPOCH_MS)) + " UTC";
        }
    }
    return "";
}

std::optional<ExtractedDocument> read_message(CompoundFile const& file)
{
    constexpr Property SUBJECT[] = {{"__substg1.0_0037001F", wide_text}, {"__substg1.0_0037001E", narrow_text}};
    constexpr Property SENDER[] = {{"__substg1.0_0C1A001F", wide_text}, {"__substg1.0_0C1A001E", narrow_text}};
    constexpr Property RECIPIENTS[] = {{"__substg1.0_0E04001F", wide_text}, {"__substg1.0_0E04001E", narrow_text}};
    constexpr Property BODY[] = {{"__substg1.0_1000001F", wide_text}, {"__substg1.0_1000001E", narrow_text},
        {"__substg1.0_1013001F", [](ByteView bytes) { return formats::html_to_text(wide_text(bytes)); }},
        {"__substg1.0_10130102", html_text}};
    std::string const subject = property(file, SUBJECT);
    std::string const sender = property(file, SENDER);
    std::string const body = property(file, BODY);
    if (subject.empty() && body.empty())
        return std::nullopt;
    std::vector<std::string> parts;
    for (auto const& [label, value] : {std::pair("Subject: ", subject), {"From: ", sender},
             {"To: ", property(file, RECIPIENTS)}, {"Date: ", sent_at(file)}}) {
        if (!value.empty())
            parts.push_back(label + value);
    }
    if (!body.empty())
        parts.push_back(body);
    return ExtractedDocument({{"Email Message", formats::clean_text(text::join(parts, "\n\n"))}}, {subject});
}

std::optional<Sections> read_word(CompoundFile const& file)
{
    using End = formats::WordParagraph::End;
    auto const paragraphs = formats::read_word_document(file);
    if (!paragraphs)
        return std::nullopt;
    SectionWriter writer;
    formats::PipeTable table;
    std::vector<std::string> row;
    std::string cell;
    auto const end_table = [&] {
        if (std::string const text = std::exchange(table, {}).render(); !text.empty())
            writer.add_block(text);
    };
    for (formats::WordParagraph const& paragraph : *paragraphs) {
        std::string const text(text::trim(formats::clean_text(paragraph.text)));
        if (paragraph.end == End::Row) {
            table.add_row(std::exchange(row, {}));
        } else if (paragraph.end == End::Cell) {
            row.push_back(text::collapse_white_space(std::exchange(cell, "") + " " + text));
        } else if (paragraph.is_in_cell) {
            (cell += " ") += text;
        } else if (!text.empty()) {
            end_table();
            if (paragraph.heading_level > 0 && text.size() <= MAX_HEADING_BYTES)
                writer.add_heading(paragraph.heading_level, text, text);
            else
                writer.add_block(text);
        }
    }
    end_table();
    return writer.finish();
}

Sections in_blocks(std::vector<std::string> const& texts)
{
    SectionWriter writer;
    for (std::string const& text : texts)
        writer.add_block(text);
    return writer.finish();
}

Sections readable_runs(ByteView bytes)
{
    std::vector<std::string> texts;
    std::set<std::string> seen;
    auto const add = [&](std::vector<std::string> const& runs) {
        for (std::string const& run : runs) {
            if (seen.insert(run).second)
                texts.push_back(run);
        }
    };
    add(formats::scan_8bit_runs(bytes));
    // In the wrong order, most of a text reads as well, from its second letter on.
    auto const little = formats::scan_utf16_runs(bytes, formats::ByteOrder::Little);
    auto const big = formats::scan_utf16_runs(bytes, formats::ByteOrder::Big);
    add(text::join(little, "").size() >= text::join(big, "").size() ? little : big);
    return in_blocks(texts);
}

Sections read_wordperfect(ByteView bytes)
{
    constexpr uint32_t HEADER_BYTES = 16;
    uint32_t const named = formats::little_endian(bytes, 4, 4);
    uint32_t const text = named >= HEADER_BYTES && named < bytes.size() ? named : HEADER_BYTES;
    Sections sections = in_blocks(formats::scan_8bit_runs(bytes.subspan(text)));
    for (ExtractedSection& section : sections)
        section.heading = "WordPerfect Document (.wpd)";
    return sections;
}

Sections read_office_streams(CompoundFile const& file)
{
    if (auto const slides = file.read_compound_stream("PowerPoint Document")) {
        if (Sections sections = extract_ppt(*slides); !sections.empty())
            return sections;
    }
    if (auto sections = read_word(file); sections && !sections->empty())
        return std::move(*sections);
    for (char const* const name : {"Workbook", "Book"}) {
        if (auto const workbook = file.read_compound_stream(name)) {
            if (Sections sections = xlsx::extract_xls(*workbook); !sections.empty())
                return sections;
        }
    }
    return {};
}
} // namespace

ExtractedDocument extract_legacy_document(ByteView bytes)
{
    if (bytes.size() >= 16 && text_of(bytes).starts_with("\xffWPC")) {
        if (Sections sections = read_wordperfect(bytes); !sections.empty())
            return sections;
    }
    if (auto const file = CompoundFile::open(bytes)) {
        if (auto message = read_message(*file))
            return std::move(*message);
        if (Sections sections = read_office_streams(*file); !sections.empty())
            return sections;
    }
    return readable_runs(bytes);
}

} // namespace vembra::ingestor::extractors::legacy_office
