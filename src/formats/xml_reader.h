#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::formats {

// Reads XML as a run of events and never builds a tree, so that a part of many megabytes costs no more than its text.
// Our own, because the text extractors must keep what stands before a fault, see names with their prefix and get
// attribute values as written; no entity but the predefined ones is ever expanded.
//
//     for (XmlReader xml(part); xml.next();) {
//         if (xml.is_start("w:p")) ...
//     }
//
// The text must outlive the reader. Elements may be left open at the end.
class XmlReader {
public:
    enum class Event : uint8_t { Start, End, Empty, Text };
    struct Attribute {
        std::string_view name;
        std::string_view value; // as written between the quotes
    };

    // Some programs write "x:row" where all others write "row".
    enum class Prefixes : uint8_t { Kept, Dropped };

    explicit XmlReader(std::string_view text, Prefixes prefixes = Prefixes::Kept)
        : m_rest(text)
        , m_prefixes(prefixes)
    {
    }

    bool next(); // false at the end and at a fault
    void skip_element(); // after a start tag: goes on behind its end tag
    std::optional<std::string> const& error() const { return m_error; }

    Event event() const { return m_event; }
    std::string_view name() const { return m_name; } // of an element
    bool is_start(std::string_view name) const { return m_event == Event::Start && m_name == name; }
    bool is_end(std::string_view name) const { return m_event == Event::End && m_name == name; }
    // A start tag or an empty element.
    bool opens() const { return m_event == Event::Start || m_event == Event::Empty; }
    bool opens(std::string_view name) const { return opens() && m_name == name; }
    // Text that stands directly in such an element.
    bool is_text_of(std::string_view element) const
    {
        return m_event == Event::Text && !m_open.empty() && shown_name(m_open.back()) == element;
    }
    size_t depth() const { return m_open.size(); }

    std::vector<Attribute> attributes() const; // without those that are malformed or named twice
    std::optional<std::string_view> xml_attribute_value(std::string_view name) const;
    std::string attribute_text(std::string_view name) const; // with references resolved; empty without the attribute

    std::string_view raw_text() const { return m_content; }
    // With references resolved; nothing when one of them can't be.
    std::optional<std::string> text() const;

private:
    bool read_markup();
    std::string_view shown_name(std::string_view written) const
    {
        return m_prefixes == Prefixes::Dropped ? written.substr(written.find(':') + 1) : written; // all without a colon
    }
    bool skip_past(std::string_view end, char const* what);
    bool skip_document_type();
    bool fault(std::string message);

    std::string_view m_rest;
    Prefixes m_prefixes;
    std::string_view m_name;
    std::string_view m_content; // a text's characters, or a tag's attributes
    std::vector<std::string_view> m_open;
    std::optional<std::string> m_error;
    Event m_event = Event::Text;
    bool m_is_literal = false; // from a CDATA section
};

std::optional<std::string> unescape_xml(std::string_view);
// Text that is no mark-up, in XML or HTML. In an attribute the quotes are among what `also` names; there, readers make
// tabs and line ends blanks unless they are named, too.
std::string escape_xml(std::string_view, std::string_view also = {});
// What "&#...;" stands for: "228" and "xe4" are "ä".
std::optional<char32_t> character_of_reference(std::string_view digits);

} // namespace vembra::formats
