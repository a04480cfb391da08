#include "rules/web_address.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/made_up.h"
#include "rules/privacy.h"
#include "rules/secrets.h"

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <fmt/format.h>
#include <unicode/idna.h>

namespace vembra::rules {

namespace {
constexpr size_t LONGEST_ADDRESS = 2048;
constexpr std::string_view EMPTY_PAGES[] = {
    "about:blank", "chrome://newtab", "chrome://newtab/", "edge://newtab", "edge://newtab/"};

// Endings of files that could be taken for those of hosts.
constexpr std::string_view FILE_ENDINGS[] = {"txt", "md", "rs", "py", "js", "ts", "jsx", "tsx", "c", "cpp", "h", "hpp",
    "go", "java", "rb", "php", "sh", "bat", "cmd", "ps1", "json", "yaml", "yml", "toml", "ini", "xml", "csv", "tsv",
    "sql", "log", "pdf", "doc", "docx", "xls", "xlsx", "ppt", "pptx", "odt", "ods", "odp", "zip", "tar", "gz", "7z",
    "rar", "exe", "dll", "so", "dylib", "bin", "iso", "img", "png", "jpg", "jpeg", "gif", "svg", "webp", "ico", "bmp",
    "mp3", "mp4", "wav", "avi", "mkv", "mov", "flv", "webm", "css", "scss", "sass", "less", "html", "htm", "wasm",
    "lock", "bak", "conf", "config", "cfg", "env"};

std::string_view up_to_any(std::string_view text, std::string_view characters)
{
    return text.substr(0, text.find_first_of(characters));
}

bool is_this_machine(std::string_view host)
{
    return is_one_of(host, {"localhost", "127.0.0.1"}) || text::starts_with_any(host, {"localhost:", "127.0.0.1:"});
}

std::string without_user(std::string_view address)
{
    size_t const begin = address.find("://") + 3;
    std::string_view const authority = up_to_any(address.substr(begin), "/?#");
    size_t const at = authority.rfind('@');
    if (at == authority.npos)
        return std::string(address);
    ++REDACTED_TOKENS_TOTAL;
    return std::string(address.substr(0, begin)) += address.substr(begin + at + 1);
}

std::string percent_decoded(std::string_view text)
{
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        auto const byte =
            text[i] == '%' && i + 2 < text.size() ? text::number<uint8_t>(text.substr(i + 1, 2), 16) : std::nullopt;
        result += byte ? char(*byte) : text[i];
        i += byte ? 2 : 0;
    }
    return text::repaired(result);
}
} // namespace

std::optional<std::string> url_host(std::string_view address)
{
    address = text::trim(address);
    if (size_t const scheme_end = address.find("://"); scheme_end != address.npos)
        address.remove_prefix(scheme_end + 3);
    address = up_to_any(address, "/?#");
    address.remove_prefix(address.rfind('@') + 1); // npos + 1 is 0
    std::string host = text::ascii_lower(text::trim(address));
    if (host.starts_with("www."))
        host.erase(0, 4);
    if (host.starts_with('['))
        host.resize(std::min(host.size(), host.find(']') + 1)); // an address of IPv6
    else if (!text::starts_with_any(host, {"localhost", "127.0.0.1"}))
        host.resize(up_to_any(host, ":").size());
    return host.empty() ? std::nullopt : std::optional(std::move(host));
}

bool is_host_name(std::string_view name)
{
    auto const is_letter = [](char c) { return text::is_ascii_letter(c) || uint8_t(c) >= 0x80; };
    size_t const dot = name.rfind('.');
    if (dot == name.npos || name.starts_with('.') || name.ends_with('.'))
        return false;
    std::string_view const ending = name.substr(dot + 1);
    return ending.size() >= 2 && std::ranges::all_of(ending, is_letter) && !is_one_of(ending, FILE_ENDINGS)
        && std::ranges::all_of(
            name, [&](char c) { return is_letter(c) || text::is_ascii_digit(c) || c == '-' || c == '.'; });
}

bool is_host_or_below(std::string_view host, std::string_view other)
{
    if (!text::contains(other, ':') && !host.starts_with('['))
        host = up_to_any(host, ":"); // this machine's own have their port
    return host == other
        || (host.size() > other.size() && host.ends_with(other) && host[host.size() - other.size() - 1] == '.');
}

static std::string shortest_address(std::string const& host) // "[2001:db8:0:0::1]" is "[2001:db8::1]"
{
    std::array<char, INET6_ADDRSTRLEN> text {};
    in6_addr address {};
    bool const is_address = host.size() > 2
        && ::inet_pton(AF_INET6, host.substr(1, host.size() - 2).c_str(), &address) == 1
        && ::inet_ntop(AF_INET6, &address, text.data(), text.size());
    return is_address ? fmt::format("[{}]", text.data()) : host;
}

std::string readable_host(std::string_view host)
{
    if (host.starts_with('['))
        return shortest_address(std::string(host));
    static icu::IDNA const* const names = [] {
        UErrorCode error = U_ZERO_ERROR;
        return icu::IDNA::createUTS46Instance(UIDNA_NONTRANSITIONAL_TO_UNICODE, error);
    }();
    if (text::is_ascii(host) && !text::contains(host, "xn--"))
        return std::string(host);
    std::string result;
    icu::StringByteSink<std::string> sink(&result);
    icu::IDNAInfo problems;
    UErrorCode error = U_ZERO_ERROR;
    if (names)
        names->nameToUnicodeUTF8({host.data(), int32_t(host.size())}, sink, problems, error);
    return names && U_SUCCESS(error) ? result : std::string(host);
}

