#include "formats/pdf/encoding.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <array>
#include <optional>
#include <unicode/normalizer2.h>
#include <unicode/ucnv.h>
#include <unicode/unistr.h>

namespace vembra::formats::pdf {

struct Named {
    std::string_view name;
    char32_t character;
};

// Sorted by name.
static constexpr Named GLYPHS[] = {
    {"AE", U'Æ'},
    {"Alpha", U'Α'},
    {"Beta", U'Β'},
    {"Chi", U'Χ'},
    {"Delta", U'Δ'},
    {"Epsilon", U'Ε'},
    {"Eta", U'Η'},
    {"Eth", U'Ð'},
    {"Euro", U'€'},
    {"Gamma", U'Γ'},
    {"Ifraktur", U'ℑ'},
    {"Iota", U'Ι'},
    {"Kappa", U'Κ'},
    {"Lambda", U'Λ'},
    {"Lslash", U'Ł'},
    {"Mu", U'Μ'},
    {"Nu", U'Ν'},
    {"OE", U'Œ'},
    {"Ohm", U'Ω'},
    {"Omega", U'Ω'},
    {"Omicron", U'Ο'},
    {"Oslash", U'Ø'},
    {"Phi", U'Φ'},
    {"Pi", U'Π'},
    {"Psi", U'Ψ'},
    {"Rfraktur", U'ℜ'},
    {"Rho", U'Ρ'},
    {"Sigma", U'Σ'},
    {"Tau", U'Τ'},
    {"Theta", U'Θ'},
    {"Thorn", U'Þ'},
    {"Upsilon", U'Υ'},
    {"Upsilon1", U'ϒ'},
    {"Xi", U'Ξ'},
    {"Zeta", U'Ζ'},
    {"acute", U'´'},
    {"ae", U'æ'},
    {"aleph", U'ℵ'},
    {"alpha", U'α'},
    {"ampersand", U'&'},
    {"angbracketleft", U'⟨'},
    {"angbracketright", U'⟩'},
    {"angle", U'∠'},
    {"angleleft", U'⟨'},
    {"angleright", U'⟩'},
    {"apostrophe", U'\''},
    {"approxequal", U'≈'},
    {"arrowdblleft", U'⇐'},
    {"arrowdblright", U'⇒'},
    {"arrowdown", U'↓'},
    {"arrowleft", U'←'},
    {"arrowright", U'→'},
    {"arrowup", U'↑'},
    {"asciicircum", U'^'},
    {"asciitilde", U'~'},
    {"asterisk", U'*'},
    {"asteriskmath", U'∗'},
    {"at", U'@'},
    {"backslash", U'\\'},
    {"bar", U'|'},
    {"beta", U'β'},
    {"braceleft", U'{'},
    {"braceright", U'}'},
    {"bracketleft", U'['},
    {"bracketright", U']'},
    {"breve", U'˘'},
    {"brokenbar", U'¦'},
    {"bullet", U'•'},
    {"caron", U'ˇ'},
    {"cedilla", U'¸'},
    {"cent", U'¢'},
    {"chi", U'χ'},
    {"circlemultiply", U'⊗'},
    {"circleplus", U'⊕'},
    {"circumflex", U'ˆ'},
    {"club", U'♣'},
    {"colon", U':'},
    {"comma", U','},
    {"congruent", U'≅'},
    {"copyright", U'©'},
    {"copyrightsans", U'©'},
    {"copyrightserif", U'©'},
    {"currency", U'¤'},
    {"dagger", U'†'},
    {"daggerdbl", U'‡'},
    {"degree", U'°'},
    {"delta", U'δ'},
    {"diamond", U'♦'},
    {"dieresis", U'¨'},
    {"divide", U'÷'},
    {"dollar", U'$'},
    {"dotaccent", U'˙'},
    {"dotlessi", U'ı'},
    {"dotlessj", U'ȷ'},
    {"dotmath", U'⋅'},
    {"element", U'∈'},
    {"ellipsis", U'…'},
    {"emdash", U'—'},
    {"emptyset", U'∅'},
    {"endash", U'–'},
    {"epsilon", U'ε'},
    {"epsilon1", U'ϵ'},
    {"equal", U'='},
    {"equivalence", U'≡'},
    {"eta", U'η'},
    {"eth", U'ð'},
    {"euro", U'€'},
    {"exclam", U'!'},
    {"exclamdown", U'¡'},
    {"existential", U'∃'},
    {"florin", U'ƒ'},
    {"fraction", U'/'},
    {"gamma", U'γ'},
    {"germandbls", U'ß'},
    {"gradient", U'∇'},
    {"grave", U'`'},
    {"greater", U'>'},
    {"greaterequal", U'≥'},
    {"guillemotleft", U'«'},
    {"guillemotright", U'»'},
    {"guilsinglleft", U'‹'},
    {"guilsinglright", U'›'},
    {"heart", U'♥'},
    {"hungarumlaut", U'˝'},
    {"hyphen", U'-'},
    {"infinity", U'∞'},
    {"integral", U'∫'},
    {"intersection", U'∩'},
    {"iota", U'ι'},
    {"kappa", U'κ'},
    {"lambda", U'λ'},
    {"less", U'<'},
    {"lessequal", U'≤'},
    {"logicaland", U'∧'},
    {"logicalnot", U'¬'},
    {"logicalor", U'∨'},
    {"lozenge", U'◊'},
    {"lslash", U'ł'},
    {"macron", U'¯'},
    {"minus", U'-'},
    {"minute", U'′'},
    {"mu", U'μ'},
    {"mu1", U'µ'},
    {"multiply", U'×'},
    {"nbspace", U' '},
    {"nonbreakingspace", U' '},
    {"notelement", U'∉'},
    {"notequal", U'≠'},
    {"notsubset", U'⊄'},
    {"nu", U'ν'},
    {"numbersign", U'#'},
    {"oe", U'œ'},
    {"ogonek", U'˛'},
    {"omega", U'ω'},
    {"omega1", U'ϖ'},
    {"omicron", U'ο'},
    {"onehalf", U'½'},
    {"onequarter", U'¼'},
    {"onesuperior", U'¹'},
    {"openbullet", U'◦'},
    {"ordfeminine", U'ª'},
    {"ordmasculine", U'º'},
    {"oslash", U'ø'},
    {"paragraph", U'¶'},
    {"parenleft", U'('},
    {"parenright", U')'},
    {"partialdiff", U'∂'},
    {"percent", U'%'},
    {"period", U'.'},
    {"periodcentered", U'·'},
    {"perpendicular", U'⊥'},
    {"perthousand", U'‰'},
    {"phi", U'φ'},
    {"phi1", U'ϕ'},
    {"pi", U'π'},
    {"plus", U'+'},
    {"plusminus", U'±'},
    {"prime", U'′'},
    {"product", U'∏'},
    {"propersubset", U'⊂'},
    {"propersuperset", U'⊃'},
    {"proportional", U'∝'},
    {"psi", U'ψ'},
    {"question", U'?'},
    {"questiondown", U'¿'},
    {"quotedbl", U'"'},
    {"quotedblbase", U'„'},
    {"quotedblleft", U'"'},
    {"quotedblright", U'"'},
    {"quoteleft", U'\''},
    {"quoteright", U'\''},
    {"quotesinglbase", U'‚'},
    {"quotesingle", U'\''},
    {"radical", U'√'},
    {"reflexsubset", U'⊆'},
    {"reflexsuperset", U'⊇'},
    {"registered", U'®'},
    {"registersans", U'®'},
    {"registerserif", U'®'},
    {"rho", U'ρ'},
    {"ring", U'˚'},
    {"second", U'″'},
    {"section", U'§'},
    {"semicolon", U';'},
    {"sfthyphen", U'-'},
    {"sigma", U'σ'},
    {"sigma1", U'ς'},
    {"similar", U'∼'},
    {"slash", U'/'},
    {"space", U' '},
    {"spade", U'♠'},
    {"sterling", U'£'},
    {"suchthat", U'∋'},
    {"summation", U'∑'},
    {"tau", U'τ'},
    {"therefore", U'∴'},
    {"theta", U'θ'},
    {"theta1", U'ϑ'},
    {"thorn", U'þ'},
    {"threequarters", U'¾'},
    {"threesuperior", U'³'},
    {"tilde", U'˜'},
    {"trademark", U'™'},
    {"trademarksans", U'™'},
    {"trademarkserif", U'™'},
    {"twosuperior", U'²'},
    {"underscore", U'_'},
    {"union", U'∪'},
    {"universal", U'∀'},
    {"upsilon", U'υ'},
    {"visiblespace", U' '},
    {"visualspace", U' '},
    {"xi", U'ξ'},
    {"yen", U'¥'},
    {"zeta", U'ζ'},
};
static_assert(std::is_sorted(std::begin(GLYPHS), std::end(GLYPHS), [](Named a, Named b) { return a.name < b.name; }));

static constexpr std::string_view DIGITS[] = {
    "zero", "one", "two", "three", "four", "five", "six", "seven", "eight", "nine"};
static constexpr std::string_view LIGATURES[] = {"ff", "ffi", "ffl", "fi", "fl", "ft", "st", "IJ", "ij"};

// "eacute" is an e with the accent that combines under this name.
static constexpr Named ACCENTS[] = {{"acute", 0x301}, {"breve", 0x306}, {"caron", 0x30C}, {"cedilla", 0x327},
    {"circumflex", 0x302}, {"commaaccent", 0x326}, {"dieresis", 0x308}, {"dot", 0x307}, {"dotaccent", 0x307},
    {"dotbelow", 0x323}, {"grave", 0x300}, {"hungarumlaut", 0x30B}, {"macron", 0x304}, {"ogonek", 0x328},
    {"ring", 0x30A}, {"tilde", 0x303}};

static std::optional<uint32_t> hex_number(std::string_view digits)
{
    auto const value = text::number<uint32_t>(digits, 16);
    return value > 0u && text::is_scalar(*value) ? value : std::nullopt;
}

// The Cyrillic letters have numbers for names, with yo between them.
static char32_t numbered_cyrillic(std::string_view digits)
{
    int const number = text::number<int>(digits).value_or(0);
    for (auto [first, yo, capital] : {std::tuple(10017, U'Ё', U'А'), std::tuple(10065, U'ё', U'а')}) {
        if (number >= first && number < first + 33)
            return number == first + 6 ? yo : char32_t(capital + char32_t(number - first - (number > first + 6)));
    }
    return number == 61352 ? U'№' : 0;
}

static char32_t composed(char32_t letter, char32_t accent)
{
    UErrorCode status = U_ZERO_ERROR;
    UChar32 const both = icu::Normalizer2::getNFCInstance(status)->composePair(UChar32(letter), UChar32(accent));
    return both >= 0 ? char32_t(both) : 0;
}

char32_t without_accent(char32_t letter)
{
    constexpr std::u32string_view STROKED = U"łŁøØđıȷ", PLAIN = U"lLoOdij"; // no accents to Unicode
    if (size_t const stroked = STROKED.find(letter); stroked != STROKED.npos)
        return PLAIN[stroked];
    UErrorCode status = U_ZERO_ERROR;
    icu::UnicodeString parts;
    bool const has_accent =
        letter >= 0x80 && icu::Normalizer2::getNFDInstance(status)->getDecomposition(UChar32(letter), parts);
    return has_accent ? char32_t(parts.char32At(0)) : letter;
}

char32_t with_accent(char32_t letter, char32_t accent)
{
    constexpr std::pair<char32_t, char32_t> SPACING[] = {{U'`', 0x300}, {U'´', 0x301}, {U'ˆ', 0x302}, {U'^', 0x302},
        {U'˜', 0x303}, {U'~', 0x303}, {U'¯', 0x304}, {U'˘', 0x306}, {U'˙', 0x307}, {U'¨', 0x308}, {U'˚', 0x30A},
        {U'˝', 0x30B}, {U'ˇ', 0x30C}, {U'¸', 0x327}, {U'˛', 0x328}};
    if (letter == U'ı' || letter == U'ȷ')
        letter = letter == U'ı' ? U'i' : U'j';
    for (auto const& [spacing, combining] : SPACING) {
        if (accent == spacing || accent == combining)
            return composed(letter, combining);
    }
    return 0;
}

// "uni00E900E8", "u1F600" and "afii10017" say which characters they are.
static std::string text_of_numbers(std::string_view name)
{
    std::string text;
    if (name.starts_with("afii")) {
        if (char32_t const letter = numbered_cyrillic(name.substr(4)))
            text::append(text, letter);
    } else if (name.starts_with("uni") && name.size() >= 7 && (name.size() - 3) % 4 == 0) {
        for (size_t at = 3; at < name.size(); at += 4) {
            if (auto const value = hex_number(name.substr(at, 4)))
                text::append(text, *value);
        }
    } else if (name.starts_with('u') && name.size() >= 5 && name.size() <= 7) {
        if (auto const value = hex_number(name.substr(1)))
            text::append(text, *value);
    }
    return text;
}

static std::string text_of_accented_letter(std::string_view name)
{
    std::string text;
    for (Named const& accent : ACCENTS) {
        if (name.size() > 1 && text::is_ascii_letter(name[0]) && name.substr(1) == accent.name) {
            char32_t const letter = composed(char32_t(name[0]), accent.character);
            text::append(text, letter ? letter : char32_t(name[0]));
        }
    }
    return text;
}

std::string text_of_glyph(std::string_view name)
{
    constexpr size_t LONGEST = 100;
    if (name.size() > LONGEST)
        return {};
    // "a.sc" is another shape of "a", and "f_i" both letters in one shape.
    if (size_t const dot = name.find('.'); dot != name.npos)
        name = name.substr(0, dot);
    if (size_t const join = name.find('_'); join != name.npos && join > 0)
        return text_of_glyph(name.substr(0, join)) + text_of_glyph(name.substr(join + 1));
    if (name.size() == 1 && text::is_ascii_letter(name[0]))
        return std::string(name);
    if (is_one_of(name, LIGATURES))
        return std::string(name);

    auto const* known = std::lower_bound(
        std::begin(GLYPHS), std::end(GLYPHS), name, [](Named a, std::string_view b) { return a.name < b; });
    if (known != std::end(GLYPHS) && known->name == name) {
        std::string text;
        text::append(text, known->character);
        return text;
    }
    for (size_t digit = 0; digit < 10; ++digit) {
        if (name == DIGITS[digit]
            || (name.starts_with(DIGITS[digit]) && name.substr(DIGITS[digit].size()) == "oldstyle"))
            return std::string(1, char('0' + digit));
    }
    std::string const text = text_of_numbers(name);
    return text.empty() ? text_of_accented_letter(name) : text;
}

// Adobe's standard encoding where it differs from Latin-1, from 0xA1 on; 0 is nothing.
static constexpr char32_t STANDARD[] = {
    U'¡', U'¢', U'£', U'/', U'¥', U'ƒ', U'§', U'¤', U'\'', U'"', U'«', U'‹', U'›', 0xFB01, 0xFB02, // A1
    0, U'–', U'†', U'‡', U'·', 0, U'¶', U'•', U'‚', U'„', U'"', U'»', U'…', U'‰', 0, U'¿', // B0
    0, U'`', U'´', U'ˆ', U'˜', U'¯', U'˘', U'˙', U'¨', 0, U'˚', U'¸', 0, U'˝', U'˛', U'ˇ', // C0
    U'—', 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, // D0
    0, U'Æ', 0, U'ª', 0, 0, 0, 0, U'Ł', U'Ø', U'Œ', U'º', 0, 0, 0, 0, // E0
    0, U'æ', 0, 0, 0, U'ı', 0, 0, U'ł', U'ø', U'œ', U'ß', 0, 0, 0, 0, // F0
};

static std::array<char32_t, 256> read_code_page(char const* name)
{
    std::array<char32_t, 256> characters {};
    UErrorCode status = U_ZERO_ERROR;
    UConverter* converter = ucnv_open(name, &status);
    for (unsigned code = 0; code < 256; ++code) {
        char const byte = char(code);
        UChar unit = 0;
        status = U_ZERO_ERROR;
        if (converter)
            ucnv_toUChars(converter, &unit, 1, &byte, 1, &status);
        characters[code] = U_FAILURE(status) || !unit || unit == 0xFFFD ? code : unit;
    }
    ucnv_close(converter);
    return characters;
}

char32_t character_of(BaseEncoding encoding, uint8_t code)
{
    static auto const WIN_ANSI = read_code_page("windows-1252");
    static auto const MAC_ROMAN = read_code_page("macintosh");
    if (encoding == BaseEncoding::WinAnsi)
        return WIN_ANSI[code];
    if (encoding == BaseEncoding::MacRoman)
        return MAC_ROMAN[code];
    if (encoding == BaseEncoding::Unknown)
        return code;
    // A byte that the standard leaves open is most often meant as Latin-1 by a careless writer.
    char32_t const standard = code > 0xA0 ? STANDARD[code - 0xA1] : 0;
    return standard ? standard : code;
}

} // namespace vembra::formats::pdf
