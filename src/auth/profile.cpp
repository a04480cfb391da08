#include "auth/profile.h"

#include "base/log.h"
#include "base/text.h"
#include "net/account_portal.h"
#include "storage/databases/connection.h"
#include "storage/program/settings.h"
#include "storage/storage.h"

#include <algorithm>

namespace vembra::auth::portal {

using records::field;
using records::RecordTable;

static constexpr std::string_view TARGET = "vembra_core::auth";
static constexpr std::string_view PROFILE = "user_personal_profile_json";
static constexpr std::string_view ONBOARDING = "welcome_onboarding_v1";

RecordTable const& UserPersonalProfile::record()
{
    using U = UserPersonalProfile;
    static RecordTable const table("UserPersonalProfile", "",
        {
            field(&U::full_name, "full_name"),
            field(&U::role, "role"),
            field(&U::company, "company"),
            field(&U::primary_goals, "primary_goals"),
            field(&U::timezone, "timezone"),
            field(&U::updated_at_ms, "updated_at_ms").never_null(),
            field(&U::synced_to_portal, "synced_to_portal"),
        });
    return table;
}

RecordTable const& PortalReturnedProfile::record()
{
    using P = PortalReturnedProfile;
    static RecordTable const table("PortalReturnedProfile", "",
        {
            field(&P::full_name, "full_name"),
            field(&P::company, "company"),
            field(&P::role, "role"),
            field(&P::primary_goal, "primary_goal"),
            field(&P::timezone, "timezone"),
        });
    return table;
}

RecordTable const& WelcomeOnboardingStatus::record()
{
    using W = WelcomeOnboardingStatus;
    static RecordTable const table("WelcomeOnboardingStatus", "",
        {
            field(&W::completed, "completed"),
            field(&W::mode, "mode"),
            field(&W::skipped_profile, "skipped_profile"),
            field(&W::completed_at_ms, "completed_at_ms"),
        });
    return table;
}

// A record that lies in the settings as JSON; its default when the setting is blank. The texts begin its errors.
template <typename T>
static Result<T> load_setting(
    storage::Storage& storage, std::string_view key, std::string_view unreadable, std::string_view corrupt)
{
    auto const stored = storage::get_setting(storage, key);
    if (!stored)
        return fail(stored.error().prefixed(unreadable));
    if (text::trim(stored->value_or("")).empty())
        return T();
    auto value = records::deserialize<T>(**stored);
    if (!value)
        return fail(value.error().prefixed(corrupt));
    return value;
}

Result<UserPersonalProfile> load_personal_profile(storage::Storage& storage)
{
    return load_setting<UserPersonalProfile>(
        storage, PROFILE, "Failed to read personal profile: ", "Corrupt personal profile JSON: ");
}

static Result<void> store(storage::Storage& storage, UserPersonalProfile const& profile)
{
    auto const stored = storage::set_setting(storage, PROFILE, records::serialize(profile));
    return stored ? Result<void>() : fail(stored.error().prefixed("Failed to persist personal profile: "));
}

static std::vector<std::string> goals_of(std::vector<std::string_view> const& texts)
{
    std::vector<std::string> goals;
    for (std::string_view const goal : texts) {
        if (!text::trim(goal).empty())
            goals.emplace_back(text::trim(goal));
    }
    return goals;
}

// What the portal takes.
struct PortalProfilePatch {
    std::string full_name;
    std::string company;
    std::string role;
    std::string primary_goal;
    std::string timezone;

