#include "ingestor/extractors/professions/maps.h"

#include "base/json/reader.h"
#include "base/lists.h"
#include "base/text.h"
#include "formats/html.h"
#include "formats/text_decoding.h"
#include "formats/xml_reader.h"
#include "ingestor/sections.h"

#include <fmt/format.h>

namespace vembra::ingestor::extractors::engineering_gis {

using formats::XmlReader;
using Kind = json::Reader::Kind;

namespace {
struct Feature {
    std::string geometry = "Geometry";
    std::vector<std::string> properties;

    Result<void> read_member(json::Reader& json, std::string_view key)
    {
        if (json.peek() == Kind::Object && key == "geometry") {
            return json.object([&](std::string_view part) {
                return part == "type" && json.peek() == Kind::String ? json.read(geometry) : json.skip();
            });
        }
        if (json.peek() == Kind::Object && key == "properties") {
            return json.object([&](std::string_view name) -> Result<void> {
                std::string property = std::string(name) + "=";
                property += json.peek() == Kind::String ? TRY(json.text()) : TRY(json.raw());
                properties.push_back(std::move(property));
                return {};
            });
        }
        return json.skip();
    }
};

Sections read_geojson(std::string_view text)
{
    std::string lines;
    size_t number = 0;
    auto const add = [&](Feature const& feature) {
        ++number;
        if (!feature.properties.empty())
            lines +=
                fmt::format("Feature {} ({}): {}\n", number, feature.geometry, text::join(feature.properties, ", "));
    };
    json::Reader json(text);
    Feature whole; // the file can also be a single one
    (void)json.object([&](std::string_view key) -> Result<void> { // what stood before a fault is kept
        if (key != "features" || json.peek() != Kind::Array)
            return whole.read_member(json, key);
        return json.array([&]() -> Result<void> {
            Feature feature;
            TRY(json.peek() == Kind::Object
                    ? json.object([&](std::string_view member) { return feature.read_member(json, member); })
                    : json.skip());
            add(feature);
            return {};
        });
    });
    add(whole);
    return pack_titled_lines(lines, "GeoJSON Feature Properties");
}

ExtractedDocument read_kml_or_gpx(std::string_view text)
{
    std::string lines;
    std::vector<std::string> titles;
    bool is_in_feature = false;
    std::string label; // of what else is stored with a place
    std::string words;
    for (XmlReader xml(text, XmlReader::Prefixes::Dropped); xml.next();) {
        std::string_view const name = xml.name();
        bool const is_feature = is_one_of(name, {"Placemark", "wpt", "trk", "rte", "Folder"});
        if (xml.event() == XmlReader::Event::Text) {
            words += xml.text().value_or("");
        } else if (xml.event() == XmlReader::Event::Start) {
            is_in_feature |= is_feature;
            if (name == "Data" || name == "SimpleData")
                label = xml.attribute_text("name");
            words.clear();
        } else if (xml.event() == XmlReader::Event::End) {
            std::string const value(text::trim(std::exchange(words, "")));
            if (name == "name" && !is_in_feature)
                titles.push_back(value);
            if (is_feature && name != "Folder")
                is_in_feature = false;
            if (value.empty() || !is_in_feature)
                continue;
            std::string line;
            if (name == "name")
                line = "Name: " + value + "\n";
            else if (is_one_of(name, {"description", "desc", "cmt"}))
                line = "Description: " + std::string(text::trim(formats::html_to_text(value))) + "\n";
            else if ((name == "value" || name == "SimpleData") && !label.empty())
                line = std::exchange(label, "") + ": " + value + "\n";
            if (!lines.ends_with(line)) // some programs write it twice
                lines += line;
        }
    }
    return {pack_titled_lines(lines, "GIS Spatial Metadata"), std::move(titles)};
}
} // namespace

ExtractedDocument extract_map(ByteView file)
{
    std::string const all = formats::read_text(file);
    std::string_view const text = text::trim(all);
    return text.starts_with('{') ? read_geojson(text) : read_kml_or_gpx(text);
}

} // namespace vembra::ingestor::extractors::engineering_gis
