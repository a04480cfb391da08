#include "records/vault_id.h"

#include "base/text.h"

namespace vembra {

VaultId::VaultId()
    : m_text("personal")
{
}

VaultId::VaultId(std::string_view text)
    : m_text(text::trim(text))
{
    if (m_text.empty())
        m_text = "personal";
}

std::string_view VaultId::body() const
{
    return is_isolated() ? std::string_view(m_text).substr(m_text.find(':') + 1) : std::string_view();
}

} // namespace vembra
