#include "daemon/runtime/vault_bridge/capabilities.h"

#include "base/text.h"

#include <fmt/format.h>

namespace vembra::daemon {

static constexpr int64_t LIFETIME_SECONDS = 30;
static constexpr size_t MOST_ISSUED = 64;

void Capabilities::purge_expired(int64_t now_seconds)
{
    std::erase_if(m_issued, [&](auto const& one) { return one.second.expires_at < now_seconds; });
    if (m_issued.size() >= MOST_ISSUED)
        m_issued.clear();
}

crypto::Digest Capabilities::mac_of(std::string_view claims) const
{
    return crypto::Blake3::keyed(m_key.view()).update(claims).finish();
}

std::string Capabilities::mint(std::string_view vault, uint32_t process, int64_t now_seconds)
{
    purge_expired(now_seconds);
    std::string const id = hex_encode(SecretBytes::random(16).view());
    int64_t const expires_at = now_seconds + LIFETIME_SECONDS;
    m_issued.insert_or_assign(id, Issued {std::string(vault), process, expires_at});
    std::string const claims = fmt::format("{}:{}:{}:{}", id, vault, process, expires_at);
    return claims + ":" + hex_encode(mac_of(claims));
}

Result<void> Capabilities::redeem(
    std::string_view ticket, std::string_view vault, uint32_t process, int64_t now_seconds)
{
    purge_expired(now_seconds);
    ticket = text::trim(ticket);
    size_t const end = std::min(ticket.rfind(':'), ticket.size());
    std::string_view const claims = ticket.substr(0, end);
    std::optional<Bytes> const mac = hex_decode(ticket.substr(std::min(end + 1, ticket.size())));
    if (!mac || mac->size() != sizeof(crypto::Digest))
        return fail(ErrorCode::Invalid, "Invalid capability token MAC encoding");
    if (SecretBytes(mac_of(claims)) != ByteView(*mac))
        return fail(ErrorCode::Invalid, "Invalid capability token signature");

    auto const issued = m_issued.extract(std::string(claims.substr(0, claims.find(':'))));
    if (issued.empty())
        return fail(ErrorCode::Invalid, "Capability token was already redeemed, expired, or unknown");
    if (issued.mapped().vault != vault)
        return fail(ErrorCode::Invalid, "Capability token vault binding mismatch");
    if (issued.mapped().process != process)
        return fail(ErrorCode::Invalid, "Capability token client PID binding mismatch");
    return {};
}

} // namespace vembra::daemon
