#pragma once

#include "base/result.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vembra::records {
class RecordTable;
}
namespace vembra::storage {
class Storage;
}

namespace vembra::enterprise {

class Device;

// An organisation that this device was set up with before and that still has a say in where work goes.
struct EarlierOrganisation {
    std::string name;
    std::vector<std::string> claims; // sites, repositories and folders

    static records::RecordTable const& record();
};

// What a user should know of the organisation that this device belongs to.
struct OrganisationOverview {
    std::string name;
    std::vector<std::string> own_sites; // work there goes into the organisation's vaults
    std::vector<std::string> own_repositories; // "github.com/acme"
    std::vector<std::string> own_folders;
    bool forbids_copying = false; // between its vaults and others
    bool forbids_clouds = false; // that would be asked about its work
    bool forbids_personal_vault = false; // to be the chosen one
    bool keeps_nothing_on_disk = false;
    bool is_closed = false; // its vaults can't be read for now
    int64_t last_heard_unix = 0; // 0: never
    std::vector<EarlierOrganisation> earlier;

    // What is real on this machine, as the organisation is told.
    bool is_managed = false;
    bool has_tpm_keys = false; // otherwise software seals them
    std::optional<std::string> why_no_tpm;
    bool is_disk_encrypted = false;

    static records::RecordTable const& record();
};

// What an organisation has had erased here.
struct OrganisationErasure {
    std::string id;
    int64_t at_ms = 0;
    bool is_of_everything = false; // and not only of some teams

    static records::RecordTable const& record();
};
Result<std::optional<OrganisationErasure>> last_erasure(storage::Storage&);

// Nothing on a device without one.
Result<std::optional<OrganisationOverview>> organisation_overview(storage::Storage&, Device const&);

} // namespace vembra::enterprise
