#pragma once

#include "base/result.h"
#include "records/record.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// An organisation's order to erase its data from a device, and the device's signed answer.
namespace vembra::protocol {

struct ShredMode {
    enum class Kind : uint8_t {
        ImmediateShred,
        LegalHoldQuiesceAndShred, // what is there goes to the organisation's archive first
        EmergencyOverrideSkipFlush, // without that, when a security administrator has signed for it
    };
    Kind kind = Kind::ImmediateShred;
    std::string worm_upload_presigned_url; // of LegalHoldQuiesceAndShred
    uint16_t flush_timeout_secs = 0;
    std::string admin_approval_sig_hex; // of EmergencyOverrideSkipFlush

    bool operator==(ShredMode const&) const = default;
};

// All that the organisation has here, or only some of its team spaces.
struct ShredScope {
    std::optional<std::vector<std::string>> spaces;

    bool operator==(ShredScope const&) const = default;
};

void write_value(json::Writer&, ShredMode const&);
Result<void> read_value(json::Reader&, ShredMode&);
void write_value(json::Writer&, ShredScope const&);
Result<void> read_value(json::Reader&, ShredScope&);

struct RemoteShredCommand {
    std::string command_id;
    std::string tenant_id;
    std::string target_user_id;
    std::optional<std::string> target_device_id; // without one, each device of that user
    ShredMode mode;
    ShredScope scope;
    std::string reason;
    int64_t issued_at_unix = 0;
    std::string ed25519_sig_hex;

    static records::RecordTable const& record();

    std::string signed_text() const;
    // Whether this authority has signed it. Says nothing about whom it is meant for.
    Result<void> verify(std::string_view authority_key_hex) const;
};

struct ShredReceipt {
    std::string command_id;
    std::string tenant_id;
    std::string target_user_id;
    std::string device_id;
    std::vector<std::string> wiped_vault_ids;
    uint64_t wiped_files_count = 0;
    bool personal_vault_intact = true;
    int64_t completed_at_unix = 0;
    std::string receipt_blake3_hex; // of the payload while this is empty
    std::string device_pubkey_hex;
    std::string ed25519_sig_hex; // of the payload that holds the hash

    static records::RecordTable const& record();

    std::string signing_payload() const;
};

} // namespace vembra::protocol

namespace vembra::records {
// Neither travels to the page.
template <> struct ScriptType<protocol::ShredMode> {
    static std::string of(std::vector<RecordTable const*>&) { return "unknown"; }
};
template <> struct ScriptType<protocol::ShredScope> {
    static std::string of(std::vector<RecordTable const*>&) { return "unknown"; }
};
} // namespace vembra::records
