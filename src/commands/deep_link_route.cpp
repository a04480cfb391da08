#include "commands/deep_link_route.h"

#include "base/lists.h"
#include "base/text.h"
#include "net/url.h"

#include <fmt/format.h>
#include <vector>

namespace vembra::commands {

using namespace links;

namespace {
struct Link {
    std::string host; // lower case; empty when the link has none
    std::string path;
    std::vector<std::string> segments; // those with text, decoded
    std::vector<std::pair<std::string, std::string>> query;

    bool names(size_t segment, std::string_view word) const
    {
        return segment < segments.size() && text::equals_ignoring_ascii_case(segments[segment], word);
    }
    bool has(size_t segment) const { return segment < segments.size() && !text::trim(segments[segment]).empty(); }
    // The last one that says something counts.
    std::optional<std::string> parameter(std::initializer_list<std::string_view> keys) const
    {
        std::optional<std::string> value;
        for (auto const& [key, text] : query) {
            if (is_one_of(text::ascii_lower(key), keys) && !text::trim(text).empty())
                value = std::string(text::trim(text));
        }
        return value;
    }
};

std::string_view take_until(std::string_view& rest, std::string_view ends)
{
    std::string_view const taken = rest.substr(0, rest.find_first_of(ends));
    rest.remove_prefix(taken.size());
    return taken;
}

Link parse(std::string_view rest)
{
    Link link;
    rest = rest.substr(0, rest.find('#'));
    if (rest.starts_with("//")) {
        rest.remove_prefix(2);
        std::string_view authority = take_until(rest, "/?");
        authority = authority.substr(authority.rfind('@') + 1);
        link.host = text::ascii_lower(authority.substr(0, authority.find(':')));
    }
    bool const has_root = rest.starts_with('/');
    link.path = take_until(rest, "?");
    for (std::string_view const segment : text::split(link.path, "/")) {
        if (has_root && !segment.empty())
            link.segments.push_back(net::percent_decoded(segment));
    }
    if (!rest.empty())
        rest.remove_prefix(1);
    for (std::string_view pair : text::split(rest, "&")) {
        std::string_view const key = take_until(pair, "=");
        if (!key.empty() || !pair.empty())
            link.query.emplace_back(net::form_decoded(key), net::form_decoded(pair.substr(pair.empty() ? 0 : 1)));
    }
    return link;
}

struct TabName {
    std::string_view segment;
    std::string_view tab;
};
constexpr TabName TABS[] = {
    {"chat", "chat"},
    {"timeline", "timeline"},
    {"workstream", "timeline"},
    {"projects", "projects"},
    {"knowledge", "knowledge"},
    {"graph", "knowledge"},
    {"decisions", "decisions"},
    {"activity", "activity"},
    {"shield", "shield"},
    {"documents", "documents"},
    {"docs", "documents"},
    {"settings", "settings"},
    {"compliance", "compliance"},
};
constexpr std::string_view TAB_HOSTS[] = {
    "chat", "timeline", "projects", "knowledge", "activity", "shield", "settings", "compliance"};

std::optional<std::string_view> tab_named(std::string_view name)
{
    std::string const word = text::ascii_lower(text::trim(name));
    for (auto const& [segment, tab] : TABS) {
        if (segment == word)
            return tab;
    }
    return std::nullopt;
}

std::optional<std::string> key_bundle(Link const& link)
{
    constexpr size_t LONGEST = 32'768;
    for (auto const& [key, value] : link.query) {
        if (text::equals_ignoring_ascii_case(key, "bundle") && !text::trim(value).empty()) {
            std::string_view const bundle = text::trim(value);
            return bundle.size() <= LONGEST ? std::optional(std::string(bundle)) : std::nullopt;
        }
    }
    return std::nullopt;
}

// The first rule that fits wins.
DeepLinkRoute route(Link const& link)
{
    auto const& [host, path, segments, query] = link;
    bool const is_auth = host == "auth";
    bool const is_bare_auth = host.empty() && link.names(0, "auth");
    if ((is_auth && link.names(0, "verify")) || (is_bare_auth && link.names(1, "verify")) || host == "verify")
        return AuthVerify();
    if ((is_auth && link.names(0, "callback")) || (is_bare_auth && link.names(1, "callback")))
        return AuthCallback {link.parameter({"code"}), link.parameter({"state", "desktop_state"}),
            link.parameter({"error"}), link.parameter({"error_description"}), link.parameter({"provider"})};
    if (host == "vault" && link.names(0, "import-byok")) {
        if (auto bundle = key_bundle(link))
            return VaultImportByok {std::move(*bundle)};
    }
    if (host == "vault" && link.has(0) && link.has(2)) {
        if (link.names(1, "decisions"))
            return VaultDecision {segments[0], segments[2]};
        if (link.names(1, "meetings"))
            return VaultMeeting {segments[0], segments[2]};
    }
    if (host == "meetings" && link.has(0))
        return VaultMeeting {"personal", std::string(text::trim(segments[0]))};
    if (host == "decisions")
        return Decisions();
    if (host == "project" && link.has(0))
        return Project {std::string(text::trim(segments[0]))};
    if (host == "tab" && !segments.empty()) {
        if (auto const tab = tab_named(segments[0]))
            return Tab {*tab};
    }
    for (std::string_view const tab : TAB_HOSTS) {
        if (host == tab)
            return Tab {tab};
    }
    if (host == "documents")
        return Documents();
    if (host == "workstream")
        return Workstream();
    return Unknown {host, path};
}
} // namespace

std::string_view link_for_log(std::string_view link)
{
    return link.substr(0, link.find_first_of("?#"));
}

Result<DeepLinkRoute> route_deep_link(std::string_view text)
{
    std::string_view const link = text::trim(text);
    size_t const colon = link.find(':');
    std::string_view const scheme = link.substr(0, colon);
    bool const is_scheme = !scheme.empty() && text::is_ascii_letter(scheme[0])
        && std::ranges::all_of(
            scheme, [](char c) { return text::is_ascii_letter_or_digit(c) || is_one_of(c, std::string_view("+-.")); });
    if (colon == std::string_view::npos || !is_scheme)
        return fail(ErrorCode::Invalid,
            fmt::format("Invalid vembra:// URI '{}': relative URL without a base", link_for_log(link)));
    if (!text::equals_ignoring_ascii_case(scheme, "vembra"))
        return fail(ErrorCode::Invalid,
            fmt::format("Unsupported URI scheme '{}': {}", text::ascii_lower(scheme), link_for_log(link)));
    return route(parse(link.substr(colon + 1)));
}

} // namespace vembra::commands
