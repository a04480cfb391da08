#include "ingestor/extractors/professions/legal.h"

#include "base/lists.h"
#include "base/text.h"
#include "formats/pipe_table.h"
#include "formats/text_decoding.h"
#include "ingestor/sections.h"

#include <fmt/format.h>

namespace vembra::ingestor::extractors::legal {

namespace {
constexpr std::string_view THORN = "\u00fe", REGISTERED = "\u00ae", FIELD_END = "\x14";

std::string_view without(std::string_view text, std::string_view quote)
{
    text = text::trim(text);
    while (text.starts_with(quote))
        text.remove_prefix(quote.size());
    while (text.ends_with(quote))
        text.remove_suffix(quote.size());
    return text::trim(text);
}

std::vector<std::string> fields_in(std::string_view line, bool has_field_ends)
{
    constexpr size_t MOST_FIELDS = 1'000; // the last takes the rest
    std::string_view const separator = has_field_ends ? FIELD_END : THORN;
    std::vector<std::string> fields;
    for (size_t end = 0; end != line.npos;) {
        end = fields.size() + 1 < MOST_FIELDS ? line.find(separator) : line.npos;
        std::string_view const field = line.substr(0, end);
        fields.push_back(has_field_ends ? text::replace_all(without(field, THORN), REGISTERED, "; ")
                                        : std::string(without(field, REGISTERED)));
        line.remove_prefix(end == line.npos ? 0 : end + separator.size());
    }
    return fields;
}

Sections read_concordance(std::string_view text)
{
    constexpr size_t ROWS_OF_SECTION = 25;
    bool const has_field_ends = text::contains(text, FIELD_END);
    Sections sections;
    std::vector<std::string> header;
    formats::PipeTable table;
    size_t first = 1;
    size_t next = 1;
    auto const end_table = [&] {
        std::string const rows = next == 1 ? "Header" : fmt::format("Rows {}\u2013{}", first, next - 1);
        sections.push_back({"Concordance Load File (" + rows + ")", std::exchange(table, {}).render()});
        first = next;
    };
    for (std::string_view const line : text::each_line(text)) {
        if (text::trim(line).empty())
            continue;
        std::vector<std::string> fields = fields_in(line, has_field_ends);
        if (header.empty()) {
            header = fields;
        } else {
            if (next == first + ROWS_OF_SECTION) {
                end_table();
                table.add_row(header);
            }
            ++next;
        }
        table.add_row(std::move(fields));
    }
    end_table();
    return sections;
}

struct Picture {
    std::string_view key;
    std::string_view volume;
    std::string_view path;
    bool begins_document;
    size_t pages;
};

std::optional<Picture> picture_in(std::string_view line)
{
    std::vector<std::string_view> fields = text::split(line, ",");
    if (fields.size() < 4)
        return std::nullopt;
    for (std::string_view& field : fields)
        field = text::trim(field);
    size_t const pages = fields.size() >= 7 ? text::number<uint32_t>(fields[6]).value_or(1) : 1;
    return Picture {
        fields[0], fields[1], fields[2], text::equals_ignoring_ascii_case(fields[3], "y"), std::max<size_t>(pages, 1)};
}

bool is_opticon(std::string_view text)
{
    size_t seen = 0;
    for (std::string_view const line : text::each_line(text)) {
        if (text::trim(line).empty())
            continue;
        auto const fields = text::split(line, ",");
        if (fields.size() == 7 && is_one_of(text::ascii_lower(text::trim(fields[3])), {"y", ""})
            && text::contains_any(text::ascii_lower(fields[2]), {".tif", ".pdf", ".jpg"}))
            return true;
        if (++seen == 5)
            return false;
    }
    return false;
}

Sections read_opticon(std::string_view text)
{
    std::string lines;
    std::optional<Picture> document; // its first page
    std::string_view last_key;
    size_t pages = 0;
    size_t number = 0;
    auto const end_document = [&] {
        if (document)
            lines += fmt::format("Doc {}: {}\u2013{} ({} pages) | Vol: {} | Path: {}\n", ++number, document->key,
                last_key, pages, document->volume, document->path);
    };
    for (std::string_view const line : text::each_line(text)) {
        auto const picture = picture_in(line);
        if (!picture)
            continue;
        if (picture->begins_document || !document) {
            end_document();
            document = picture;
            pages = picture->pages;
        } else {
            ++pages;
        }
        last_key = picture->key;
    }
    end_document();
    return pack_titled_lines(lines, "Opticon Image Cross-Reference");
}

// "PAGE 12" and "--- Page 3 ---".
std::optional<uint64_t> page_in(std::string_view line)
{
    for (std::string_view const mark : {"page ", "--- page "}) {
        if (!text::starts_with_ignoring_ascii_case(line, mark))
            continue;
        std::string_view rest = line.substr(mark.size());
        return text::number<uint32_t>(text::trim_chars(text::next_word(rest), "-:."));
    }
    return std::nullopt;
}

// Who reads a transcript quotes it by page and line, so each turn keeps them.
Sections read_deposition(std::string_view text)
{
    constexpr size_t SECTION_BYTES = 1'200;
    constexpr int LINES_OF_PAGE = 25;
    Sections sections;
    std::string buffer;
    uint64_t page = 1;
    uint64_t first_page = 1;
    auto const flush = [&] {
        std::string const pages =
            first_page == page ? fmt::format("Page {}", page) : fmt::format("Pages {}\u2013{}", first_page, page);
        if (!buffer.empty())
            sections.push_back({.heading = "Deposition Transcript (" + pages + ")",
                .text = std::exchange(buffer, ""),
                .page = first_page});
        first_page = page;
    };
    for (std::string_view line : text::each_line(text)) {
        line = text::trim(line);
        std::string const upper = text::ascii_upper(line);
        if (is_one_of(upper, {"WORD INDEX", "CONCORDANCE", "ALPHABETICAL INDEX"})
            || upper.starts_with("--- WORD INDEX"))
            break;
        if (auto const number = page_in(line)) {
            page = *number;
            if (buffer.empty())
                first_page = page;
            continue;
        }
        std::string_view rest = line;
        auto const number = text::number<int>(text::next_word(rest));
        bool const is_numbered = number && *number >= 1 && *number <= LINES_OF_PAGE;
        std::string words(is_numbered ? text::trim(rest) : line);
        if (words.empty())
            continue;
        if (text::starts_with_any(words, {"Q.", "A.", "THE WITNESS:", "THE COURT:", "MR. ", "MS. ", "COUNSEL:"}))
            words =
                (is_numbered ? fmt::format("[Page {}:{}] ", page, *number) : fmt::format("[Page {}] ", page)) + words;
        if (!buffer.empty() && buffer.size() + words.size() >= SECTION_BYTES)
            flush();
        buffer += (buffer.empty() ? "" : "\n") + words;
    }
    flush();
    return sections;
}
} // namespace

Sections extract_legal_load_file(ByteView file)
{
    std::string_view const raw = text_of(file);
    bool const is_western =
        text::contains(raw, FIELD_END) || (text::contains(raw, '\xfe') && text::contains(raw, '\xae'));
    std::string const text = is_western && !text::is_valid(raw)
        ? formats::clean_text(formats::decode_text(file, formats::encoding_of_code_page(1252)))
        : formats::read_text(file);
    if (text::contains(text, FIELD_END) || (text::contains(text, THORN) && text::contains(text, REGISTERED)))
        return read_concordance(text);
    return is_opticon(text) ? read_opticon(text) : read_deposition(text);
}

} // namespace vembra::ingestor::extractors::legal
