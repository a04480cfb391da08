#include "commands/user_keys.h"

#include "base/lists.h"
#include "base/text.h"
#include "commands/registry.h"
#include "daemon/runtime/runtime_state.h"
#include "llm/settings.h"
#include "storage/program/audit_log.h"
#include "storage/program/settings.h"
#include "storage/vaults/protected_settings.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::commands {

namespace {
struct Provider {
    std::string_view id;
    std::string_view second_spelling;
    bool llm::LlmSettings::*has_key; // tells the user interface
};
constexpr Provider PROVIDERS[] = {
    {"openai", "open_ai", &llm::LlmSettings::has_openai_key},
    {"anthropic", "claude", &llm::LlmSettings::has_claude_key},
    {"gemini", "gemini", &llm::LlmSettings::has_gemini_key},
    {"groq", "groq", nullptr},
    {"openrouter", "open_router", nullptr},
    {"custom", "custom", nullptr},
};

std::string about_setting(std::string_view provider)
{
    return fmt::format("byok_meta_v1:{}", provider);
}
} // namespace

struct ByokCredentialInput {
    std::string provider;
    std::string api_key;
    std::optional<std::string> label;
    std::optional<std::string> base_url;

    ByokCredentialInput() = default;
    ByokCredentialInput(ByokCredentialInput&&) = default;
    ~ByokCredentialInput() { wipe(api_key); }

    static records::RecordTable const& record()
    {
        using I = ByokCredentialInput;
        using records::field;
        static records::RecordTable const table("ByokCredentialInput", "",
            {field(&I::provider, "provider"), field(&I::api_key, "api_key"), field(&I::label, "label"),
                field(&I::base_url, "base_url")});
        return table;
    }
};

// What may be shown of a stored key.
struct StoredByokMetadata {
    std::optional<std::string> label;
    std::string masked_last4;
    std::optional<std::string> base_url;
    int64_t updated_at_ms = 0;

    static records::RecordTable const& record()
    {
        using M = StoredByokMetadata;
        using records::field;
        static records::RecordTable const table("StoredByokMetadata", "",
            {field(&M::label, "label"), field(&M::masked_last4, "masked_last4"), field(&M::base_url, "base_url"),
                field(&M::updated_at_ms, "updated_at_ms")});
        return table;
    }
};

struct ByokProviderStatus {
    std::string provider;
    std::optional<std::string> label;
    std::optional<std::string> masked_last4;
    bool configured = false;
    std::optional<std::string> base_url;
    std::optional<int64_t> updated_at_ms;

    static records::RecordTable const& record()
    {
        using S = ByokProviderStatus;
        using records::field;
        static records::RecordTable const table("ByokProviderStatus", "",
            {field(&S::provider, "provider"), field(&S::label, "label"), field(&S::masked_last4, "masked_last4"),
                field(&S::configured, "configured"), field(&S::base_url, "base_url"),
                field(&S::updated_at_ms, "updated_at_ms")});
        return table;
    }
};

