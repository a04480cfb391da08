#include "formats/pdf/font.h"

#include "base/text.h"
#include "formats/pdf/encoding.h"
#include "formats/pdf/font_program.h"
#include "formats/pdf/standard_widths.h"

#include <algorithm>

namespace vembra::formats::pdf {

static ToUnicodeMap read_tounicode(Document& document, Object const& dictionary)
{
    Object const& stream = document.get(dictionary, "ToUnicode");
    if (!stream.stream())
        return {};
    Result<std::string> const cmap = document.decode(stream);
    return cmap ? parse_tounicode_cmap(*cmap) : ToUnicodeMap();
}

Font::Font(Document& document, Object const& dictionary, Fallback const& fallback)
{
    m_composite = document.get(dictionary, "Subtype").name() == "Type0";
    ToUnicodeMap texts = read_tounicode(document, dictionary);
    if (m_composite)
        read_composite(document, dictionary, std::move(texts), fallback);
    else
        read_simple(document, dictionary, texts);
}

static std::string font_program(Document& document, Object const& descriptor)
{
    for (char const* key : {"FontFile", "FontFile2", "FontFile3"}) {
        if (Object const& stream = document.get(descriptor, key); stream.stream())
            return document.decode(stream).value_or("");
    }
    return {};
}

static std::optional<BaseEncoding> base_encoding(std::string_view name)
{
    if (name == "WinAnsiEncoding")
        return BaseEncoding::WinAnsi;
    if (name == "MacRomanEncoding")
        return BaseEncoding::MacRoman;
    return name == "StandardEncoding" ? std::optional(BaseEncoding::Standard) : std::nullopt;
}

// Fonts made of pictures have no names for their glyphs. Nearly all are TeX's, which keeps its ligatures in two places.
static std::string_view ligature_of_tex(uint8_t code)
{
    constexpr std::string_view LIGATURES[] = {"ff", "fi", "fl", "ffi", "ffl"};
    for (uint8_t const first : {11, 27}) {
        if (code >= first && code < first + 5)
            return LIGATURES[code - first];
    }
    return {};
}

void Font::read_simple(Document& document, Object const& dictionary, ToUnicodeMap const& texts)
{
    Object const& encoding = document.get(dictionary, "Encoding");
    auto const base =
        base_encoding(encoding.is_dictionary() ? document.get(encoding, "BaseEncoding").name() : encoding.name());

    int64_t code = 0;
    for (Object const& element : document.get(encoding, "Differences").elements()) {
        Object const& value = document.resolve(element);
        if (auto const next = value.integer())
            code = *next >= 0 && *next <= 255 ? *next : code;
        else if (code <= 255)
            m_glyphs[size_t(code++)].text = text_of_glyph(value.name());
    }
    for (uint32_t i = 0; i < 256; ++i) {
        std::string text;
        if (texts.append(text, i))
            m_glyphs[i].text = std::move(text);
    }
    bool const is_measured = read_simple_widths(document, dictionary);
    fill_simple(document, dictionary, base);
    for (size_t i = 0; !is_measured && i < 256; ++i)
        m_glyphs[i].width = standard_width(document.get(dictionary, "BaseFont").name(), m_glyphs[i].text);
}

// The codes whose meaning the document doesn't tell: an embedded font may, and the rest is what such bytes usually
// mean.
void Font::fill_simple(Document& document, Object const& dictionary, std::optional<BaseEncoding> base)
{
    auto is_open = [](Glyph const& glyph) { return glyph.text.empty() && glyph.width > 0; };
    if (!base && std::any_of(m_glyphs.begin(), m_glyphs.end(), is_open)) {
        auto built_in = texts_of_codes(bytes_of(font_program(document, document.get(dictionary, "FontDescriptor"))));
        for (size_t i = 0; i < 256; ++i) {
            if (m_glyphs[i].text.empty())
                m_glyphs[i].text = std::move(built_in[i]);
        }
    }
    bool const is_drawn = document.get(dictionary, "Subtype").name() == "Type3";
    for (size_t i = 0; i < 256; ++i) {
        std::string& text = m_glyphs[i].text;
        char32_t const character =
            character_of(base.value_or(is_drawn ? BaseEncoding::Unknown : BaseEncoding::Standard), uint8_t(i));
        if (!text.empty())
            continue;
        if (!text::is_control(character))
            text::append(text, character);
        else if (is_drawn)
            text = ligature_of_tex(uint8_t(i));
    }
}

bool Font::read_simple_widths(Document& document, Object const& dictionary)
{
    Object::Array const& widths = document.get(dictionary, "Widths").elements();
    if (widths.empty())
        return false;
    // A font drawn by the document itself has a scale of its own.
    Object const& matrix = document.get(dictionary, "FontMatrix");
    double const scale =
        matrix.elements().empty() ? 0.001 : document.resolve(matrix.elements()[0]).number().value_or(0.001);
    double const missing =
        document.get(document.get(dictionary, "FontDescriptor"), "MissingWidth").number().value_or(0);
    int64_t const first = document.get(dictionary, "FirstChar").integer().value_or(0);
    for (int64_t i = 0; i < 256; ++i) {
        bool const listed = i >= first && i - first < int64_t(widths.size());
        double const width = listed ? document.resolve(widths[size_t(i - first)]).number().value_or(missing) : missing;
        m_glyphs[size_t(i)].width = float(width * scale);
    }
    return true;
}

static std::shared_ptr<ToUnicodeMap const> texts_by_glyph_number(std::string const& program)
{
    auto texts = std::make_shared<ToUnicodeMap>();
    std::vector<char32_t> const characters = characters_of_glyphs(bytes_of(program));
    for (uint32_t glyph = 0; glyph < characters.size(); ++glyph) {
        if (characters[glyph])
            texts->insert(glyph, characters[glyph]);
    }
    return texts;
}

static std::shared_ptr<ToUnicodeMap const> codes_that_are_unicode()
{
    static auto const TEXTS = [] {
        auto texts = std::make_shared<ToUnicodeMap>();
        for (char32_t c = ' '; c <= 0xFFFF; ++c) {
            if (c < 0xD800 || c > 0xDFFF)
                texts->insert(c, c);
        }
        return texts;
    }();
    return TEXTS;
}

void Font::read_composite(Document& document, Object const& dictionary, ToUnicodeMap texts, Fallback const& fallback)
{
    std::string_view const encoding = document.get(dictionary, "Encoding").name();
    m_vertical = encoding.ends_with("-V");
    Object::Array const& descendants = document.get(dictionary, "DescendantFonts").elements();
    Object const& descendant = descendants.empty() ? Object::null() : document.resolve(descendants[0]);
    read_composite_widths(document, descendant);

    if (!texts.empty()) {
        m_texts = std::make_shared<ToUnicodeMap>(std::move(texts));
        return;
    }
    if (text::contains(encoding, "UCS2") || text::contains(encoding, "UTF16")) {
        m_texts = codes_that_are_unicode();
        return;
    }
    m_texts = texts_by_glyph_number(font_program(document, document.get(descendant, "FontDescriptor")));
    if (m_texts->empty())
        m_texts = fallback();
}

// [code [width width ...] first last width ...]
void Font::read_composite_widths(Document& document, Object const& descendant)
{
    constexpr float NEARLY_NONE = 1e-6f; // none means that the default holds
    m_default_width = float(document.get(descendant, "DW").number().value_or(1000) / 1000);
    Object::Array const& widths = document.get(descendant, "W").elements();
    size_t room = 1 << 20;
    auto set = [&](int64_t code, std::optional<double> width) {
        if (code >= 0 && code <= 0xFFFF && width && room > 0) {
            m_widths.set(uint32_t(code), std::max(float(*width / 1000), NEARLY_NONE));
            --room;
        }
    };
    for (size_t i = 0; i + 1 < widths.size();) {
        int64_t const first = document.resolve(widths[i]).integer().value_or(-1);
        Object const& second = document.resolve(widths[i + 1]);
        if (second.is_array()) {
            for (size_t k = 0; k < second.elements().size(); ++k)
                set(first + int64_t(k), document.resolve(second.elements()[k]).number());
            i += 2;
        } else if (i + 2 < widths.size()) {
            int64_t const last = std::min<int64_t>(second.integer().value_or(-1), 0xFFFF);
            for (int64_t code = std::max<int64_t>(first, 0); code <= last && room > 0; ++code)
                set(code, document.resolve(widths[i + 2]).number());
            i += 3;
        } else {
            break;
        }
    }
}

Font const& Fonts::get(Object const& resources, std::string_view name)
{
    Object const& entry = m_document.get(resources, "Font").at(name);
    auto& font = entry.reference() ? m_fonts[*entry.reference()] : m_inline_fonts[&entry];
    if (!font)
        font = std::make_unique<Font const>(m_document, m_document.resolve(entry), [this] { return merged_texts(); });
    return *font;
}

std::shared_ptr<ToUnicodeMap const> Fonts::merged_texts()
{
    if (m_merged_texts)
        return m_merged_texts;
    auto merged = std::make_shared<ToUnicodeMap>();
    for (ObjectId id : m_document.object_ids()) {
        Object const& object = m_document.load(id);
        if (object.is_dictionary() && object.at("Type").name() == "Font")
            merged->merge(read_tounicode(m_document, object));
    }
    return m_merged_texts = merged;
}

} // namespace vembra::formats::pdf
