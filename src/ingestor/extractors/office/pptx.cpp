#include "ingestor/extractors/office/pptx.h"

#include "base/text.h"
#include "formats/xml_reader.h"
#include "formats/zip.h"
#include "ingestor/extractors/office/office_xml.h"
#include "ingestor/extractors/office/pptx_slide.h"

#include <map>
#include <set>

namespace vembra::ingestor::extractors {

using formats::XmlReader;

namespace {

constexpr std::string_view SLIDES = "ppt/slides/slide";
constexpr std::string_view NOTES = "ppt/notesSlides/notesSlide";

// 12 for "ppt/slides/slide12.xml".
std::optional<uint32_t> part_number(std::string_view name, std::string_view prefix)
{
    if (!name.starts_with(prefix) || !name.ends_with(".xml") || name.size() <= prefix.size() + 4)
        return std::nullopt;
    return text::number<uint32_t>(name.substr(prefix.size(), name.size() - prefix.size() - 4));
}

std::map<uint32_t, std::string> numbered_parts(formats::ZipArchive const& archive, std::string_view prefix)
{
    std::map<uint32_t, std::string> parts;
    for (std::string const& name : archive.names_like(prefix, ".xml")) {
        if (auto const number = part_number(name, prefix))
            parts[*number] = name;
    }
    return parts;
}

struct Relationship {
    std::string id;
    std::string type; // lower case
    std::string target;
};

// In the order of the file, so that a slide always reads the same.
std::vector<Relationship> read_ooxml_relationships(
    formats::ZipArchive& archive, std::string_view path, std::string const& base_folder)
{
    std::vector<Relationship> result;
    std::string const part = read_part(archive, path);
    for (XmlReader xml(part); xml.next();) {
        auto const id = xml.xml_attribute_value("Id");
        auto const target = xml.xml_attribute_value("Target");
        if (!xml.opens() || !xml.name().ends_with("Relationship") || !id || !target)
            continue;
        result.push_back({std::string(*id), text::ascii_lower(xml.xml_attribute_value("Type").value_or("")),
            formats::resolve_zip_entry_path(base_folder + "/", *target)});
    }
    return result;
}

std::vector<std::string> slides_in_order(formats::ZipArchive& archive)
{
    auto const relationships = read_ooxml_relationships(archive, "ppt/_rels/presentation.xml.rels", "ppt");
    std::map<std::string, std::string, std::less<>> targets;
    for (Relationship const& relationship : relationships)
        targets[relationship.id] = relationship.target;

    std::vector<std::string> slides;
    std::string const part = read_part(archive, "ppt/presentation.xml");
    for (XmlReader xml(part); xml.next();) {
        if (!xml.opens() || !xml.name().ends_with("sldId"))
            continue;
        std::string_view id;
        for (XmlReader::Attribute const& attribute : xml.attributes()) {
            if (attribute.name == "r:id" || (id.empty() && attribute.name.ends_with(":id")))
                id = attribute.value;
        }
        if (auto const target = targets.find(id); target != targets.end())
            slides.push_back(target->second);
    }
    if (slides.empty()) {
        for (auto& [number, name] : numbered_parts(archive, SLIDES))
            slides.push_back(std::move(name));
    }
    return slides;
}

class Presentation {
public:
    explicit Presentation(formats::ZipArchive& archive)
        : m_archive(archive)
        , m_notes(numbered_parts(archive, NOTES))
    {
    }

    Sections read()
    {
        std::vector<Slide> slides;
        for (std::string const& path : slides_in_order(m_archive))
            slides.push_back(read_relationships(path));
        // Notes with a slide's number are its own only if no other slide has them.
        for (Slide const& slide : slides)
            std::erase_if(m_notes, [&](auto const& numbered) { return numbered.second == slide.notes; });

        Sections sections;
        size_t number = 0;
        for (Slide const& slide : slides) {
            ++number;
            if (std::string text = read_slide(slide); !text.empty())
                sections.push_back({.heading = {}, .text = std::move(text), .page = number});
        }
        // What no slide shows is told at the end.
        add_rest(sections, "Charts", "ppt/charts/chart", drawingml_value_list);
        add_rest(sections, "Diagrams", "ppt/diagrams/data", drawingml_paragraph_text);
        return sections;
    }

private:
    using TextOf = std::string(std::string_view);

    struct Slide {
        std::string path;
        std::string notes;
        std::vector<std::string> charts;
        std::vector<std::string> diagrams;
    };

    Slide read_relationships(std::string const& path)
    {
        Slide slide {.path = path};
        std::string const file = path.substr(path.rfind('/') + 1);
        std::string const relationships = "ppt/slides/_rels/" + file + ".rels";
        for (Relationship const& part : read_ooxml_relationships(m_archive, relationships, "ppt/slides")) {
            if (text::contains(part.type, "notesslide") || text::contains(part.target, "notesSlide"))
                slide.notes = part.target;
            else if (text::contains(part.type, "chart") || text::contains(part.target, "ppt/charts/"))
                slide.charts.push_back(part.target);
            else if (part.type.ends_with("diagramdata") || text::contains(part.target, "ppt/diagrams/data"))
                slide.diagrams.push_back(part.target); // not what it is drawn from, which repeats the text
        }
        return slide;
    }

    std::string read_slide(Slide const& slide)
    {
        std::string notes = slide.notes;
        if (auto const number = part_number(slide.path, SLIDES); notes.empty() && number && m_notes.contains(*number))
            notes = m_notes[*number];

        std::vector<std::string> pieces;
        auto const add = [&](std::string_view label, std::string const& text) {
            if (!text.empty())
                pieces.push_back(std::string(label) + text);
        };
        add("", slide_text(read_part(m_archive, slide.path)));
        for (std::string const& chart : slide.charts)
            add("Chart Data:\n", text_of_new(chart, drawingml_value_list));
        for (std::string const& diagram : slide.diagrams)
            add("Diagram:\n", text_of_new(diagram, drawingml_paragraph_text));
        add("Speaker Notes: ", notes.empty() ? "" : drawingml_paragraph_text(read_part(m_archive, notes)));
        return std::string(text::trim(text::join(pieces, "\n\n")));
    }

    // A chart or diagram belongs to the first slide that shows it.
    std::string text_of_new(std::string const& part, TextOf* text_of)
    {
        return m_seen.insert(part).second ? text_of(read_part(m_archive, part)) : "";
    }

    void add_rest(Sections& sections, char const* heading, std::string_view prefix, TextOf* text_of)
    {
        std::vector<std::string> texts;
        for (std::string const& part : m_archive.names_like(prefix, ".xml")) {
            if (std::string text = text_of_new(part, text_of); !text.empty())
                texts.push_back(std::move(text));
        }
        if (!texts.empty())
            sections.push_back({heading, text::join(texts, "\n\n")});
    }

    formats::ZipArchive& m_archive;
    std::map<uint32_t, std::string> m_notes;
    std::set<std::string> m_seen;
};

} // namespace

Extraction extract_pptx_slides(ByteView bytes)
{
    formats::ZipArchive archive = TRY(open_office_archive(bytes, ".pptx"));
    return Presentation(archive).read();
}

} // namespace vembra::ingestor::extractors
