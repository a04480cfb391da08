#include "ingestor/extractors/professions/engineering.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "formats/byte_order.h"
#include "formats/text_decoding.h"
#include "ingestor/sections.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <fmt/format.h>

namespace vembra::ingestor::extractors::engineering_gis {

namespace {
// A binary mesh: a header of 80 bytes, the number of its triangles, and 50 bytes for each.
constexpr size_t MESH_COUNT_AT = 80, TRIANGLES_AT = 84, TRIANGLE_BYTES = 50;

bool is_binary_mesh(ByteView file)
{
    if (file.size() < TRIANGLES_AT)
        return false;
    if (file.size() == TRIANGLES_AT + uint64_t(TRIANGLE_BYTES) * formats::little_endian(file, MESH_COUNT_AT, 4))
        return true;
    return !text_of(file).starts_with("solid ")
        && text::contains(text_of(file.first(std::min<size_t>(file.size(), 512))).substr(MESH_COUNT_AT), '\0');
}

Sections read_binary_mesh(ByteView file)
{
    constexpr size_t MOST_TRIANGLES = 100'000;
    struct Extent {
        float least = INFINITY;
        float greatest = -INFINITY;
    };
    std::array<Extent, 3> extents;
    uint32_t const declared = formats::little_endian(file, MESH_COUNT_AT, 4);
    size_t const count = std::min<size_t>({declared, (file.size() - TRIANGLES_AT) / TRIANGLE_BYTES, MOST_TRIANGLES});
    for (size_t i = 0; i < count * 9; ++i) { // three corners behind a normal
        size_t const at = TRIANGLES_AT + i / 9 * TRIANGLE_BYTES + 12 + i % 9 * 4;
        auto const value = std::bit_cast<float>(formats::little_endian(file, at, 4));
        Extent& extent = extents[i % 3];
        if (std::isfinite(value))
            extent = {std::min(extent.least, value), std::max(extent.greatest, value)};
    }
    std::string header(text_of(file.first(MESH_COUNT_AT)));
    std::ranges::replace_if(
        header, [](char c) { return c < ' ' || c > '~'; }, ' ');
    header = text::collapse_white_space(header);
    std::string text = fmt::format("Format: Binary STL 3D Mesh ({} bytes)\n", file.size());
    if (!header.empty())
        text += "Header: " + header + "\n";
    text += fmt::format("Triangle Facets: {}", declared);
    if (std::ranges::all_of(extents, [](Extent const& one) { return one.least <= one.greatest; }))
        text += fmt::format("\nBounding Box: X[{:.3f}..{:.3f}], Y[{:.3f}..{:.3f}], Z[{:.3f}..{:.3f}]", extents[0].least,
            extents[0].greatest, extents[1].least, extents[1].greatest, extents[2].least, extents[2].greatest);
    return {{"STL 3D Mesh Summary", text}};
}

Sections read_text_mesh(std::string_view text)
{
    return {{"STL 3D Mesh Summary",
        fmt::format("Format: ASCII STL 3D Mesh\nSolid: {}\nTriangle Facets: {}",
            text::trim(text.substr(0, text.find('\n'))), text::split(text, "facet normal").size() - 1)}};
}

// Characters beyond ASCII are written as "\X2\00E9\X0\" or "\X\E9".
std::string unescape_step(std::string_view text)
{
    static Pattern const escaped(R"(\\X2\\([0-9A-F]*)\\X0\\|\\X\\([0-9A-F]{2}))");
    return escaped.replace_all(text, [](Pattern::Match const& match) {
        std::string const digits = (match[2].empty() ? "" : "00") + std::string(match[2]) + std::string(match[1]);
        auto const bytes = hex_decode(digits.substr(0, digits.size() / 4 * 4));
        Bytes marked {0xfe, 0xff};
        marked.insert(marked.end(), bytes->begin(), bytes->end());
        return formats::decode_text(marked).text;
    });
}

// What stands between apostrophes; two in a row are one within the text.
std::string step_strings(std::string_view statement)
{
    std::vector<std::string> strings;
    auto const parts = text::split(statement, "'");
    for (size_t i = 1; i < parts.size(); i += 2) {
        std::string string(parts[i]);
        while (i + 2 < parts.size() && parts[i + 1].empty()) {
            i += 2;
            string += "'" + std::string(parts[i]);
        }
        string = unescape_step(text::trim(string));
        if (!string.empty() && string != "$")
            strings.push_back(std::move(string));
    }
    return text::join(strings, " | ");
}

Sections read_step(std::string_view text)
{
    std::string lines;
    auto const add = [&](std::string_view statement) {
        size_t const name_end = statement.find('(');
        if (name_end == statement.npos)
            return;
        size_t const sign = statement.substr(0, name_end).find('=');
        std::string const name =
            text::ascii_upper(text::trim(statement.substr(0, name_end).substr(sign == statement.npos ? 0 : sign + 1)));
        if (!is_one_of(name,
                {"FILE_DESCRIPTION", "FILE_NAME", "FILE_SCHEMA", "PRODUCT", "PRODUCT_DEFINITION_FORMATION",
                    "NEXT_ASSEMBLY_USAGE_OCCURRENCE", "DESCRIPTIVE_REPRESENTATION_ITEM", "IFCPROJECT", "IFCSITE",
                    "IFCBUILDING", "IFCBUILDINGSTOREY", "IFCSPACE", "IFCWALL", "IFCWALLSTANDARDCASE", "IFCDOOR",
                    "IFCWINDOW", "IFCBEAM", "IFCCOLUMN", "IFCMATERIAL", "IFCPROPERTYSINGLEVALUE"}))
            return;
        if (std::string const strings = step_strings(statement); !strings.empty())
            lines += name + ": " + strings + "\n";
    };
    bool is_in_string = false;
    size_t begin = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        is_in_string ^= text[i] == '\'';
        if (text[i] == ';' && !is_in_string) {
            add(text.substr(begin, i - begin));
            begin = i + 1;
        }
    }
    return pack_titled_lines(lines, "STEP / IFC Model Summary");
}

Sections read_kicad(std::string_view text)
{
    static Pattern const quoted(R"re("((?:[^"\\]|\\.)*)")re");
    struct {
        std::string reference;
        std::string value;
        std::string footprint;
    } component;
    std::string lines;
    auto const end_component = [&] {
        // Those of the library have no number, those that aren't really parts begin with "#".
        bool const is_part = !component.reference.empty() && component.reference.front() != '#'
            && !text::is_ascii_letter(component.reference.back());
        if (is_part && !component.value.empty())
            lines += "Component " + component.reference + ": " + component.value
                + (component.footprint.empty() ? "" : " (" + component.footprint + ")") + "\n";
        component = {};
    };
    for (std::string_view line : text::each_line(text)) {
        line = text::trim(line);
        if (!line.starts_with('('))
            continue;
        std::string_view const clause = line.substr(1, line.find(' ') - 1);
        if (clause == "symbol" || clause == "footprint")
            end_component();
        if (!text::contains(line, '"'))
            continue;
        std::vector<std::string> strings;
        for (Pattern::Match const& match : quoted.find_all(line))
            strings.push_back(text::replace_all(text::replace_all(match[1], "\\n", " "), "\\\"", "\""));
        if (strings.empty())
            continue;
        if (clause == "title")
            lines += "Title: " + strings[0] + "\n";
        else if (clause == "rev")
            lines += "Revision: " + strings[0] + "\n";
        else if (clause == "company")
            lines += "Company: " + strings[0] + "\n";
        else if (is_one_of(clause, {"label", "global_label", "hierarchical_label"}))
            lines += "Net Label: " + strings[0] + "\n";
        else if (is_one_of(clause, {"text", "gr_text", "comment"}))
            lines += "Note: " + strings[0] + "\n";
        if (strings[0] == "Reference" && strings.size() > 1) {
            end_component();
            component.reference = strings[1];
        } else if (strings[0] == "Value" && strings.size() > 1) {
            component.value = strings[1];
        } else if (strings[0] == "Footprint" && strings.size() > 1) {
            component.footprint = strings[1];
        } else if (line.starts_with("(fp_text reference")) {
            component.reference = strings[0];
        } else if (line.starts_with("(fp_text value")) {
            component.value = strings[0];
        }
    }
    end_component();
    return pack_titled_lines(lines, "KiCad Schematic / PCB");
}

// Without the codes for fonts, heights and colours. "\S1^2;" is a fraction.
std::string plain_drawing_text(std::string text)
{
    constexpr std::pair<std::string_view, std::string_view> CHARACTERS[] = {{"\\P", "\n"}, {"\\~", " "}, {"%%c", "Ø"},
        {"%%C", "Ø"}, {"%%d", "°"}, {"%%D", "°"}, {"%%p", "±"}, {"%%P", "±"}};
    for (auto const& [code, character] : CHARACTERS)
        text = text::replace_all(text, code, character);
    std::string result;
    size_t const last_end = text.rfind(';');
    for (size_t i = 0; i < text.size(); ++i) {
        char const code = text[i] == '\\' && i + 1 < text.size() ? text[i + 1] : '\0';
        auto const is_code = [&](std::string_view codes) { return code != '\0' && text::contains(codes, code); };
        bool const has_end = last_end != text.npos && i < last_end;
        auto const unicode = is_code("U") && text.compare(i, 3, "\\U+") == 0
            ? text::number<uint32_t>(std::string_view(text).substr(i + 3, 4), 16)
            : std::nullopt;
        if (unicode && text::is_scalar(*unicode)) {
            text::append(result, *unicode);
            i += 6;
        } else if (is_code("ACFHQTWcfhpw") && has_end) {
            i = text.find(';', i);
        } else if (is_code("Ss") && has_end) {
            size_t const end = text.find(';', i);
            for (char const c : std::string_view(text).substr(i + 2, end - i - 2))
                result += c == '^' || c == '#' ? '/' : c;
            i = end;
        } else if (is_code("KLOklo")) {
            ++i;
        } else if (text[i] != '{' && text[i] != '}') {
            result += text[i];
        }
    }
    std::vector<std::string_view> lines = text::lines(result);
    for (std::string_view& line : lines)
        line = text::trim(line);
    std::erase(lines, "");
    return text::join(lines, "\n");
}

// Lines in pairs: what the value is, and the value.
Sections read_dxf(std::string_view text)
{
    std::string lines;
    std::string entity;
    std::string layer;
    std::string words;
    auto const end_entity = [&] {
        std::string const plain = is_one_of(entity, {"TEXT", "MTEXT", "ATTRIB", "ATTDEF", "DIMENSION"})
            ? plain_drawing_text(std::move(words))
            : "";
        if (!plain.empty())
            lines += (layer.empty() ? "" : "[Layer: " + layer + "] ") + entity + ": " + plain + "\n";
        words.clear();
        layer.clear();
    };
    auto const all = text::lines(text);
    for (size_t i = 0; i + 1 < all.size(); i += 2) {
        std::string_view const code = text::trim(all[i]);
        if (code == "0") {
            end_entity();
            entity = text::ascii_upper(text::trim(all[i + 1]));
        } else if (code == "8") {
            layer = text::trim(all[i + 1]);
        } else if (code == "1" || code == "3") {
            words += all[i + 1];
        }
    }
    end_entity();
    return pack_titled_lines(lines, "AutoCAD DXF Annotations");
}
} // namespace

Sections extract_model(ByteView file)
{
    if (is_binary_mesh(file))
        return read_binary_mesh(file);
    std::string const decoded = formats::decode_text(file).text;
    std::string_view const text = text::trim_start(decoded);
    if (text.starts_with("ISO-10303-21;"))
        return read_step(text);
    if (text.starts_with("(kicad_sch") || text.starts_with("(kicad_pcb"))
        return read_kicad(text);
    return text.starts_with("solid ") && text::contains(text, "facet normal") ? read_text_mesh(text) : read_dxf(text);
}

} // namespace vembra::ingestor::extractors::engineering_gis
