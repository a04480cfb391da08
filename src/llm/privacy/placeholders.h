#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::llm {

// The private values of one request to a cloud, and what stands there in their place: "[[VB_0a3f_3]]". Whoever has the
// map can read the answer; it never leaves this machine and lives no longer than the request.
class PlaceholderMap {
public:
    PlaceholderMap(); // with a name of its own, so that placeholders of two requests are never taken for each other

    std::string placeholder_for(std::string_view value); // the same for the same value
    std::optional<std::string_view> value_of(std::string_view placeholder) const;
    size_t size() const { return m_values.size(); }
    std::string const& session_id() const { return m_session_id; }

private:
    std::string m_session_id;
    std::map<std::string, std::string, std::less<>> m_placeholders;
    std::map<std::string, std::string, std::less<>> m_values;
};

// Text that imitates a placeholder would get a private value in its place when it comes back. This spoils its
// beginning, in whatever look-alike letters and with whatever invisible characters it is written.
std::string neutralize_placeholder_lookalikes(std::string_view text);

// Puts the values back into an answer that comes piece by piece. It holds back no more than may still become a
// placeholder.
class Rehydrator {
public:
    explicit Rehydrator(PlaceholderMap const& map)
        : m_map(map)
    {
    }
    std::string take(std::string_view delta); // what can be shown now
    std::string finish(); // what was held back, as it is

private:
    PlaceholderMap const& m_map;
    std::string m_pending;
};
std::string rehydrated(PlaceholderMap const&, std::string_view text);

} // namespace vembra::llm
