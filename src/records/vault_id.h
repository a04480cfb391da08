#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace vembra {

// Names a vault: "personal", "org:" or "space:" with an identifier, or an older identifier that lives in the personal
// database. It is made only by normalising a text, so that two of them are equal when they mean the same vault.
class VaultId {
public:
    VaultId(); // "personal"
    explicit VaultId(std::string_view text);
    static VaultId personal() { return {}; }

    std::string const& text() const { return m_text; }
    bool is_personal() const { return m_text == "personal"; }
    bool is_organisation() const { return m_text.starts_with("org:"); }
    bool is_space() const { return m_text.starts_with("space:"); }
    bool is_isolated() const { return is_organisation() || is_space(); } // has a database file of its own
    std::string_view body() const; // what follows "org:" or "space:"

    auto operator<=>(VaultId const&) const = default;

private:
    std::string m_text;
};

} // namespace vembra

template <> struct std::hash<vembra::VaultId> {
    size_t operator()(vembra::VaultId const& vault) const { return std::hash<std::string>()(vault.text()); }
};
