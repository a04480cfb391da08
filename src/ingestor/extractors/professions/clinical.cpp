#include "ingestor/extractors/professions/clinical.h"

#include "base/json/reader.h"
#include "base/lists.h"
#include "base/text.h"
#include "formats/html.h"
#include "formats/text_decoding.h"
#include "formats/xml_reader.h"
#include "ingestor/sections.h"

#include <fmt/format.h>

namespace vembra::ingestor::extractors::healthcare {

using formats::XmlReader;
using Kind = json::Reader::Kind;

namespace {
struct Labelled {
    std::string_view label;
    std::string value;
};

// "Sex: F | DOB: 19800101", without those that are empty.
std::string joined(std::initializer_list<Labelled> parts)
{
    std::vector<std::string> present;
    for (auto const& [label, value] : parts) {
        if (!value.empty())
            present.push_back(std::string(label) + ": " + value);
    }
    return text::join(present, " | ");
}

// The characters that a message names in its head.
struct Separators {
    char field;
    char component;
    char repetition;
    char escape;
    char subcomponent;
};

class Segment {
public:
    Segment(std::string_view line, Separators const& separators)
        : m_fields(text::split(line, std::string_view(&separators.field, 1)))
        , m_separators(separators)
    {
    }

    std::string_view name() const { return m_fields.front(); }
    std::string text(size_t index) const
    {
        std::string_view rest = index < m_fields.size() ? m_fields[index] : "";
        std::string result;
        for (size_t begin; (begin = rest.find(m_separators.escape)) != rest.npos;) {
            size_t const end = rest.find(m_separators.escape, begin + 1);
            if (end == rest.npos)
                break;
            result += rest.substr(0, begin);
            result += unescaped(rest.substr(begin, end + 1 - begin));
            rest.remove_prefix(end + 1);
        }
        return result += rest;
    }
    std::string words(size_t index) const // of all components
    {
        std::string const field = text(index);
        return text::collapse_white_space(text::replace_all(field, std::string_view(&m_separators.component, 1), " "));
    }

private:
    std::string unescaped(std::string_view sequence) const
    {
        std::string_view const code = sequence.substr(1, sequence.size() - 2);
        if (code == ".br")
            return "\n";
        size_t const at = code.size() == 1 ? std::string_view("FSTRE").find(code) : code.npos;
        char const characters[] = {m_separators.field, m_separators.component, m_separators.subcomponent,
            m_separators.repetition, m_separators.escape};
        return at == code.npos ? std::string(sequence) : std::string(1, characters[at]);
    }

