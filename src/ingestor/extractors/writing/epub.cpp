#include "ingestor/extractors/writing/epub.h"

#include "base/text.h"
#include "formats/html.h"
#include "formats/text_decoding.h"
#include "formats/xml_reader.h"
#include "ingestor/extractors/office/office_xml.h"
#include "ingestor/extractors/writing/markdown.h"
#include "net/url.h"

#include <fmt/format.h>
#include <map>

namespace vembra::ingestor::extractors {

using formats::XmlReader;

namespace {
constexpr std::string_view CHAPTER_EXTENSIONS[] = {".xhtml", ".html", ".htm"};

struct Package {
    std::string title;
    std::string author;
    std::vector<std::string> chapters; // as the book names them
};

class Book {
public:
    explicit Book(formats::ZipArchive& archive)
        : m_archive(archive)
    {
    }

    Extraction read()
    {
        Package package = TRY(read_package());
        if (package.chapters.empty())
            package.chapters = all_pages();
        ExtractedDocument result({}, {package.title});
        std::vector<std::string> lines;
        if (!package.title.empty())
            lines.push_back("Title: " + package.title);
        if (!package.author.empty())
            lines.push_back("Author: " + package.author);
        if (!lines.empty())
            result.sections.push_back({"Book Metadata", text::join(lines, "\n")});
        std::optional<Error> unread;
        bool has_text = false;
        for (size_t i = 0; i < package.chapters.size(); ++i) {
            auto const page = read_entry(package.chapters[i]);
            if (!page) { // the rest of a damaged book is still worth reading
                unread = page.error();
                continue;
            }
            has_text = true;
            // All of a page belongs to the book: its notes stand in asides, and its title is a file's name.
            std::string const text = formats::clean_text(formats::render_html_text(*page, false));
            for (ExtractedSection& section : markdown::extract_markdown(text)) {
                if (section.heading == "Section")
                    section.heading = fmt::format("Chapter {}", i + 1);
                result.sections.push_back(std::move(section));
            }
        }
        if (unread && !has_text)
            return fail(*unread);
        if (unread)
            result.warnings.push_back("Some chapters can't be read: " + unread->message);
        return result;
    }

private:
    // An entry that is missing says nothing; one that can't be read is an error.
    Result<std::string> read_entry(std::string_view name)
    {
        auto bytes = m_archive.read_zip_entry_within_budget(name, m_budget);
        if (!bytes && bytes.error().code == ErrorCode::NotFound) // "my%20chapter.html" is "my chapter.html"
            bytes = m_archive.read_zip_entry_within_budget(net::percent_decoded(name), m_budget);
        if (!bytes && bytes.error().code == ErrorCode::NotFound)
            return "";
        return formats::decode_text(TRY(std::move(bytes))).text;
    }

    Result<Package> read_package()
    {
        std::string path;
        std::string const container = TRY(read_entry("META-INF/container.xml"));
        for (XmlReader xml(container); path.empty() && xml.next();) {
            if (xml.opens() && xml.name().ends_with("rootfile"))
                path = xml.attribute_text("full-path");
        }
        Package package;
        std::map<std::string, std::string> pages;
        std::string const part = TRY(read_entry(path));
        for (XmlReader xml(part, XmlReader::Prefixes::Dropped); xml.next();) {
            if (xml.opens("item")) {
                std::string const place = xml.attribute_text("href");
                bool const is_page = text::contains(xml.attribute_text("media-type"), "html")
                    || text::ends_with_any(place, CHAPTER_EXTENSIONS);
                if (is_page)
                    pages[xml.attribute_text("id")] = formats::resolve_zip_entry_path(path, place);
            } else if (xml.opens("itemref")) {
                if (auto const page = pages.find(xml.attribute_text("idref")); page != pages.end())
                    package.chapters.push_back(page->second);
            } else if (xml.is_text_of("title")) {
                add(package.title, xml.text().value_or(""));
            } else if (xml.is_text_of("creator")) {
                add(package.author, xml.text().value_or(""));
            }
        }
        return package;
    }

    // Some books have several authors.
    static void add(std::string& value, std::string const& text)
    {
        if (std::string const more = text::collapse_white_space(text); !more.empty())
            (value += value.empty() ? "" : ", ") += more;
    }

    std::vector<std::string> all_pages() const
    {
        std::vector<std::string> pages = m_archive.names_like("", "");
        std::erase_if(
            pages, [](std::string const& name) { return !text::ends_with_any(text::lower(name), CHAPTER_EXTENSIONS); });
        return pages;
    }

    formats::ZipArchive& m_archive;
    formats::ZipReadBudget m_budget;
};
} // namespace

Extraction extract_epub(ByteView bytes)
{
    formats::ZipArchive archive = TRY(open_office_archive(bytes, "EPUB"));
    return Book(archive).read();
}

} // namespace vembra::ingestor::extractors
