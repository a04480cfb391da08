#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "records/vault_id.h"
#include "vector/hnsw_index.h"

#include <filesystem>
#include <optional>
#include <string>

namespace vembra::vector {

// A graph on disk, so that the next start of either program needn't make it again: sealed with the vault's key, with a
// small file beside it that names the rows it was made from. Whatever is wrong with the two, a new graph is made.
struct SnapshotPlace {
    std::filesystem::path snapshot;
    std::filesystem::path meta;
    std::filesystem::path unsealed; // where early versions left one in the clear
    std::string owner; // the vault, the length and the model; a file of another owner doesn't open
    size_t dims;

    SnapshotPlace(VaultId const&, size_t dims, std::string_view model, std::filesystem::path const& cache_folder,
        std::filesystem::path const& vaults_folder);
};

std::optional<NamedGraph> load_snapshot(SnapshotPlace const&, SecretBytes const& key);
Result<void> save_snapshot(SnapshotPlace const&, NamedGraph const&, SecretBytes const& key);

// The content before it is sealed.
Bytes encode_graph(NamedGraph const&);
Result<NamedGraph> decode_graph(ByteView);

} // namespace vembra::vector