    std::vector<std::string_view> m_fields;
    Separators m_separators;
};

std::string line_of(Segment const& s)
{
    std::string_view const name = s.name();
    if (name == "MSH") {
        std::string const source = s.words(2) + " / " + s.words(3);
        std::string const parts = joined({{"Message Type", s.words(8)}, {"Source", source == " / " ? "" : source},
            {"Timestamp", s.text(6)}, {"Control ID", s.text(9)}});
        return parts.empty() ? "" : "## HL7 v2 Header\n" + parts;
    }
    if (name == "PID")
        return joined({{"Patient", s.words(5)}, {"MRN/ID", s.words(3)}, {"DOB", s.text(7)}, {"Sex", s.text(8)}});
    if (name == "PV1")
        return joined({{"Visit Class", s.text(2)}, {"Location", s.words(3)}, {"Attending", s.words(7)}});
    if (name == "NTE")
        return joined({{"Clinical Note", std::string(text::trim(s.text(3)))}});
    if (name == "OBX") {
        std::string const what = s.words(3);
        std::string line = "- " + what + ": " + s.words(5);
        if (line == "- : ")
            return "";
        if (std::string const unit = s.text(6); !unit.empty())
            line += " " + unit;
        if (std::string const range = s.text(7); !range.empty())
            line += " (Ref: " + range + ")";
        if (std::string const flag = s.text(8); !flag.empty())
            line += " [" + flag + "]";
        return line;
    }
    bool const is_order = name == "ORC" || name == "OBR";
    std::string const subject = is_order ? s.words(4) : s.words(3);
    if (subject.empty())
        return "";
    if (is_order)
        return "Order/Panel: " + subject + (s.text(7).empty() ? "" : " (" + s.text(7) + ")");
    if (name == "AL1")
        return fmt::format("Allergy: {} (Severity: {}, Reaction: {})", subject, s.text(4), s.text(5));
    return name == "DG1" ? fmt::format("Diagnosis ({}): {}", s.text(6), text::trim(subject + " " + s.words(4))) : "";
}

Sections read_hl7(std::string_view text)
{
    Separators const separators {text[3], text[4], text[5], text[6], text[7]};
    std::string lines;
    for (std::string_view const line : text::each_line(text))
        (lines += line_of(Segment(text::trim(line), separators))) += '\n';
    return pack_titled_lines(lines, "HL7 v2 Clinical Message");
}

Result<std::string> read_string(json::Reader& json)
{
    std::string value;
    TRY(json.peek() == Kind::String ? json.read(value) : json.skip());
    return std::string(text::trim(value));
}

// Calls each() for the elements of a list, and each member() of an object; passes over anything else.
template <typename Each> Result<void> read_list(json::Reader& json, Each&& each)
{
    return json.peek() == Kind::Array ? json.array(each) : json.skip();
}
template <typename Member> Result<void> read_members(json::Reader& json, Member&& member)
{
    return json.peek() == Kind::Object ? json.object(member) : json.skip();
}

// What a person calls it, or else its code.
Result<std::string> read_concept(json::Reader& json)
{
    std::string name;
    std::string coded;
    TRY(read_members(json, [&](std::string_view key) -> Result<void> {
        if (key == "text") {
            name = TRY(read_string(json));
            return {};
        }
        if (key != "coding")
            return json.skip();
        return read_list(json, [&]() -> Result<void> {
            std::string display;
            std::string code;
            TRY(read_members(json, [&](std::string_view part) -> Result<void> {
                if (part == "display")
                    display = TRY(read_string(json));
                else if (part == "code")
                    code = TRY(read_string(json));
                else
                    TRY(json.skip());
                return {};
            }));
            if (coded.empty())
                coded = display.empty() ? code : display;
            return {};
        });
    }));
    return name.empty() ? coded : name;
}

Result<std::string> read_quantity(json::Reader& json)
{
    std::string value;
    std::string unit;
    TRY(read_members(json, [&](std::string_view key) -> Result<void> {
        if (key == "value")
            value = TRY(json.raw());
        else if (key == "unit")
            unit = TRY(read_string(json));
        else
            TRY(json.skip());
        return {};
    }));
    return value.empty() ? "" : std::string(text::trim(value + " " + unit));
}

Result<std::string> read_person_name(json::Reader& json)
{
    std::string whole;
    std::string given;
    std::string family;
    TRY(read_members(json, [&](std::string_view key) -> Result<void> {
        if (key == "text") {
            whole = TRY(read_string(json));
        } else if (key == "family") {
            family = TRY(read_string(json));
        } else if (key == "given") {
            TRY(read_list(json, [&]() -> Result<void> {
                given += (given.empty() ? "" : " ") + TRY(read_string(json));
                return {};
            }));
        } else {
            TRY(json.skip());
        }
        return {};
    }));
    return whole.empty() ? std::string(text::trim(given + " " + family)) : whole;
}

struct Resource {
    std::string type;
    std::string status;
    std::string code;
    std::string medication;
    std::string quantity;
    std::string value;
    std::vector<std::string> interpretations;
    std::string effective;
    std::string conclusion;
    std::string name;
    std::string narrative;

