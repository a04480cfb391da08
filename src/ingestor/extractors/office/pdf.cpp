#include "ingestor/extractors/office/pdf.h"

#include "base/text.h"
#include "formats/pdf/layout.h"
#include "formats/pdf/outline.h"
#include "formats/pdf/syntax.h"
#include "formats/pdf/table.h"
#include "formats/pdf/text_string.h"
#include "formats/text_decoding.h"
#include "ingestor/ocr.h"
#include "resolver/title_from_text.h"
#include "rules/text_quality.h"
#include "rules/text_repair.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <map>
#include <set>
#include <unordered_map>
#include <unordered_set>

namespace vembra::ingestor {

using namespace formats::pdf;

static Failure password_protected()
{
    return fail(ErrorCode::Locked, "PDF is password-protected and requires a user password");
}

static bool contains_token(std::string_view file, std::string_view token)
{
    for (size_t at = file.find(token); at != file.npos; at = file.find(token, at + 1)) {
        if (at + token.size() == file.size() || is_delimiter(file[at + token.size()]))
            return true;
    }
    return false;
}

// "/V 4" or "/V 5": the newer ways of encryption.
static bool names_new_encryption(std::string_view file)
{
    for (size_t at = file.find("/V"); at != file.npos; at = file.find("/V", at + 2)) {
        size_t digit = at + 2;
        while (digit < file.size() && text::is_ascii_space(file[digit]))
            ++digit;
        if (digit == at + 2 || digit >= file.size() || (file[digit] != '4' && file[digit] != '5'))
            continue;
        if (digit + 1 == file.size() || is_delimiter(file[digit + 1]))
            return true;
    }
    return false;
}

// Whether a file that can't be read at all looks like an encrypted one.
static bool sniff_encrypted_pdf(std::string_view file)
{
    if (!text::contains(file.substr(0, 1024), "%PDF-") || !contains_token(file, "/Encrypt"))
        return false;
    auto has = [&](auto... tokens) { return (contains_token(file, tokens) && ...); };
    return has("/Filter", "/Standard") || has("/O", "/U") || has("/OE", "/UE", "/Perms") || names_new_encryption(file);
}

// A damaged file may have lost the mark that it is encrypted, but still have the dictionary that tells how.
static bool has_encryption_dictionary(Document& document)
{
    for (ObjectId id : document.object_ids()) {
        Object const& object = document.load(id);
        if (!object.at("Encrypt").is_null())
            return true;
        if (object.at("Filter").name() == "Standard" && !object.at("O").is_null() && !object.at("U").is_null())
            return true;
    }
    return false;
}

struct PdfPage {
    Page const* page = nullptr;
    std::vector<TextRun> runs;
    std::string text;
};

// The line at the upper or lower edge of its page that a run belongs to: how it is turned, and its height there.
using EdgeLine = std::pair<int, long>;

static std::optional<EdgeLine> edge_line(TextRun const& run, Page const& page)
{
    constexpr double BAND = 0.1, SAME_LINE = 2;
    double const height = run.turn % 2 ? page.width : page.height;
    if (run.y > BAND * height && run.y < (1 - BAND) * height)
        return std::nullopt;
    return EdgeLine(run.turn, std::lround((run.y > height / 2 ? run.y - height : run.y) / SAME_LINE));
}

// A running header or footer is the same on all its pages but for one number, the page's own. The rows of a table that
// goes on over many pages differ in more. So a line has a key for each of its numbers that may be the page's.
static std::vector<std::string> boilerplate_keys(EdgeLine place, std::string_view line, size_t page)
{
    constexpr std::string_view DIGITS = "0123456789";
    constexpr size_t MOST_KEYS = 9;
    if (line.size() > MAX_HEADING_BYTES)
        return {};
    std::string const text = fmt::format("{}:{}:{}", place.first, place.second, text::ascii_lower(line));
    std::vector<std::string> keys {text};
    size_t end = text.size() - line.size();
    for (size_t begin; (begin = text.find_first_of(DIGITS, end)) != text.npos && keys.size() < MOST_KEYS;) {
        end = std::min(text.find_first_not_of(DIGITS, begin), text.size());
        if (auto const number = text::number<int64_t>(std::string_view(text).substr(begin, end - begin)))
            keys.push_back(fmt::format("{}#{}{}", text.substr(0, begin), *number - int64_t(page), text.substr(end)));
    }
    return keys;
}

// Only the first page keeps what the others repeat. Pages' numbers go also beside words that change.
static void remove_repeated_headers_footers(std::vector<PdfPage>& pages)
{
    constexpr size_t FEWEST_PAGES = 3;
    if (pages.size() < FEWEST_PAGES)
        return;
    std::vector<std::map<EdgeLine, std::string>> lines(pages.size());
    std::unordered_map<std::string, size_t> seen;
    std::unordered_map<int64_t, size_t> numbered; // how many pages have a number that is so far from their place
    for (size_t i = 0; i < pages.size(); ++i) {
        std::set<int64_t> distances;
        for (TextRun const& run : pages[i].runs) {
            auto const line = edge_line(run, *pages[i].page);
            if (!line)
                continue;
            (lines[i][*line] += run.text) += ' ';
            if (auto const number = text::number<uint32_t>(run.text))
                distances.insert(int64_t(*number) - int64_t(i));
        }
        for (int64_t const distance : distances)
            ++numbered[distance];
        for (auto const& [place, text] : lines[i]) {
            for (std::string& key : boilerplate_keys(place, text, i))
                ++seen[std::move(key)];
        }
    }
    size_t const often = std::max(FEWEST_PAGES, pages.size() / 2);
    std::unordered_set<std::string> kept;
    for (size_t i = 0; i < pages.size(); ++i) {
        std::erase_if(lines[i], [&](auto const& line) {
            std::vector<std::string> const keys = boilerplate_keys(line.first, line.second, i);
            auto const key = std::ranges::find_if(keys, [&](std::string const& key) { return seen[key] >= often; });
            return key == keys.end() || kept.insert(*key).second;
        });
        std::erase_if(pages[i].runs, [&](TextRun const& run) {
            auto const line = edge_line(run, *pages[i].page);
            auto const number = line ? text::number<uint32_t>(run.text) : std::nullopt;
            return line && (lines[i].contains(*line) || (number && numbered[int64_t(*number) - int64_t(i)] >= often));
        });
    }
}

static bool is_usable(std::string_view text)
{
    return rules::score_text_quality(text) >= 0.65f && !rules::is_run_together_text(text);
}

static std::string choose_page_text(std::vector<TextRun> const& runs, double page_width)
{
    std::string const layout = layout_text(runs, page_width);
    if (!rules::is_run_together_text(layout))
        return rules::reflow_paragraphs(layout, rules::Blanks::Known);
    // The places of the letters say that there are no blanks; perhaps their order tells more.
    if (std::string const plain = plain_text(runs); is_usable(plain))
        return rules::repair_extracted_text(plain);
    return rules::repair_extracted_text(rules::respace_run_together_text(layout));
}

// Some documents keep a page's text in drawings that only a viewer's own program puts on the page.
static std::string text_of_forms(Document& document, TextRunReader& reader, Page const& page)
{
    std::string text;
    for (auto const& [name, entry] : document.get(page.resources, "XObject").entries()) {
        std::vector<TextRun> const runs = reader.read_form(document.resolve(entry), page);
        if (!runs.empty())
            (text += layout_text(runs, page.width)) += "\n\n";
    }
    return rules::reflow_paragraphs(text, rules::Blanks::Known);
}

static std::string text_of_all_forms(Document& document, TextRunReader& reader, Page const& page)
{
    std::string text;
    for (ObjectId id : document.object_ids()) {
        std::vector<TextRun> const runs = reader.read_form(document.load(id), page);
        if (!runs.empty())
            (text += layout_text(runs, page.width)) += "\n\n";
    }
    return rules::reflow_paragraphs(text, rules::Blanks::Known);
}

static void add_title_in_properties(std::vector<std::string>& titles, Document& document)
{
    constexpr float CLEAN_ENOUGH = 0.6F;
    Object const& title = document.get(document.resolve(document.trailer().at("Info")), "Title");
    std::string const clean =
        rules::reflow_paragraphs(decode_text_string(title.string().value_or("")), rules::Blanks::Known);
    if (rules::score_text_quality(clean) >= CLEAN_ENOUGH)
        titles.push_back(clean);
}

// Sections have their paragraphs in one line each; a title stands in lines of its own.
static void add_title_on_page(std::vector<std::string>& titles, PdfPage const& page)
{
    constexpr float CLEAN_ENOUGH = 0.65F;
    std::string const text = layout_text(page.runs, page.page->width);
    if (rules::score_text_quality(text) < CLEAN_ENOUGH)
        return;
    auto const blanks = rules::is_run_together_text(text) ? rules::Blanks::Guessed : rules::Blanks::Known;
    std::string repaired;
    for (std::string_view const line : text::each_line(text)) {
        if (std::string const mended = rules::reflow_paragraphs(line, blanks); !mended.empty())
            (repaired += mended) += '\n';
    }
    if (auto title = resolver::title_from_text(repaired))
        titles.push_back(std::move(*title));
}

// Whether a row has amounts, dates or the like; the names of columns are words.
static bool has_figures(std::string_view row)
{
    return std::ranges::any_of(
        text::split(row, "|"), [](std::string_view cell) { return is_figure(text::trim(cell)); });
}

// The names of the columns of the table with which a page ends, but for a footer.
static std::string_view last_header(std::string_view page)
{
    constexpr size_t LONGEST_FOOTER = 200;
    size_t const marks = page.rfind("\n| ---");
    if (marks == page.npos)
        return "";
    size_t end = marks + 1;
    while (end < page.size() && page[end] == '|')
        end = std::min(page.find('\n', end), page.size() - 1) + 1;
    std::string_view const before = page.substr(0, marks);
    return page.size() - end <= LONGEST_FOOTER ? before.substr(before.rfind('\n') + 1) : "";
}

// A table that goes on at the top of the next page has the names of its columns there, too. Its first row isn't taken
// for them.
static void continue_tables(std::vector<PdfPage>& pages)
{
    for (size_t i = 1; i < pages.size(); ++i) {
        std::string& text = pages[i].text;
        std::string const header(last_header(pages[i - 1].text));
        size_t const first_end = text.find('\n');
        if (header.empty() || !text.starts_with('|') || first_end == text.npos)
            continue;
        std::string const first = text.substr(0, first_end);
        if (has_figures(header) || !has_figures(first))
            continue;
        auto const columns = std::ranges::count(first, '|');
        std::string names = header;
        if (std::ranges::count(header, '|') != columns) {
            names = "|";
            for (ptrdiff_t column = 1; column < columns; ++column)
                names += " |";
        }
        size_t const marks_end = std::min(text.find('\n', first_end + 1), text.size());
        text.insert(marks_end, "\n" + first);
        text.replace(0, first_end, names);
    }
}

static std::vector<PdfPage> read_pages(Document& document, std::vector<std::string>& titles)
{
    TextRunReader reader(document);
    std::vector<PdfPage> pages;
    for (Page const& page : document.pages())
        pages.push_back({&page, reader.read_page(page), {}});
    if (!pages.empty())
        add_title_on_page(titles, pages[0]);
    remove_repeated_headers_footers(pages);
    bool has_text = false;
    for (PdfPage& page : pages) {
        page.text = choose_page_text(page.runs, page.page->width);
        if (page.text.empty())
            page.text = text_of_forms(document, reader, *page.page);
        has_text = has_text || !page.text.empty();
        page.runs = {};
    }
    continue_tables(pages);
    if (!has_text && !pages.empty())
        pages[0].text = text_of_all_forms(document, reader, *pages[0].page);
    return pages;
}

static bool has_readable_text(std::vector<PdfPage> const& pages)
{
    std::string text;
    for (PdfPage const& page : pages)
        (text += page.text) += '\n';
    return rules::score_text_quality(text) >= 0.45f;
}

static double count_pixels(Document& document, Page const& page)
{
    double pixels = 0; // some scanners cut a page into strips
    for (auto const& [name, entry] : document.get(page.resources, "XObject").entries()) {
        Object const& drawing = document.resolve(entry);
        if (document.get(drawing, "Subtype").name() == "Image")
            pixels += document.get(drawing, "Width").number().value_or(0)
                * document.get(drawing, "Height").number().value_or(0);
    }
    return pixels;
}

// Pages that show a large picture and hardly any text, as that of a signed copy behind a typed letter.
static std::vector<ScannedPage> find_scanned_pages(Document& document, std::vector<PdfPage> const& pages)
{
    constexpr size_t HARDLY_ANY_BYTES = 40; // "Scanned with …"
    constexpr double LARGE = 300'000;
    std::vector<ScannedPage> scanned;
    for (size_t i = 0; i < pages.size(); ++i) {
        if (pages[i].text.size() < HARDLY_ANY_BYTES && count_pixels(document, *pages[i].page) >= LARGE)
            scanned.push_back({i + 1, pages[i].page->width});
    }
    return scanned;
}

// Their text by their numbers, as far as this machine can read pictures.
static std::map<size_t, std::string> recognize_pages(
    ExtractedDocument& result, ByteView file, std::vector<ScannedPage> const& pages)
{
    std::map<size_t, std::string> texts;
    if (pages.empty())
        return texts;
    Result<RecognizedPages> const recognized = recognize_pdf_pages(file, pages);
    if (!recognized) {
        result.awaits_recognizer = recognized.error().code == ErrorCode::NotFound;
        result.warnings.push_back("Scanned pages were not read: " + recognized.error().message);
        return texts;
    }
    for (RecognizedPage const& page : recognized->pages) {
        std::string text = rules::reflow_paragraphs(formats::clean_text(page.text), rules::Blanks::Known);
        if (!text.empty())
            texts[page.number] = std::move(text);
    }
    if (recognized->looked_at < pages.size())
        result.warnings.push_back(
            fmt::format("Only {} of {} scanned pages were read.", recognized->looked_at, pages.size()));
    return texts;
}

static bool looks_like_heading(std::string_view paragraph)
{
    constexpr size_t LONGEST_HEADING = 100;
    return paragraph.size() <= LONGEST_HEADING && !text::contains(paragraph, '\n')
        && !text::ends_with_any(paragraph, {".", ",", ";", ":", "!", "?"});
}

static void add_page_sections(Sections& sections, size_t number, std::string_view text)
{
    constexpr size_t LONGEST_WHOLE = 1200, LONGEST_PART = 1000;
    auto const add = [&](std::string part) {
        sections.push_back({.heading = {}, .text = std::move(part), .page = number});
    };
    if (text.size() <= LONGEST_WHOLE)
        return add(std::string(text));
    std::string part;
    size_t headings = 0; // where those begin that end the part: they belong to the text that follows
    for (std::string_view paragraph : text::split(text, "\n\n")) {
        paragraph = text::trim(paragraph);
        if (paragraph.empty())
            continue;
        bool const has_text = headings > 0 || part.size() > LONGEST_PART / 2;
        if (has_text && part.size() + paragraph.size() > LONGEST_PART) {
            std::string next = headings > 0 ? part.substr(headings) : "";
            part.resize(part.size() - next.size());
            add(std::string(text::trim(std::exchange(part, std::move(next)))));
            headings = 0;
        }
        part += paragraph;
        part += "\n\n";
        if (!looks_like_heading(paragraph))
            headings = part.size();
    }
    if (!part.empty())
        add(std::string(text::trim(part)));
}

static void add_document_section(Sections& sections, char const* title, std::vector<std::string> lines)
{
    std::erase_if(lines, [](std::string const& line) { return !rules::looks_like_text(line); });
    if (!lines.empty())
        sections.push_back({title, text::join(lines, "\n")});
}

Extraction extract_pdf(ByteView file)
{
    Result<Document> document = Document::open(file);
    if (!document) {
        if (document.error().code == ErrorCode::Locked || sniff_encrypted_pdf(text_of(file)))
            return password_protected();
        return fail(document.error().prefixed("Failed to parse PDF binary document: "));
    }
    ExtractedDocument result;
    Sections& sections = result.sections;
    add_title_in_properties(result.titles, *document);
    std::vector<PdfPage> const pages = read_pages(*document, result.titles);
    bool const has_text = has_readable_text(pages);
    std::vector<ScannedPage> scanned;
    if (has_text)
        scanned = find_scanned_pages(*document, pages);
    for (size_t i = 0; !has_text && i < pages.size(); ++i)
        scanned.push_back({i + 1, pages[i].page->width});
    auto const recognized = recognize_pages(result, file, scanned);
    for (size_t number = 1; number <= pages.size(); ++number) {
        std::string const& text = pages[number - 1].text;
        bool const is_readable = (has_text || recognized.empty()) && rules::looks_like_text(text);
        if (auto const read = recognized.find(number); read != recognized.end()) {
            // What is typed on a picture may be missed in it.
            bool const adds_something = is_readable && !text::contains_ignoring_ascii_case(read->second, text);
            sections.push_back({.heading = {},
                .text = (adds_something ? text + "\n\n" : "") + read->second,
                .page = number,
                .is_recognized = true});
        } else if (is_readable) {
            add_page_sections(sections, number, text);
        }
    }
    add_document_section(sections, "Document Outline", outline_lines(*document));
    add_document_section(sections, "Form Fields", form_field_lines(*document));
    add_document_section(sections, "Annotations", annotation_lines(*document));
    if (sections.empty() && (document->is_encrypted() || has_encryption_dictionary(*document)))
        return password_protected();
    if (!sections.empty()) {
        if (auto title = resolver::title_from_text(sections[0].text))
            result.titles.push_back(std::move(*title));
    }
    return result;
}

} // namespace vembra::ingestor
