#pragma once

#include "auth/manager.h"
#include "records/record.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// What the user has told about themselves. It lies here, and at the account portal for who has signed in there.
namespace vembra::auth::portal {

struct UserPersonalProfile {
    std::string full_name;
    std::string role;
    std::string company;
    std::vector<std::string> primary_goals;
    std::string timezone;
    int64_t updated_at_ms = 0;
    bool synced_to_portal = false;

    static records::RecordTable const& record();
};

Result<UserPersonalProfile> load_personal_profile(storage::Storage&); // an empty one before any was stored
Result<UserPersonalProfile> save_personal_profile(manager::AuthManager&, UserPersonalProfile);

// What the portal knows of the user.
struct PortalReturnedProfile {
    std::optional<std::string> full_name;
    std::optional<std::string> company;
    std::optional<std::string> role;
    std::optional<std::string> primary_goal; // several with commas between them
    std::optional<std::string> timezone;

    static records::RecordTable const& record();
};
// Fills what the user has left empty.
void seed_personal_profile(
    manager::AuthManager&, std::optional<PortalReturnedProfile> const&, std::optional<std::string> const& display_name);

// How the first start went.
struct WelcomeOnboardingStatus {
    bool completed = false;
    std::optional<std::string> mode;
    bool skipped_profile = false;
    std::optional<int64_t> completed_at_ms;

    static records::RecordTable const& record();
};
Result<WelcomeOnboardingStatus> load_welcome_onboarding(storage::Storage&);
Result<WelcomeOnboardingStatus> complete_welcome_onboarding(
    storage::Storage&, std::string_view mode, bool skipped_profile, int64_t now_ms);

// Blanks the profile and the record of the first start.
Result<void> forget_local_user(storage::Storage&);

} // namespace vembra::auth::portal
