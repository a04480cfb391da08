#include "base/text.h"
#include "formats/html.h"
#include "formats/xml_reader.h"

#include <unordered_map>

namespace vembra::formats {

namespace {

// The names that HTML 4 knows, each row for characters that follow each other.
struct EntityNames {
    char32_t first;
    std::string_view names;
};
constexpr EntityNames ENTITIES[] = {
    {' ', "nbsp"},
    {'"', "quot"},
    {'&', "amp apos"},
    {'<', "lt"},
    {'>', "gt"},
    {0xa1,
        "iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 sup3 acute micro "
        "para middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest Agrave Aacute Acirc Atilde Auml Aring AElig "
        "Ccedil Egrave Eacute Ecirc Euml Igrave Iacute Icirc Iuml ETH Ntilde Ograve Oacute Ocirc Otilde Ouml times "
        "Oslash Ugrave Uacute Ucirc Uuml Yacute THORN szlig agrave aacute acirc atilde auml aring aelig ccedil egrave "
        "eacute ecirc euml igrave iacute icirc iuml eth ntilde ograve oacute ocirc otilde ouml divide oslash ugrave "
        "uacute ucirc uuml yacute thorn yuml"},
    {0x152, "OElig oelig"},
    {0x160, "Scaron scaron"},
    {0x178, "Yuml"},
    {0x192, "fnof"},
    {0x2c6, "circ"},
    {0x2dc, "tilde"},
    {0x391, "Alpha Beta Gamma Delta Epsilon Zeta Eta Theta Iota Kappa Lambda Mu Nu Xi Omicron Pi Rho"},
    {0x3a3, "Sigma Tau Upsilon Phi Chi Psi Omega"},
    {0x3b1,
        "alpha beta gamma delta epsilon zeta eta theta iota kappa lambda mu nu xi omicron pi rho sigmaf sigma tau "
        "upsilon phi chi psi omega"},
    {0x3d1, "thetasym upsih"},
    {0x3d6, "piv"},
    {0x2002, "ensp emsp"},
    {0x2009, "thinsp"},
    {0x200c, "zwnj zwj lrm rlm"},
    {0x2013, "ndash mdash"},
    {0x2018, "lsquo rsquo sbquo"},
    {0x201c, "ldquo rdquo bdquo"},
    {0x2020, "dagger Dagger bull"},
    {0x2026, "hellip"},
    {0x2030, "permil"},
    {0x2032, "prime Prime"},
    {0x2039, "lsaquo rsaquo"},
    {0x203e, "oline"},
    {0x2044, "frasl"},
    {0x20ac, "euro"},
    {0x2111, "image"},
    {0x2118, "weierp"},
    {0x211c, "real"},
    {0x2122, "trade"},
    {0x2135, "alefsym"},
    {0x2190, "larr uarr rarr darr harr"},
    {0x21b5, "crarr"},
    {0x21d0, "lArr uArr rArr dArr hArr"},
    {0x2200, "forall"},
    {0x2202, "part exist"},
    {0x2205, "empty"},
    {0x2207, "nabla isin notin"},
    {0x220b, "ni"},
    {0x220f, "prod"},
    {0x2211, "sum minus"},
    {0x2217, "lowast"},
    {0x221a, "radic"},
    {0x221d, "prop infin"},
    {0x2220, "ang"},
    {0x2227, "and or cap cup int"},
    {0x2234, "there4"},
    {0x223c, "sim"},
    {0x2245, "cong"},
    {0x2248, "asymp"},
    {0x2260, "ne equiv"},
    {0x2264, "le ge"},
    {0x2282, "sub sup nsub"},
    {0x2286, "sube supe"},
    {0x2295, "oplus"},
    {0x2297, "otimes"},
    {0x22a5, "perp"},
    {0x22c5, "sdot"},
    {0x2308, "lceil rceil lfloor rfloor"},
    {0x27e8, "lang rang"},
    {0x25ca, "loz"},
    {0x2660, "spades"},
    {0x2663, "clubs"},
    {0x2665, "hearts diams"},
};
// Old pages number these as Windows did; to Unicode the same numbers are controls.
constexpr char32_t FIRST_OF_WINDOWS = 0x80;
constexpr std::u32string_view WINDOWS_CHARACTERS = U"€\u0081‚ƒ„…†‡ˆ‰Š‹Œ\u008dŽ\u008f\u0090‘’“”•–—˜™š›œ\u009džŸ";
constexpr size_t MAX_ENTITY_BYTES = 12;

std::optional<char32_t> character_named(std::string_view name)
{
    static auto const by_name = [] {
        std::unordered_map<std::string_view, char32_t> result;
        for (auto const& [first, names] : ENTITIES) {
            char32_t character = first;
            for (std::string_view word : text::split(names, " "))
                result.emplace(word, character++);
        }
        return result;
    }();
    if (name.starts_with('#')) {
        auto const c = character_of_reference(name.substr(1));
        bool const is_of_windows = c && *c - FIRST_OF_WINDOWS < WINDOWS_CHARACTERS.size();
        return is_of_windows ? WINDOWS_CHARACTERS[*c - FIRST_OF_WINDOWS] : c;
    }
    auto const found = by_name.find(name);
    return found == by_name.end() ? std::nullopt : std::optional(found->second);
}

} // namespace

std::string decode_html_entities(std::string_view text)
{
    std::string result;
    size_t from = 0;
    for (size_t at; (at = text.find('&', from)) != text.npos;) {
        result += text.substr(from, at - from);
        std::string_view const name = text.substr(at + 1, MAX_ENTITY_BYTES + 1);
        size_t const end = name.find(';');
        if (auto const c = end == name.npos ? std::nullopt : character_named(name.substr(0, end))) {
            text::append(result, *c);
            from = at + 1 + end + 1;
        } else {
            result += '&';
            from = at + 1;
        }
    }
    result += text.substr(from);
    return result;
}

} // namespace vembra::formats
