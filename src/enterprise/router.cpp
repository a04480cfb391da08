#include "enterprise/router.h"

#include "base/lists.h"
#include "base/text.h"
#include "enterprise/local_policy.h"
#include "net/url.h"
#include "platform/data_folders.h"
#include "records/record.h"
#include "storage/program/enterprise_state.h"
#include "storage/storage.h"

#include <algorithm>
#include <filesystem>
#include <libpsl.h>

namespace vembra::enterprise::router {

using records::field;
using records::RecordTable;

RecordTable const& PolicyHostEntry::record()
{
    using E = PolicyHostEntry;
    static RecordTable const table("PolicyHostEntry", "", {field(&E::host, "host"), field(&E::space_id, "space_id")});
    return table;
}

RecordTable const& PolicyGitEntry::record()
{
    using E = PolicyGitEntry;
    static RecordTable const table("PolicyGitEntry", "",
        {field(&E::host, "host"), field(&E::org_slug, "org_slug"), field(&E::space_id, "space_id")});
    return table;
}

RecordTable const& PolicyPathEntry::record()
{
    using E = PolicyPathEntry;
    static RecordTable const table("PolicyPathEntry", "", {field(&E::path, "path"), field(&E::space_id, "space_id")});
    return table;
}

namespace {
std::string_view without_all(std::string_view text, std::string_view prefix)
{
    while (text.starts_with(prefix))
        text.remove_prefix(prefix.size());
    return text;
}

std::optional<std::string> normalize_host(std::string_view text)
{
    text = without_all(without_all(text::trim(text), "@"), "*.");
    std::string const host = text::ascii_lower(text::trim_end_chars(text, "/"));
    if (host.empty())
        return std::nullopt;
    auto url = net::parse_url("https://" + host);
    std::string name = url && !url->host.empty() ? std::move(url->host) : host;
    if (text::contains(name, ".") && psl_is_public_suffix(psl_builtin(), name.c_str()))
        return std::nullopt; // "co.uk" is nobody's
    return name;
}

std::string owner_name(std::string_view text)
{
    while (text.ends_with(".git"))
        text.remove_suffix(4);
    return text::ascii_lower(text::trim_end_chars(text, "*"));
}

// The host and the owner, in any of the forms that git and people write: "https://host/owner/name.git",
// "git@host:owner/name", "host/owner".
std::optional<PolicyGitEntry> normalize_git_origin(std::string_view text)
{
    text = text::trim(text);
    PolicyGitEntry origin;
    std::string path;
    if (auto url = net::parse_url(std::string(text))) {
        origin.host = std::move(url->host);
        path = std::move(url->path);
    } else {
        size_t const host_end = std::min(text.find_first_of(":/"), text.size());
        std::string_view const host = text.substr(0, host_end);
        origin.host = text::ascii_lower(text::trim(host.substr(host.rfind('@') + 1)));
        path = text.substr(host_end);
    }
    std::string_view const owner = text::trim_start_chars(path, ":/");
    origin.org_slug = owner_name(owner.substr(0, owner.find_first_of(":/")));
    return origin.host.empty() || origin.org_slug.empty() ? std::nullopt : std::optional(std::move(origin));
}

std::vector<std::string_view> parts_of_path(std::string_view path)
{
    auto parts = text::runs_of(path, [](char32_t c) { return c != '/' && c != '\\'; });
    std::erase(parts, ".");
    return parts;
}

// Folders that this machine doesn't have keep the form that the policy gave them, which may be another system's.
std::optional<std::string> normalize_workspace_path(std::string_view text)
{
    text = text::trim(text);
    std::error_code error;
    if (auto const real = std::filesystem::canonical(text, error); !error)
        return text::repaired(real.native());
    text = without_all(text, R"(\\?\)");
    std::vector<std::string_view> parts;
    for (std::string_view part : parts_of_path(text)) {
        if (part != "..") {
            parts.push_back(part);
            continue;
        }
        if (parts.empty() || (parts.size() == 1 && text::contains(parts[0], ':')))
            return std::nullopt;
        parts.pop_back();
    }
    return parts.empty() ? std::nullopt : std::optional(text::join(parts, "/"));
}

bool is_within(std::string_view folder, std::string_view path)
{
    std::vector<std::string_view> const outer = parts_of_path(folder), inner = parts_of_path(path);
    return outer.size() <= inner.size()
        && std::equal(outer.begin(), outer.end(), inner.begin(), text::equals_ignoring_ascii_case);
}

// Such a folder is the user's own, whoever else has something in it.
bool holds_whole_home(std::string_view folder)
{
    auto const home = platform::home_folder();
    auto const path = home ? normalize_workspace_path(home->native()) : std::nullopt;
    return path && is_within(folder, *path);
}

// Of a policy: "." and the like would be wherever this program was started.
std::optional<std::string> normalize_prefix(std::string_view text)
{
    text = text::trim(text);
    bool const is_whole = text.starts_with('/') || text.starts_with('\\') || (text.size() > 1 && text[1] == ':');
    auto path = is_whole ? normalize_workspace_path(text) : std::nullopt;
    return path && !holds_whole_home(*path) ? std::move(path) : std::nullopt;
}

// The entries of a policy document. One that can't be read is left out, as if it weren't there.
bool normalize(PolicyHostEntry& entry)
{
    entry.host = normalize_host(entry.host).value_or("");
    return !entry.host.empty();
}

bool normalize(PolicyGitEntry& entry)
{
    entry.host = text::ascii_lower(text::trim(entry.host));
    entry.org_slug = text::ascii_lower(text::trim(entry.org_slug));
    return !entry.host.empty() && !entry.org_slug.empty();
}

bool normalize(PolicyPathEntry& entry)
{
    entry.path = normalize_prefix(entry.path).value_or("");
    return !entry.path.empty();
}

template <typename Entry> Result<Entry> read_entry(std::string_view json)
{
    return records::deserialize<Entry>(json);
}

template <> Result<PolicyHostEntry> read_entry(std::string_view json)
{
    if (json.starts_with('"')) // the host alone
        return PolicyHostEntry {TRY(records::deserialize<std::string>(json)), std::nullopt};
    return records::deserialize<PolicyHostEntry>(json);
}

// A list without a single good entry changes nothing: the organisation never means "nothing is ours".
template <typename Entry> Result<void> read_entries(json::Reader& reader, std::vector<Entry>& entries)
{
    std::vector<Entry> read;
    TRY(reader.array([&]() -> Result<void> {
        auto entry = read_entry<Entry>(TRY(reader.raw()));
        if (!entry || !normalize(*entry))
            return {};
        if (entry->space_id)
            entry->space_id = std::string(text::trim(*entry->space_id));
        if (entry->space_id == "")
            entry->space_id.reset();
        read.push_back(std::move(*entry));
        return {};
    }));
    if (!read.empty())
        entries = std::move(read);
    return {};
}

// A member of another type than expected counts as missing.
Result<void> apply_document(VaultRouterConfig& config, std::string_view document)
{
    using Kind = json::Reader::Kind;
    json::Reader reader(document);
    std::optional<bool> blocks;
    TRY(reader.object([&](std::string_view key) -> Result<void> {
        Kind const kind = reader.peek();
        if (key == "complianceMode" && kind == Kind::String)
            return reader.read(config.compliance_mode);
        if (key == "exactAllowedHosts" && kind == Kind::Array)
            return read_entries(reader, config.exact_allowed_hosts);
        if (key == "exactGitOrigins" && kind == Kind::Array)
            return read_entries(reader, config.exact_git_origins);
        if (key == "workspacePrefixes" && kind == Kind::Array)
            return read_entries(reader, config.workspace_prefixes);
        if (key == "blockCrossVaultClipboardAndOcr" && kind == Kind::Boolean)
            return reader.read(blocks.emplace());
        if (key == "defaultAmbiguousRouting" && kind == Kind::String) {
            config.quarantine_ambiguous = text::equals_ignoring_ascii_case(TRY(reader.text()), "quarantine");
            return {};
        }
        return reader.skip();
    }));
    TRY(reader.finish());
    static constexpr std::string_view STRICT_MODES[] = {"HipaaStrict", "Soc2Strict", "Soc2Audit", "GdprStrict"};
    if (blocks)
        config.block_cross_vault_clipboard_and_ocr = *blocks;
    else if (is_one_of(config.compliance_mode, STRICT_MODES))
        config.block_cross_vault_clipboard_and_ocr = true;
    return {};
}

template <typename Entry> VaultId vault_of(VaultRouterConfig const& config, Entry const& entry)
{
    return VaultId(entry.space_id ? "space:" + *entry.space_id : "org:" + config.tenant_id);
}

std::optional<VaultId> route_by_origin(VaultRouterConfig const& config, std::string_view git_origin)
{
    auto const origin = normalize_git_origin(git_origin);
    for (PolicyGitEntry const& entry : config.exact_git_origins) {
        if (origin && entry.host == origin->host && entry.org_slug == origin->org_slug)
            return vault_of(config, entry);
    }
    return std::nullopt;
}

std::optional<VaultId> route_by_path(VaultRouterConfig const& config, std::string_view workspace_path)
{
    auto const path = normalize_workspace_path(workspace_path);
    for (PolicyPathEntry const& entry : config.workspace_prefixes) {
        if (path && is_within(entry.path, *path))
            return vault_of(config, entry);
    }
    return std::nullopt;
}

std::optional<VaultId> route_by_url(VaultRouterConfig const& config, net::Url const& url)
{
    if (url.scheme != "http" && url.scheme != "https")
        return std::nullopt;
    for (PolicyHostEntry const& entry : config.exact_allowed_hosts) {
        // A single word is a machine of the organisation's own network: "com" isn't all that ends so.
        if (text::contains(entry.host, ".") ? url.is_on(entry.host) : url.host == entry.host)
            return vault_of(config, entry);
    }
    return std::nullopt;
}

// Mail of the organisation is also read on sites that everybody uses, and then only the title tells.
bool is_consumer_mail(std::string_view host)
{
    static constexpr std::string_view HOSTS[] = {
        "mail.google.com", "gmail.com", "outlook.live.com", "mail.yahoo.com", "mail.proton.me", "proton.me"};
    return is_one_of(host, HOSTS);
}

// A single word in a title is no address: notes on a wiki aren't the machine "wiki".
bool names_a_host(VaultRouterConfig const& config, std::string_view title)
{
    std::string const lower = text::lower(title);
    return std::ranges::any_of(config.exact_allowed_hosts, [&](PolicyHostEntry const& entry) {
        return text::contains(entry.host, ".") && text::contains(lower, entry.host);
    });
}
} // namespace

VaultRouterConfig VaultRouterConfig::from_manifest(storage::OrgPolicyManifest const& manifest)
{
    VaultRouterConfig config;
    config.tenant_id = text::trim(manifest.tenant_id);
    for (std::string const& domain : manifest.allowed_domains) {
        if (auto host = normalize_host(domain))
            config.exact_allowed_hosts.push_back({std::move(*host), std::nullopt});
    }
    for (std::string const& pattern : manifest.restricted_repo_patterns) {
        if (auto origin = normalize_git_origin(pattern))
            config.exact_git_origins.push_back(std::move(*origin));
    }
    for (std::string const& prefix : manifest.restricted_path_prefixes) {
        if (auto path = normalize_prefix(prefix))
            config.workspace_prefixes.push_back({std::move(*path), std::nullopt});
    }
    config.compliance_mode = manifest.enforce_hipaa ? "HipaaStrict"
        : manifest.enforce_soc2                     ? "Soc2Strict"
        : manifest.enforce_gdpr                     ? "GdprStrict"
                                                    : "Standard";
    config.block_cross_vault_clipboard_and_ocr = config.compliance_mode != "Standard";
    return config;
}

// A policy decides about its own organisation's vaults.
static Result<void> leave_spaces_of_others(storage::Storage& storage, VaultRouterConfig& config)
{
    auto const others = TRY(storage.read_system(
        [&](storage::Connection& system) { return storage::list_vaults_of_others(system, config.tenant_id); }));
    auto const is_others = [&](auto const& entry) { return is_one_of(vault_of(config, entry), others); };
    std::erase_if(config.exact_allowed_hosts, is_others);
    std::erase_if(config.exact_git_origins, is_others);
    std::erase_if(config.workspace_prefixes, is_others);
    return {};
}

Result<std::vector<VaultRouterConfig>> VaultRouterConfig::load_all(storage::Storage& storage, Clock const& clock)
{
    std::vector<VaultRouterConfig> joined, all;
    for (storage::OrgPolicyManifest const& manifest : TRY(storage.read_system(storage::list_org_policy_manifests)))
        joined.push_back(from_manifest(manifest));
    for (LocalPolicy const& policy : TRY(load_local_policies(storage, clock))) {
        VaultRouterConfig config {.tenant_id = std::string(text::trim(policy.tenant_id))};
        auto const manifest = std::ranges::find(joined, config.tenant_id, &VaultRouterConfig::tenant_id);
        if (manifest != joined.end()) {
            config = std::move(*manifest);
            joined.erase(manifest);
        }
        VaultRouterConfig changed = config;
        all.push_back(apply_document(changed, policy.document) ? changed : config); // one that isn't JSON says nothing
        TRY(leave_spaces_of_others(storage, all.back()));
    }
    std::ranges::move(joined, std::back_inserter(all));
    return all;
}

VaultId route_capture(VaultRouterConfig const& config, Capture const& capture)
{
    if (text::trim(config.tenant_id).empty())
        return VaultId::personal();
    // Whoever keeps the settings of their home folder in a repository has more there than that.
    bool const is_at_home = capture.workspace_path && holds_whole_home(*capture.workspace_path);
    if (auto const vault =
            capture.git_origin && !is_at_home ? route_by_origin(config, *capture.git_origin) : std::nullopt)
        return *vault;
    if (auto const vault = capture.workspace_path ? route_by_path(config, *capture.workspace_path) : std::nullopt)
        return *vault;
    std::string const address(text::trim(capture.url.value_or("")));
    std::optional<net::Url> const url = net::parse_url(address);
    if (auto const vault = url ? route_by_url(config, *url) : std::nullopt)
        return *vault;
    // What lies in a folder of the user's own is the user's, whatever it is called.
    bool const is_ambiguous = (address.empty() && !capture.workspace_path) || (url && is_consumer_mail(url->host));
    if (config.quarantine_ambiguous && is_ambiguous && names_a_host(config, capture.title))
        return VaultId("quarantine");
    return VaultId::personal();
}

Route find_route(std::vector<VaultRouterConfig> const& all, Capture const& capture)
{
    Route found;
    for (VaultRouterConfig const& config : all) {
        VaultId const vault = route_capture(config, capture);
        if (vault.is_isolated())
            return {vault, config};
        if (found.vault.is_personal() && !vault.is_personal())
            found = {vault, config};
    }
    return found;
}

VaultId vault_of_own_work(VaultId const& active)
{
    return active.is_isolated() ? VaultId::personal() : active;
}

// The members of a team get what one of them keeps in its space. Nobody has kept there what a policy claims for it, so
// that goes to the organisation's common vault, which stays on this device.
static VaultId place_of(Route const& route)
{
    return route.vault.is_space() ? VaultId("org:" + route.by.tenant_id) : route.vault;
}

Result<VaultId> vault_for(storage::Storage& storage, Clock const& clock, VaultId const& active, Capture capture,
    std::optional<std::string> const& file)
{
    if (!active.is_personal())
        return active;
    auto const all = TRY(VaultRouterConfig::load_all(storage, clock));
    VaultId const vault = place_of(find_route(all, capture));
    if (vault.is_isolated() || !file)
        return vault;
    capture.workspace_path = file;
    capture.git_origin.reset(); // it has had its say
    return place_of(find_route(all, capture));
}

} // namespace vembra::enterprise::router
