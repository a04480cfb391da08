#include "ingestor/extractors/professions/diagrams.h"

#include "base/json/reader.h"
#include "base/text.h"
#include "formats/html.h"
#include "formats/inflate.h"
#include "formats/mime.h"
#include "formats/text_decoding.h"
#include "formats/xml_reader.h"
#include "net/url.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>

namespace vembra::ingestor::extractors::diagrams {

using formats::XmlReader;

namespace {
std::string named(std::map<std::string, std::string> const& labels, std::string const& id)
{
    auto const found = labels.find(id);
    return found == labels.end() ? id : found->second;
}

std::vector<std::string> extract_drawio_cells(std::string_view model)
{
    struct Edge {
        std::string source;
        std::string target;
        std::string label;
    };
    std::vector<std::string> lines;
    std::vector<Edge> edges;
    std::map<std::string, std::string> labels;
    for (XmlReader xml(model); xml.next();) {
        if (!xml.opens("mxCell"))
            continue;
        std::string const label = text::collapse_white_space(formats::html_to_text(xml.attribute_text("value")));
        std::string const id = xml.attribute_text("id");
        Edge edge {xml.attribute_text("source"), xml.attribute_text("target"), label};
        if (!edge.source.empty() && !edge.target.empty()) {
            edges.push_back(std::move(edge));
        } else if (!id.empty() && !label.empty()) {
            labels[id] = label;
            lines.push_back("Node: " + label);
        }
    }
    for (Edge const& edge : edges) { // a connection may stand before its shapes
        std::string const arrow = edge.label.empty() ? " -> " : " --[" + edge.label + "]--> ";
        lines.push_back("Edge: " + named(labels, edge.source) + arrow + named(labels, edge.target));
    }
    return lines;
}

// A page is XML, or the same compressed. A small one can unpack to very much.
std::string model_of_page(std::string_view content)
{
    constexpr size_t MOST_BYTES = 33'554'432;
    if (text::contains(content, "<mxGraphModel"))
        return std::string(content);
    formats::Inflated const inflated =
        formats::inflate_some(formats::decode_base64_lenient(content), formats::Deflate::Raw, MOST_BYTES);
    return inflated.bytes.size() > MOST_BYTES ? "" : net::form_decoded(text::repaired(inflated.bytes));
}

Sections read_drawio(std::string_view text)
{
    Sections sections;
    if (!text::contains(text, "<diagram")) {
        if (auto const lines = extract_drawio_cells(text); !lines.empty())
            sections.push_back({"Draw.io Diagram", text::join(lines, "\n")});
        return sections;
    }
    constexpr std::string_view BEGIN = "<diagram", END = "</diagram>", NAME = " name=\"";
    for (size_t page = 1;; ++page) {
        size_t const begin = text.find(BEGIN);
        size_t const content = begin == text.npos ? begin : text.find('>', begin);
        size_t const end = content == text.npos ? content : text.find(END, content);
        if (end == text.npos)
            return sections;
        std::string_view const tag = text.substr(begin, content - begin);
        size_t const name = tag.find(NAME);
        std::string_view const title = name == tag.npos ? "Page" : tag.substr(name + NAME.size());
        auto const lines = extract_drawio_cells(model_of_page(text::trim(text.substr(content + 1, end - content - 1))));
        if (!lines.empty())
            sections.push_back({fmt::format("Draw.io Page {}: {}", page,
                                    formats::decode_html_entities(title.substr(0, title.find('"')))),
                text::join(lines, "\n")});
        text.remove_prefix(end + END.size());
    }
}

Sections read_svg_labels(std::string_view text)
{
    std::vector<std::string> groups;
    std::vector<std::string> lines;
    std::string label;
    auto const end_label = [&] {
        std::string const words = text::collapse_white_space(std::exchange(label, ""));
        auto const group = std::find_if(groups.rbegin(), groups.rend(), [](auto& name) { return !name.empty(); });
        if (!words.empty())
            lines.push_back((group == groups.rend() ? "" : "[" + *group + "] ") + words);
    };
    for (XmlReader xml(text); xml.next();) {
        bool const is_label =
            xml.name() == "title" || xml.name() == "desc" || xml.name() == "text" || xml.name() == "tspan";
        if (xml.event() == XmlReader::Event::Text) {
            if (xml.is_text_of("title") || xml.is_text_of("desc") || xml.is_text_of("text") || xml.is_text_of("tspan"))
                label += xml.text().value_or("");
        } else if (is_label && xml.event() != XmlReader::Event::Empty) {
            end_label();
        } else if (xml.is_start("g")) {
            std::string const name = xml.attribute_text("inkscape:label");
            groups.push_back(name.empty() ? xml.attribute_text("id") : name);
        } else if (xml.is_end("g") && !groups.empty()) {
            groups.pop_back();
        }
    }
    return lines.empty() ? Sections() : Sections {{"SVG Vector Labels", text::join(lines, "\n")}};
}

struct CanvasElement {
    std::string type;
    std::string id;
    std::optional<std::string> original_text;
    std::string text;
    double x = 0;
    double y = 0;
    std::string start; // of an arrow
    std::string end;
};

Result<void> read_string(json::Reader& json, std::string& value)
{
    return json.peek() == json::Reader::Kind::String ? json.read(value) : json.skip();
}

Result<void> read_binding(json::Reader& json, std::string& id)
{
    if (json.peek() != json::Reader::Kind::Object)
        return json.skip();
    return json.object([&](std::string_view key) { return key == "elementId" ? read_string(json, id) : json.skip(); });
}

Result<CanvasElement> read_element(json::Reader& json)
{
    CanvasElement element;
    auto const is_number = [&] { return json.peek() == json::Reader::Kind::Number; };
    TRY(json.object([&](std::string_view key) -> Result<void> {
        if (key == "type")
            return read_string(json, element.type);
        if (key == "id")
            return read_string(json, element.id);
        if (key == "text")
            return read_string(json, element.text);
        if (key == "originalText")
            return read_string(json, element.original_text.emplace());
        if (key == "x" && is_number())
            return json.read(element.x);
        if (key == "y" && is_number())
            return json.read(element.y);
        if (key == "startBinding")
            return read_binding(json, element.start);
        if (key == "endBinding")
            return read_binding(json, element.end);
        return json.skip();
    }));
    element.text = text::trim(element.original_text ? *element.original_text : element.text);
    return element;
}

Sections read_excalidraw(std::string_view text)
{
    std::vector<CanvasElement> texts;
    std::vector<CanvasElement> arrows;
    std::map<std::string, std::string> labels;
    json::Reader json(text);
    (void)json.object([&](std::string_view key) -> Result<void> {
        if (key != "elements" || json.peek() != json::Reader::Kind::Array)
            return json.skip();
        return json.array([&]() -> Result<void> {
            if (json.peek() != json::Reader::Kind::Object)
                return json.skip();
            CanvasElement element = TRY(read_element(json));
            if (element.type == "text" && !element.text.empty()) {
                labels[element.id] = element.text;
                texts.push_back(std::move(element));
            } else if (element.type == "arrow" && !element.start.empty() && !element.end.empty()) {
                arrows.push_back(std::move(element));
            }
            return {};
        });
    });
    std::ranges::stable_sort(texts, {}, [](CanvasElement const& one) { return std::pair(one.y, one.x); });
    std::vector<std::string> lines;
    for (CanvasElement const& one : texts)
        lines.push_back(one.text);
    for (CanvasElement const& arrow : arrows)
        lines.push_back("Flow: " + named(labels, arrow.start) + " -> " + named(labels, arrow.end));
    return lines.empty() ? Sections() : Sections {{"Excalidraw Canvas", text::join(lines, "\n")}};
}
} // namespace

Sections extract_diagram(ByteView file)
{
    std::string const all = formats::read_text(file);
    std::string_view const text = text::trim(all);
    if (text::contains_any(text, {"<mxfile", "<mxGraphModel"}))
        return read_drawio(text);
    if (text::contains(text, "<svg"))
        return read_svg_labels(text);
    if (text.starts_with('{') && text::contains(text, "\"excalidraw\""))
        return read_excalidraw(text);
    return text.empty() ? Sections() : Sections {{"Diagram Source", std::string(text)}};
}

} // namespace vembra::ingestor::extractors::diagrams
