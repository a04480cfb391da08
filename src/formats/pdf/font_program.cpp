#include "formats/pdf/font_program.h"

#include "base/text.h"
#include "formats/pdf/encoding.h"

#include <algorithm>
#include <ft2build.h>
#include FT_FREETYPE_H

namespace vembra::formats::pdf {

class Face {
public:
    explicit Face(ByteView program)
    {
        if (FT_Init_FreeType(&m_library) == 0)
            FT_New_Memory_Face(m_library, program.data(), FT_Long(program.size()), 0, &m_face);
    }
    ~Face()
    {
        if (m_face)
            FT_Done_Face(m_face);
        if (m_library)
            FT_Done_FreeType(m_library);
    }
    Face(Face const&) = delete;
    Face& operator=(Face const&) = delete;
    explicit operator bool() const { return m_face; }
    FT_Face operator->() const { return m_face; }
    FT_Face get() const { return m_face; }

private:
    FT_Library m_library = nullptr;
    FT_Face m_face = nullptr;
};

static std::vector<char32_t> characters_of_glyphs(Face const& face)
{
    std::vector<char32_t> characters;
    if (!face || FT_Select_Charmap(face.get(), FT_ENCODING_UNICODE) != 0)
        return characters;
    characters.resize(size_t(std::clamp<FT_Long>(face->num_glyphs, 0, 0x10000)));
    FT_UInt glyph = 0;
    for (FT_ULong code = FT_Get_First_Char(face.get(), &glyph); glyph != 0;
         code = FT_Get_Next_Char(face.get(), code, &glyph)) {
        if (glyph < characters.size() && !characters[glyph])
            characters[glyph] = char32_t(code);
    }
    return characters;
}

std::vector<char32_t> characters_of_glyphs(ByteView font_program)
{
    return characters_of_glyphs(Face(font_program));
}

std::array<std::string, 256> texts_of_codes(ByteView font_program)
{
    std::array<std::string, 256> texts;
    Face const face(font_program);
    if (!face)
        return texts;
    std::vector<char32_t> const characters = characters_of_glyphs(face);
    // The program's own encoding is Adobe's in a Type 1 font, and symbols or Macintosh codes in a TrueType one.
    constexpr int ADOBE = 7, MACINTOSH = 1, MICROSOFT = 3;
    FT_CharMap chosen = nullptr;
    for (int platform : {ADOBE, MACINTOSH, MICROSOFT}) {
        for (int i = 0; i < face->num_charmaps && !chosen; ++i) {
            FT_CharMap const map = face->charmaps[i];
            if (map->platform_id == platform && (platform != MICROSOFT || map->encoding == FT_ENCODING_MS_SYMBOL))
                chosen = map;
        }
    }
    if (!chosen || FT_Set_Charmap(face.get(), chosen) != 0)
        return texts;
    for (FT_ULong code = 0; code < 256; ++code) {
        FT_ULong const symbol = chosen->platform_id == MICROSOFT ? 0xF000 + code : code;
        FT_UInt const glyph = FT_Get_Char_Index(face.get(), symbol);
        if (!glyph)
            continue;
        char name[64];
        if (FT_HAS_GLYPH_NAMES(face.get()) && FT_Get_Glyph_Name(face.get(), glyph, name, sizeof name) == 0)
            texts[code] = text_of_glyph(name);
        if (texts[code].empty() && glyph < characters.size() && characters[glyph])
            text::append(texts[code], characters[glyph]);
    }
    return texts;
}

} // namespace vembra::formats::pdf
