#include "ingestor/extractors/writing/screenplay.h"

#include "base/text.h"
#include "formats/text_decoding.h"
#include "formats/xml_reader.h"
#include "ingestor/extractors/office/rtf.h"
#include "ingestor/sections.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace vembra::ingestor::extractors::writers_academic {

namespace fs = std::filesystem;
using formats::XmlReader;

namespace {
class Scenes {
public:
    explicit Scenes(std::string_view opening)
        : m_title(opening)
    {
    }

    void begin(std::string_view title)
    {
        end();
        m_title = title;
        add("### " + m_title);
    }
    void add(std::string line) { m_lines.push_back(std::move(line)); }
    Sections take()
    {
        end();
        return std::move(m_sections);
    }

private:
    void end()
    {
        if (!m_lines.empty())
            add_section(m_sections, {"Scene: " + m_title, text::join(std::exchange(m_lines, {}), "\n")});
    }

    std::string m_title;
    std::vector<std::string> m_lines;
    Sections m_sections;
};

Sections read_final_draft(std::string_view text)
{
    Scenes scenes("Screenplay");
    std::string type;
    std::string paragraph;
    for (XmlReader xml(text); xml.next();) {
        if (xml.is_start("Paragraph")) {
            type = text::ascii_lower(xml.attribute_text("Type"));
            paragraph.clear();
        } else if (xml.is_text_of("Text") || xml.is_text_of("ScriptNote")) {
            paragraph += xml.text().value_or("");
        } else if (xml.is_end("Paragraph")) {
            std::string const line(text::trim(std::exchange(paragraph, "")));
            if (line.empty())
                continue;
            if (type == "scene heading")
                scenes.begin(line);
            else if (type == "character")
                scenes.add("**" + text::ascii_upper(line) + "**");
            else
                scenes.add(type == "parenthetical" ? "*" + line + "*" : line);
        }
    }
    return scenes.take();
}

std::string without_comments(std::string_view text)
{
    std::string result;
    while (!text.empty()) {
        size_t const begin = std::min(text.find("/*"), text.size());
        result += text.substr(0, begin);
        size_t const end = text.find("*/", begin);
        text = end == text.npos ? "" : text.substr(end + 2);
    }
    return result;
}

Sections read_fountain(std::string_view text)
{
    Scenes scenes("Title & Opening");
    std::string const script = without_comments(text);
    for (std::string_view line : text::each_line(script)) {
        line = text::trim(line);
        bool const is_place = text::starts_with_any(text::ascii_upper(line), {"INT.", "EXT.", "EST.", "INT./EXT."});
        if (is_place || (line.starts_with('.') && !line.starts_with("..")))
            scenes.begin(text::trim(text::trim_start_chars(line, ".")));
        else if (!line.empty())
            scenes.add(std::string(text::trim_start_chars(line, "@")));
    }
    return scenes.take();
}

struct BinderItem {
    std::string id;
    std::string type;
    std::string title;
};

std::vector<BinderItem> read_binder(std::string_view text)
{
    std::vector<BinderItem> items;
    std::vector<BinderItem> open;
    for (XmlReader xml(text); xml.next();) {
        if (xml.is_start("BinderItem")) {
            open.push_back({xml.attribute_text("UUID"), xml.attribute_text("Type"), ""});
        } else if (xml.is_end("BinderItem") && !open.empty()) {
            open.pop_back();
        } else if (xml.is_text_of("Title") && !open.empty()) {
            open.back().title = text::trim(xml.text().value_or(""));
            if (!open.back().title.empty())
                items.push_back(open.back());
        }
    }
    return items;
}

// A file of the project. One that a link leads out of its folder is not read.
Bytes read_file_within(fs::path const& folder, std::string const& item, char const* name, size_t most_bytes)
{
    constexpr std::string_view IN_IDENTIFIERS = "-_0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    if (folder.empty() || item.empty() || item.size() > 128 || item.find_first_not_of(IN_IDENTIFIERS) != item.npos)
        return {};
    std::error_code error;
    fs::path const path = fs::canonical(folder / item / name, error);
    bool const is_within = !error && std::ranges::mismatch(folder, path).in1 == folder.end();
    if (!is_within || !fs::is_regular_file(path, error) || fs::file_size(path, error) > most_bytes || error)
        return {};
    std::ifstream file(path, std::ios::binary);
    return Bytes(std::istreambuf_iterator<char>(file), {});
}

Sections read_scrivener(std::string_view text, fs::path const& path)
{
    constexpr size_t MOST_SYNOPSIS_BYTES = 1'048'576, MOST_TEXT_BYTES = 16'777'216;
    std::error_code error;
    fs::path const data = fs::canonical(path.parent_path() / "Files" / "Data", error);
    Sections sections;
    std::string outline;
    for (BinderItem const& item : read_binder(text)) {
        outline += "- [" + item.type + "] " + item.title + "\n";
        std::string const synopsis =
            formats::read_text(read_file_within(data, item.id, "synopsis.txt", MOST_SYNOPSIS_BYTES));
        if (!text::trim(synopsis).empty())
            sections.push_back({"Scrivener Synopsis: " + item.title, std::string(text::trim(synopsis))});
        Bytes const content = read_file_within(data, item.id, "content.rtf", MOST_TEXT_BYTES);
        for (ExtractedSection& section : rtf::extract_rtf(content).sections) {
            section.heading = "Scrivener: " + item.title;
            sections.push_back(std::move(section));
        }
    }
    if (!outline.empty())
        sections.insert(sections.begin(), {"Scrivener Binder Outline", std::string(text::trim(outline))});
    return sections;
}
} // namespace

Sections extract_writing_document(ByteView file, std::string_view path)
{
    std::string const text = formats::read_text(file);
    if (text::contains(text, "<FinalDraft"))
        return read_final_draft(text);
    if (text::contains(text, "<ScrivenerProject"))
        return read_scrivener(text, path);
    return read_fountain(text);
}

} // namespace vembra::ingestor::extractors::writers_academic
