#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "records/vault_id.h"
#include "vector/hnsw_index.h"

#include <filesystem>
#include <optional>
#include <string>

namespace vembra::vector {

// A graph and its rows on disk, so that the next start of either program needn't read all vectors and link them again:
// sealed with the vault's key, with a small file beside it that tells what it was made from. Whatever is wrong with the
// two, a new graph is made.
struct SnapshotPlace {
    std::filesystem::path snapshot;
    std::filesystem::path meta;
    std::filesystem::path unsealed; // where early versions left one in the clear
    std::string owner; // the vault, the length, the model, and how rows are counted; no other owner's file opens
    size_t dims;

    SnapshotPlace(VaultId const&, size_t dims, std::string_view model, int64_t schema_version,
        std::filesystem::path const& cache_folder, std::filesystem::path const& vaults_folder);
};

std::optional<LinkedRows> load_snapshot(SnapshotPlace const&, SecretBytes const& key);
Result<void> save_snapshot(SnapshotPlace const&, LinkedRows const&, SecretBytes const& key);
// Of all models and lengths. What can't be removed now is replaced or found useless later.
void remove_snapshots(
    VaultId const&, std::filesystem::path const& cache_folder, std::filesystem::path const& vaults_folder);

// The content before it is sealed.
Bytes encode_graph(LinkedRows const&);
Result<LinkedRows> decode_graph(ByteView);

} // namespace vembra::vector
