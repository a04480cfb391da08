#pragma once

#include "base/secret_bytes.h"
#include "records/segment_payload.h"

// The encrypted archive in which records go to other devices and into backups. Only the vault's key opens it.
namespace vembra::protocol::vbz {

using records::VbzPayload;

struct EncodedBundle {
    Bytes archive;
    std::string payload_blake3; // of the payload as JSON
    uint64_t payload_size = 0;
    uint64_t compressed_size = 0;
    float compression_ratio = 1;
};

// A payload that no reader would take back is refused.
Result<EncodedBundle> encode_bundle(VbzPayload const&, SecretBytes const& vault_key, int zstd_level);
// The error Locked when the key isn't the archive's, or a byte was changed.
Result<VbzPayload> decode_bundle(ByteView archive, SecretBytes const& vault_key);

} // namespace vembra::protocol::vbz
