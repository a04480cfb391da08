#pragma once

#include "base/secret_bytes.h"
#include "records/segment_payload.h"

// The encrypted archive in which records go to other devices and into backups. Only the vault's key opens it.
namespace vembra::protocol::vbz {

using records::VbzPayload;

// What an archive is, whatever text it holds. Opening one gives ErrorCode::Locked when the key isn't its own or a byte
// was changed.
struct SealedText {
    Bytes archive;
    std::string blake3; // of the text
    uint64_t compressed_size = 0;
};
Result<SealedText> seal_text(std::string_view, SecretBytes const& key, int zstd_level);
Result<Bytes> open_text(ByteView archive, SecretBytes const& key);

struct EncodedBundle {
    Bytes archive;
    std::string payload_blake3; // of the payload as JSON
    uint64_t payload_size = 0;
    uint64_t compressed_size = 0;
    float compression_ratio = 1;
};

// A payload that no reader would take back is refused.
Result<EncodedBundle> encode_bundle(VbzPayload const&, SecretBytes const& vault_key, int zstd_level);
Result<VbzPayload> decode_bundle(ByteView archive, SecretBytes const& vault_key);

} // namespace vembra::protocol::vbz
