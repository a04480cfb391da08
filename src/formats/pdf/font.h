#pragma once

#include "formats/pdf/codes.h"
#include "formats/pdf/document.h"
#include "formats/pdf/encoding.h"

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>

namespace vembra::formats::pdf {

// What one font makes of the strings shown with it: text, and how far each glyph moves the pen.
class Font {
public:
    // `fallback` gives the texts of all fonts of the document together, for a font that keeps its own to itself.
    using Fallback = std::function<std::shared_ptr<ToUnicodeMap const>()>;
    Font(Document&, Object const& dictionary, Fallback const& fallback);

    bool is_vertical() const { return m_vertical; }
    size_t glyph_count(std::string_view shown) const { return m_composite ? shown.size() / 2 : shown.size(); }

    // Calls each(text, width, is_blank) for every glyph. The width is a share of the font size; `is_blank` tells the
    // single byte 32, to which word spacing is added.
    template <typename Each> void each_glyph(std::string_view shown, Each&& each) const
    {
        if (!m_composite) {
            for (char const byte : shown) {
                Glyph const& glyph = m_glyphs[uint8_t(byte)];
                each(std::string_view(glyph.text), glyph.width, byte == ' ');
            }
            return;
        }
        std::string text;
        for (size_t at = 0; at + 1 < shown.size(); at += 2) {
            uint32_t const code = uint32_t(uint8_t(shown[at])) << 8 | uint8_t(shown[at + 1]);
            text.clear();
            m_texts->append(text, code);
            float const* width = m_widths.find(code);
            each(std::string_view(text), width && *width != 0 ? *width : m_default_width, false);
        }
    }

private:
    struct Glyph {
        std::string text;
        float width = 0;
    };
    void read_simple(Document&, Object const& dictionary, ToUnicodeMap const&);
    bool read_simple_widths(Document&, Object const& dictionary); // false when the document doesn't tell them
    void fill_simple(Document&, Object const& dictionary, std::optional<BaseEncoding>);
    void read_composite(Document&, Object const& dictionary, ToUnicodeMap, Fallback const&);
    void read_composite_widths(Document&, Object const& descendant);

    std::array<Glyph, 256> m_glyphs; // of a simple font, whose codes are bytes
    bool m_composite = false; // its codes are pairs of bytes
    bool m_vertical = false;
    std::shared_ptr<ToUnicodeMap const> m_texts;
    CodeTable<float> m_widths;
    float m_default_width = 1;
};

// The fonts of one document, each read once.
class Fonts {
public:
    explicit Fonts(Document& document)
        : m_document(document)
    {
    }
    // The font of a name in a page's or form's resources. A missing one takes bytes for text.
    Font const& get(Object const& resources, std::string_view name);

private:
    std::shared_ptr<ToUnicodeMap const> merged_texts();

    Document& m_document;
    std::map<ObjectId, std::unique_ptr<Font const>> m_fonts;
    std::map<Object const*, std::unique_ptr<Font const>> m_inline_fonts;
    std::shared_ptr<ToUnicodeMap const> m_merged_texts;
};

} // namespace vembra::formats::pdf