    static RecordTable const& record()
    {
        using P = PortalProfilePatch;
        static RecordTable const table("PortalProfilePatch", "",
            {
                field(&P::full_name, "full_name"),
                field(&P::company, "company"),
                field(&P::role, "role"),
                field(&P::primary_goal, "primary_goal"),
                field(&P::timezone, "timezone"),
            });
        return table;
    }
};

static bool send_to_portal(manager::AuthManager& manager, UserPersonalProfile const& profile, std::string_view session)
{
    std::string const portal = net::account_api_base_url(manager.endpoints());
    if (portal.empty())
        return false;
    auto const answer = manager.client().send({.url = portal + "/api/account/profile",
        .method = "PATCH",
        .headers = {{"Authorization", "Bearer " + std::string(session), true}, {"Content-Type", "application/json"}},
        .body = records::serialize(PortalProfilePatch {profile.full_name, profile.company, profile.role,
            text::join(profile.primary_goals, ", "), profile.timezone}),
        .time_limit = std::chrono::seconds(15)});
    if (!answer)
        log::warn(TARGET, "Personal profile sync to portal failed: {}", answer.error().message);
    else if (!answer->is_success())
        log::warn(TARGET, "Personal profile sync to portal returned non-success status: {}", answer->status);
    return answer && answer->is_success();
}

Result<UserPersonalProfile> save_personal_profile(manager::AuthManager& manager, UserPersonalProfile profile)
{
    storage::Storage& storage = manager.storage();
    for (std::string* const text : {&profile.full_name, &profile.role, &profile.company, &profile.timezone})
        *text = std::string(text::trim(*text));
    profile.primary_goals = goals_of({profile.primary_goals.begin(), profile.primary_goals.end()});
    profile.updated_at_ms = manager.clock().now_ms();
    profile.synced_to_portal = false;

    auto const account = manager::load_active_auth_account(storage);
    if (account && *account) {
        if (!profile.full_name.empty() && (*account)->display_name != profile.full_name) {
            if (auto const saved = manager::rename_account(storage, (*account)->account_id, profile.full_name); !saved)
                return fail(saved.error().prefixed("Failed to persist updated auth account display name: "));
        }
        if (auto const session = manager::load_portal_credential(storage, (*account)->account_id))
            profile.synced_to_portal = send_to_portal(manager, profile, text::trim(text_of(session->view())));
    }
    TRY(store(storage, profile));
    return profile;
}

void seed_personal_profile(manager::AuthManager& manager, std::optional<PortalReturnedProfile> const& known,
    std::optional<std::string> const& display_name)
{
    UserPersonalProfile profile = load_personal_profile(manager.storage()).value_or(UserPersonalProfile());
    bool is_changed = false;
    auto const fill = [&](std::string& own, std::optional<std::string> const& value) {
        std::string_view const text = text::trim(value ? *value : std::string_view());
        if (!own.empty() || text.empty())
            return;
        own = text;
        is_changed = true;
    };
    if (known) {
        fill(profile.full_name, known->full_name);
        fill(profile.company, known->company);
        fill(profile.role, known->role);
        fill(profile.timezone, known->timezone);
        auto goals = goals_of(text::split(known->primary_goal.value_or(""), ","));
        if (profile.primary_goals.empty() && !goals.empty()) {
            profile.primary_goals = std::move(goals);
            is_changed = true;
        }
        profile.synced_to_portal |= is_changed;
    } else {
        fill(profile.full_name, display_name);
    }
    if (!is_changed)
        return;
    profile.updated_at_ms = manager.clock().now_ms();
    if (auto const stored = store(manager.storage(), profile); !stored)
        log::warn(TARGET, "Failed to persist seeded portal personal profile: {}", stored.error().message);
}

Result<WelcomeOnboardingStatus> load_welcome_onboarding(storage::Storage& storage)
{
    return load_setting<WelcomeOnboardingStatus>(
        storage, ONBOARDING, "Failed to read welcome onboarding status: ", "Corrupt welcome onboarding JSON: ");
}

Result<WelcomeOnboardingStatus> complete_welcome_onboarding(
    storage::Storage& storage, std::string_view mode, bool skipped_profile, int64_t now_ms)
{
    WelcomeOnboardingStatus status {true, std::string(text::trim(mode)), skipped_profile, now_ms};
    if (auto const stored = storage::set_setting(storage, ONBOARDING, records::serialize(status)); !stored)
        return fail(stored.error().prefixed("Failed to persist welcome onboarding status: "));
    return status;
}

Result<void> forget_local_user(storage::Storage& storage)
{
    return storage.write_system([](storage::Connection& system) -> Result<void> {
        TRY(storage::set_setting(system, ONBOARDING, ""));
        return storage::set_setting(system, PROFILE, "");
    });
}

} // namespace vembra::auth::portal
