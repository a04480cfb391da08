#include "graph/identifiers.h"

#include "base/hex.h"
#include "base/identifiers.h"
#include "base/text.h"
#include "crypto/hash.h"

#include <fmt/format.h>

namespace vembra::graph {

std::string slugify(std::string_view text)
{
    std::string slug;
    bool has_dash = false;
    for (auto const& [c, at, length] : text::characters(text)) {
        if (text::is_letter_or_number(c)) {
            text::append(slug, c < 0x80 ? char32_t(text::ascii_lower(char(c))) : c);
            has_dash = false;
        } else if ((text::is_white_space(c) || c == '-' || c == '/' || c == '_' || c == '.') && !slug.empty()
            && !has_dash) {
            slug += '-';
            has_dash = true;
        }
    }
    if (has_dash)
        slug.pop_back();
    return slug.empty() ? "entity-" + random_uuid() : slug;
}

// Tells apart what has the same slug.
template <typename... Parts> static std::string short_digest(VaultId const& vault, Parts const&... parts)
{
    crypto::Blake3 digest;
    digest.update(vault.text());
    (digest.update(std::string_view("\0", 1)).update(std::string_view(parts)), ...);
    return hex_encode(ByteView(digest.finish()).first(4));
}

std::string entity_id(VaultId const& vault, std::string_view prefix, std::string_view name)
{
    std::string const kind = text::ascii_lower(text::trim(prefix));
    return fmt::format("{}:{}:{}", kind, slugify(name), short_digest(vault, kind, text::trim(name)));
}

std::string relation_id(VaultId const& vault, std::string_view prefix, std::string_view a, std::string_view b)
{
    return fmt::format(
        "rel:{}:{}:{}:{}", prefix, slugify(a), slugify(b), short_digest(vault, prefix, text::trim(a), text::trim(b)));
}

} // namespace vembra::graph
