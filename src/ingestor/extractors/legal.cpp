#include "ingestor/extractors/legal.h"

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

Sections read_concordance(std::string_view text)
{
    constexpr size_t ROWS_OF_SECTION = 25;
    bool const has_field_ends = text::contains(text, FIELD_END);
    std::vector<std::vector<std::string>> rows;
    for (std::string_view const line : text::lines(text)) {
        if (text::trim(line).empty())
            continue;
        auto& row = rows.emplace_back();
        for (std::string_view const field : text::split(line, has_field_ends ? FIELD_END : THORN))
            row.push_back(has_field_ends ? text::replace_all(without(field, THORN), REGISTERED, "; ")
                                         : std::string(without(field, REGISTERED)));
    }
    Sections sections;
    for (size_t first = 1; first < std::max<size_t>(rows.size(), 2); first += ROWS_OF_SECTION) {
        size_t const end = std::min(first + ROWS_OF_SECTION, rows.size());
        formats::PipeTable table;
        table.add_row(rows.front());
        for (size_t i = first; i < end; ++i)
            table.add_row(rows[i]);
        std::string const part = rows.size() == 1 ? "Header" : fmt::format("Rows {}\u2013{}", first, end - 1);
        sections.push_back({"Concordance Load File (" + part + ")", table.render()});
    }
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

bool is_opticon(std::vector<std::string_view> const& lines)
{
    size_t seen = 0;
    for (std::string_view const line : lines) {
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

Sections read_opticon(std::vector<std::string_view> const& lines)
{
    struct Document {
        Picture first;
        std::string_view last_key;
        size_t pages;
    };
    std::vector<Document> documents;
    for (std::string_view const line : lines) {
        auto const picture = picture_in(line);
        if (!picture)
            continue;
        if (picture->begins_document || documents.empty()) {
            documents.push_back({*picture, picture->key, picture->pages});
        } else {
            documents.back().last_key = picture->key;
            ++documents.back().pages;
        }
    }
    std::vector<std::string> entries;
    for (auto const& [first, last_key, pages] : documents)
        entries.push_back(fmt::format("Doc {}: {}\u2013{} ({} pages) | Vol: {} | Path: {}", entries.size() + 1,
            first.key, last_key, pages, first.volume, first.path));
    return pack_titled_blocks(entries, "Opticon Image Cross-Reference", "\n");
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
Sections read_deposition(std::vector<std::string_view> const& lines)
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
    for (std::string_view line : lines) {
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
        std::string text(is_numbered ? text::trim(rest) : line);
        if (text.empty())
            continue;
        if (text::starts_with_any(text, {"Q.", "A.", "THE WITNESS:", "THE COURT:", "MR. ", "MS. ", "COUNSEL:"}))
            text = (is_numbered ? fmt::format("[Page {}:{}] ", page, *number) : fmt::format("[Page {}] ", page)) + text;
        if (!buffer.empty() && buffer.size() + text.size() >= SECTION_BYTES)
            flush();
        buffer += (buffer.empty() ? "" : "\n") + text;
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
    auto const lines = text::lines(text);
    return is_opticon(lines) ? read_opticon(lines) : read_deposition(lines);
}

} // namespace vembra::ingestor::extractors::legal