    std::string text() const // empty when it says nothing but its type
    {
        std::string result;
        for (Labelled const& part :
            {Labelled {"Code: ", code}, {"Medication: ", medication}, {"Value: ", quantity.empty() ? value : quantity},
                {"Interpretation: ", text::join(interpretations, ", ")}, {"Effective: ", effective},
                {"Conclusion: ", conclusion}, {"Patient: ", name}, {"Narrative:\n", narrative}}) {
            if (!part.value.empty())
                result += "\n" + std::string(part.label) + part.value;
        }
        if (type.empty() || result.empty())
            return "";
        return "### FHIR " + type + (status.empty() ? "" : " (" + status + ")") + result;
    }
};

// A bundle's resources come before the bundle.
Result<void> read_resource(json::Reader& json, std::string& lines)
{
    Resource resource;
    auto const read_member = [&](std::string_view key) -> Result<void> {
        std::pair<std::string_view, std::string*> const strings[] = {{"resourceType", &resource.type},
            {"status", &resource.status}, {"valueString", &resource.value}, {"effectiveDateTime", &resource.effective},
            {"conclusion", &resource.conclusion}};
        std::pair<std::string_view, std::string*> const concepts[] = {{"code", &resource.code},
            {"medicationCodeableConcept", &resource.medication}, {"valueCodeableConcept", &resource.value}};
        for (auto const& [name, value] : strings) {
            if (key == name) {
                *value = TRY(read_string(json));
                return {};
            }
        }
        for (auto const& [name, value] : concepts) {
            if (key == name) {
                *value = TRY(read_concept(json));
                return {};
            }
        }
        if (key == "valueQuantity") {
            resource.quantity = TRY(read_quantity(json));
            return {};
        }
        if (key == "interpretation") {
            return read_list(json, [&]() -> Result<void> {
                if (std::string one = TRY(read_concept(json)); !one.empty())
                    resource.interpretations.push_back(std::move(one));
                return {};
            });
        }
        if (key == "name") {
            return read_list(json, [&]() -> Result<void> {
                std::string const name = TRY(read_person_name(json));
                if (resource.name.empty())
                    resource.name = name;
                return {};
            });
        }
        if (key == "text") {
            return read_members(json, [&](std::string_view part) -> Result<void> {
                if (part != "div")
                    return json.skip();
                resource.narrative = text::trim(formats::html_to_text(TRY(read_string(json))));
                return {};
            });
        }
        if (key == "entry") {
            return read_list(json, [&] {
                return read_members(json, [&](std::string_view part) {
                    return part == "resource" ? read_resource(json, lines) : json.skip();
                });
            });
        }
        return json.skip();
    };
    auto const read = read_members(json, read_member);
    (lines += resource.text()) += '\n';
    return read;
}

Sections read_fhir(std::string_view text)
{
    std::string lines;
    json::Reader json(text);
    (void)read_resource(json, lines); // what stood before a fault is kept
    return pack_titled_lines(lines, "FHIR Clinical Summary");
}

// The text that people read in a C-CDA document, section by section. Sections can stand in each other.
class DocumentReader {
public:
    ExtractedDocument read(std::string_view text)
    {
        for (XmlReader xml(text, XmlReader::Prefixes::Dropped); xml.next();) {
            if (xml.event() == XmlReader::Event::Text)
                add_text(xml);
            else if (xml.opens())
                open(xml);
            else
                close(xml.name());
        }
        std::string const title = text::collapse_white_space(m_title);
        std::string lines = title.empty() ? "" : "# " + title + "\n";
        for (Part const& part : m_parts) {
            if (std::string const heading = text::collapse_white_space(part.title); !heading.empty())
                lines += "## " + heading + "\n";
            for (std::string_view const line : text::each_line(part.text))
                (lines += text::trim(line)) += '\n';
        }
        return {pack_titled_lines(lines, "C-CDA Clinical Document"), {title}};
    }

private:
    struct Part {
        std::string title;
        std::string text;
    };
    Part& part() { return m_parts[m_open.back()]; }
    std::string& text() { return m_is_in_cell ? m_cells.back() : part().text; }
    bool is_in_narrative() const { return m_narrative_depth > 0 && !m_open.empty(); }

    void begin_line()
    {
        if (!part().text.empty() && !part().text.ends_with('\n'))
            part().text += '\n';
    }

    void open(XmlReader const& xml)
    {
        bool const is_empty = xml.event() == XmlReader::Event::Empty;
        if (xml.name() == "section" && !is_empty) {
            m_open.push_back(m_parts.size());
            m_parts.emplace_back();
            m_narrative_depth = 0;
        } else if (xml.name() == "text" && !is_empty) {
            ++m_narrative_depth;
        } else if (!is_in_narrative()) {
            return;
        } else if (is_one_of(xml.name(), {"td", "th"})) {
            m_cells.emplace_back();
            m_is_in_cell = !is_empty;
        } else if (is_one_of(xml.name(), {"br", "item", "paragraph", "caption"})) {
            if (m_is_in_cell)
                m_cells.back() += ' ';
            else
                begin_line();
            if (xml.name() == "item")
                text() += "- ";
        }
    }

    void close(std::string_view name)
    {
        if (name == "section" && !m_open.empty()) {
            m_open.pop_back();
            m_narrative_depth = 0;
        } else if (name == "text" && m_narrative_depth > 0) {
            --m_narrative_depth;
        } else if (name == "td" || name == "th") {
            m_is_in_cell = false;
        } else if (name == "tr" && is_in_narrative() && !m_cells.empty()) {
            for (std::string& cell : m_cells)
                cell = text::collapse_white_space(cell);
            m_is_in_cell = false;
            begin_line();
            part().text += "| " + text::join(std::exchange(m_cells, {}), " | ") + " |\n";
        }
    }

    void add_text(XmlReader const& xml)
    {
        std::string const text = xml.text().value_or("");
        if (is_in_narrative())
            this->text() += text;
        else if (xml.is_text_of("title"))
            (m_open.empty() ? m_title : part().title) += text;
    }

    std::string m_title;
    std::vector<Part> m_parts;
    std::vector<size_t> m_open; // sections, the innermost last
    size_t m_narrative_depth = 0;
    std::vector<std::string> m_cells; // of the row
    bool m_is_in_cell = false;
};
} // namespace

ExtractedDocument extract_clinical_document(ByteView file)
{
    constexpr size_t SHORTEST_HEAD = 8;
    std::string const all = formats::read_text(file);
    std::string_view const text = text::trim(all);
    if (text.starts_with("MSH") && text.size() >= SHORTEST_HEAD && text::is_ascii(text.substr(0, SHORTEST_HEAD)))
        return read_hl7(text);
    if (text.starts_with('{'))
        return read_fhir(text);
    return text.starts_with('<') ? DocumentReader().read(text) : ExtractedDocument();
}

} // namespace vembra::ingestor::extractors::healthcare