std::string address_of_page(std::string_view shown_under)
{
    for (std::string_view const scheme : {"view-source:", "ephy-reader:", "ephy-source:"}) {
        if (shown_under.starts_with(scheme))
            return std::string(shown_under.substr(scheme.size()));
    }
    constexpr std::string_view PAGE = "url=";
    size_t const at = shown_under.find(PAGE);
    if (at == shown_under.npos || !text::starts_with_any(shown_under, {"about:reader?", "chrome-distiller:", "read:"}))
        return std::string(shown_under);
    return percent_decoded(up_to_any(shown_under.substr(at + PAGE.size()), "&"));
}

// "de-wikipedia--x-org.translate.goog" shows "de.wikipedia-x.org".
static constexpr std::string_view SHOW_OTHERS[] = {".translate.goog", ".cdn.ampproject.org"};
static std::string host_shown_by_name(std::string_view name)
{
    constexpr std::string_view DASH = "\n";
    std::string const parts = text::replace_all(text::replace_all(name, "--", DASH), "-", ".");
    return text::replace_all(parts, DASH, "-");
}

std::vector<std::string> hosts_shown_by(std::string_view address)
{
    std::vector<std::string> hosts;
    std::string const host = url_host(address).value_or("");
    std::string_view const own = text::trim_end_chars(host, "."); // "example.org." is the same machine
    if (own.empty())
        return hosts;
    hosts.push_back(readable_host(own));
    for (std::string_view const ending : SHOW_OTHERS) {
        if (own.ends_with(ending))
            hosts.push_back(readable_host(host_shown_by_name(own.substr(0, own.size() - ending.size()))));
    }

    size_t const scheme = address.find("://");
    size_t const rest = address.find_first_of("/?#", scheme == address.npos ? 0 : scheme + 3);
    std::string const decoded = percent_decoded(percent_decoded(rest == address.npos ? "" : address.substr(rest)));
    for (std::string_view const value :
        text::runs_of(decoded, [](char32_t c) { return c != '&' && c != '=' && c != '?'; })) {
        size_t const inner = value.find("://");
        std::string_view const shown = inner == value.npos ? value : value.substr(inner + 3);
        std::string_view const name = up_to_any(shown, "/?#:");
        if (is_host_name(text::ascii_lower(name)))
            hosts.push_back(readable_host(url_host(name).value_or("")));
    }
    return hosts;
}

std::string words_in_address(std::string_view address)
{
    static constexpr std::string_view LED_BY[] = {"utm_", "ref=", "referrer=", "referer="};
    size_t const scheme = address.find("://");
    if (scheme == address.npos || address.starts_with("file:"))
        return {};
    std::string const host = readable_host(url_host(address).value_or(""));
    std::string said = host.substr(0, host.rfind('.')); // what many end with says nothing
    size_t const rest = std::min(address.find_first_of("/?#", scheme + 3), address.size());
    for (std::string_view const part :
        text::runs_of(address.substr(rest), [](char32_t c) { return c != '?' && c != '&' && c != '#' && c != '/'; })) {
        if (text::starts_with_any(part, LED_BY))
            continue;
        std::string const decoded = percent_decoded(text::replace_all(part, "+", " "));
        for (std::string_view const word : text::words(decoded)) {
            if (!std::ranges::any_of(text::alphanumeric_runs(word), is_random))
                (said += word.data() == decoded.data() ? '/' : ' ') += word;
        }
    }
    return said;
}

std::optional<std::filesystem::path> path_from_file_url(std::string_view url)
{
    url = text::trim(url);
    for (std::string_view const beginning : {"file://localhost/", "file:///"}) {
        if (!url.starts_with(beginning))
            continue;
        std::string const path = percent_decoded(url.substr(beginning.size() - 1)); // with its slash
        if (path.size() < 2 || text::contains(path, '\0'))
            return std::nullopt;
        if (path.size() > 2 && text::is_ascii_letter(path[1]) && path[2] == ':')
            return std::string {text::ascii_upper(path[1]), ':'} + text::replace_all(path.substr(3), "/", "\\");
        return path;
    }
    return std::nullopt;
}

std::optional<std::string> normalize_browser_url(std::string_view text)
{
    std::string_view const address = text::trim(text);
    if (address.empty() || address.size() > LONGEST_ADDRESS || text::words(address).size() != 1)
        return std::nullopt;
    std::string const lowered = text::ascii_lower(address);
    if (is_one_of(lowered, EMPTY_PAGES))
        return std::nullopt;
    if (is_url_blocked(address)) {
        ++BLOCKED_EVENTS_TOTAL;
        return std::nullopt;
    }
    if (text::starts_with_any(lowered, {"http://", "https://", "file://"}))
        return redact_secrets(without_user(address));

    std::string_view const host = up_to_any(lowered, "/?#");
    if (!is_this_machine(host) && !is_host_name(up_to_any(host, ":")))
        return std::nullopt;
    std::string const scheme = text::starts_with_any(lowered, {"localhost", "127.0.0.1"}) ? "http://" : "https://";
    return redact_secrets(scheme + std::string(address));
}

} // namespace vembra::rules