namespace {
using Statuses = std::vector<ByokProviderStatus>;

Result<Provider const*> normalize_byok_provider(std::string_view text)
{
    std::string const name = text::lower(text::trim(text));
    auto const* const known = std::ranges::find_if(PROVIDERS, [&](Provider const& one) {
        return is_one_of(name, {one.id, one.second_spelling});
    });
    if (known == std::end(PROVIDERS))
        return fail(ErrorCode::Invalid, fmt::format("Unsupported BYOK provider '{}'", name));
    return known;
}

std::string masked_ending(std::string_view key)
{
    constexpr size_t SHOWN = 4;
    size_t const characters = text::char_len(key);
    return characters < SHOWN ? "****" : std::string(key.substr(text::first_chars(key, characters - SHOWN).size()));
}

std::optional<std::string> if_any(std::optional<std::string> const& text)
{
    std::string_view const trimmed = text ? text::trim(*text) : std::string_view();
    return trimmed.empty() ? std::nullopt : std::optional<std::string>(trimmed);
}

Result<Statuses> list_byok_provider_statuses(storage::Storage& storage)
{
    Statuses statuses;
    for (Provider const& provider : PROVIDERS) {
        auto const secret = storage::get_setting(storage, llm::user_key_setting(provider.id));
        if (!secret)
            return fail(
                secret.error().prefixed(fmt::format("Failed to inspect BYOK secret status for '{}': ", provider.id)));
        ByokProviderStatus status {.provider = std::string(provider.id)};
        status.configured = *secret && !text::trim(**secret).empty();
        auto const stored = storage::get_setting(storage, about_setting(provider.id));
        auto about = records::deserialize<StoredByokMetadata>(stored && *stored ? **stored : "");
        if (status.configured && about) {
            status.label = std::move(about->label);
            status.masked_last4 = std::move(about->masked_last4);
            status.base_url = std::move(about->base_url);
            status.updated_at_ms = about->updated_at_ms;
        }
        statuses.push_back(std::move(status));
    }
    return statuses;
}

// After a change: the settings know of it, the audit log tells of it, and the user interface hears of it.
Result<Statuses> tell_of_change(Context const& context, std::string_view event, std::string const& summary)
{
    storage::Storage& storage = context.daemon.storage();
    Statuses statuses = TRY(list_byok_provider_statuses(storage));
    llm::LlmSettings settings = TRY(llm::load_llm_settings_or_default(storage));
    for (size_t i = 0; i < std::size(PROVIDERS); ++i) {
        if (PROVIDERS[i].has_key)
            settings.*PROVIDERS[i].has_key = statuses[i].configured;
    }
    TRY(llm::save_llm_settings(storage, settings));
    storage::note_audit_event(storage, context.daemon.active_vault_id(), event, summary);
    context.emit("byok-status-changed", statuses);
    context.emit("llm-settings-changed", settings);
    return statuses;
}

Result<void> store_key(
    storage::Storage& storage, Provider const& provider, ByokCredentialInput const& input, int64_t now_ms)
{
    std::string_view const key = text::trim(input.api_key);
    if (key.empty())
        return fail(ErrorCode::Invalid, fmt::format("API key for provider '{}' cannot be empty", provider.id));
    StoredByokMetadata const about {if_any(input.label), masked_ending(key), if_any(input.base_url), now_ms};
    if (auto const stored = storage::set_protected_setting(storage, llm::user_key_setting(provider.id), bytes_of(key));
        !stored)
        return fail(stored.error().prefixed(fmt::format("Failed to store encrypted BYOK key for '{}': ", provider.id)));
    if (auto const stored = storage::set_setting(storage, about_setting(provider.id), records::serialize(about));
        !stored)
        return fail(stored.error().prefixed(fmt::format("Failed to store BYOK metadata for '{}': ", provider.id)));
    return {};
}

Result<Statuses> save_byok_credentials(Context const& context, std::vector<ByokCredentialInput> credentials)
{
    if (credentials.empty())
        return fail(ErrorCode::Invalid, "No BYOK credentials provided");
    int64_t const now_ms = context.daemon.clock().now_ms();
    std::vector<std::string_view> saved;
    for (ByokCredentialInput const& credential : credentials) {
        Provider const* const provider = TRY(normalize_byok_provider(credential.provider));
        TRY(store_key(context.daemon.storage(), *provider, credential, now_ms));
        saved.push_back(provider->id);
    }
    return tell_of_change(context, "BYOK_CREDENTIAL_SAVED",
        "Stored hardware-sealed BYOK credential(s) for provider(s): " + text::join(saved, ", "));
}

Result<Statuses> delete_byok_credential(Context const& context, std::string name)
{
    storage::Storage& storage = context.daemon.storage();
    std::string_view const provider = TRY(normalize_byok_provider(name))->id;
    for (auto const& [setting, what] :
        {std::pair(llm::user_key_setting(provider), "secret"), std::pair(about_setting(provider), "metadata")}) {
        if (auto const deleted = storage::set_setting(storage, setting, ""); !deleted)
            return fail(deleted.error().prefixed(fmt::format("Failed to delete BYOK {} for '{}': ", what, provider)));
    }
    return tell_of_change(context, "BYOK_CREDENTIAL_DELETED",
        fmt::format("Deleted hardware-sealed BYOK credential for provider '{}'", provider));
}

Result<Statuses> get_byok_provider_status(Context const& context)
{
    return list_byok_provider_statuses(context.daemon.storage());
}
} // namespace

void add_user_key_commands(CommandRegistry& commands)
{
    commands.add("save_byok_credentials", "Save BYOK credentials", {"credentials"}, save_byok_credentials);
    commands.add("delete_byok_credential", "Delete BYOK credential", {"provider"}, delete_byok_credential);
    commands.add("get_byok_provider_status", "BYOK status", {}, get_byok_provider_status);
}

} // namespace vembra::commands
