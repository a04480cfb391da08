#include "vector/hnsw_snapshot.h"

#include "base/text.h"
#include "crypto/aead.h"
#include "crypto/hash.h"
#include "crypto/labels.h"
#include "platform/files.h"
#include "records/record.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::vector {

namespace {

constexpr std::string_view FILE_MAGIC {"VBHNE01\0", 8};
constexpr size_t USUAL_DIMS = 384;

// What stands in the clear beside the snapshot.
struct HnswDiskMeta {
    int64_t row_count = 0;
    int64_t max_created_at_ms = 0;
    uint64_t dims = 0;
    std::string entries_blake3;

    static records::RecordTable const& record()
    {
        using M = HnswDiskMeta;
        static records::RecordTable const table("HnswDiskMeta", "",
            {
                records::field(&M::row_count, "row_count"),
                records::field(&M::max_created_at_ms, "max_created_at_ms"),
                records::field(&M::dims, "dims"),
                records::field(&M::entries_blake3, "entries_blake3"),
            });
        return table;
    }
};

HnswDiskMeta meta_of(LinkedRows const& linked)
{
    HnswDiskMeta meta {int64_t(linked.rows.size() - linked.gone), 0, linked.graph->vectors().dims(), {}};
    crypto::Blake3 digest;
    for (RowPointer const& row : linked.rows) {
        if (!row)
            continue;
        meta.max_created_at_ms = std::max(meta.max_created_at_ms, row->created_at_ms);
        digest.update(fmt::format("{} {} {}\n", row->row_id, row->created_at_ms, row->target_id));
    }
    meta.entries_blake3 = hex_encode(digest.finish());
    return meta;
}

} // namespace

static std::filesystem::path folder_of(
    VaultId const& vault, std::filesystem::path const& cache_folder, std::filesystem::path const& vaults_folder)
{
    return vault.is_space() ? vaults_folder / "spaces" : cache_folder;
}

// What a vault's files begin with. The vector length follows, which a space leaves out where it is the usual one.
static std::string file_stem(VaultId const& vault)
{
    return platform::file_safe_component(vault.is_space() ? vault.body() : vault.text());
}

SnapshotPlace::SnapshotPlace(VaultId const& vault, size_t dims, std::string_view model, int64_t schema_version,
    std::filesystem::path const& cache_folder, std::filesystem::path const& vaults_folder)
    : owner(fmt::format("{}{}|{}|{}|{}", crypto::labels::INDEX_SNAPSHOT, vault.text(), dims, model, schema_version))
    , dims(dims)
{
    std::filesystem::path const folder = folder_of(vault, cache_folder, vaults_folder);
    std::string name = file_stem(vault);
    if (!vault.is_space() || dims != USUAL_DIMS)
        name += fmt::format("_{}d", dims);
    unsealed = cache_folder / fmt::format("{}_{}d.vbhnsw", platform::file_safe_component(vault.text()), dims);
    snapshot = folder / (name + ".vbhnsw.enc");
    meta = folder / (name + ".meta.json");
}

// Two programs may write at the same time and leave the snapshot of one beside the other's meta file. The digest in
// the associated data makes such a pair useless instead of wrong.
static std::string associated_data(SnapshotPlace const& place, HnswDiskMeta const& meta)
{
    return place.owner + "|" + meta.entries_blake3;
}

static Result<LinkedRows> read_snapshot(SnapshotPlace const& place, SecretBytes const& key)
{
    std::optional<Bytes> const text = TRY(platform::read_file(place.meta));
    std::optional<Bytes> sealed = TRY(platform::read_file(place.snapshot));
    if (!text || !sealed)
        return fail(ErrorCode::NotFound, "No HNSW snapshot");
    auto const meta = TRY(records::deserialize<HnswDiskMeta>(text_of(*text)));
    if (!text_of(*sealed).starts_with(FILE_MAGIC))
        return fail(ErrorCode::Unreadable, "Invalid encrypted HNSW magic header (expected VBHNE01)");

    Bytes plain = TRY(crypto::decrypt_aead_frame(
        key.view(), ByteView(*sealed).subspan(FILE_MAGIC.size()), bytes_of(associated_data(place, meta))));
    sealed.reset(); // it is large
    Result<LinkedRows> linked = decode_graph(plain);
    wipe(plain);
    if (linked && linked->graph->vectors().dims() != place.dims)
        return fail(ErrorCode::Unreadable, "The HNSW snapshot holds vectors of another length");
    return linked;
}

std::optional<LinkedRows> load_snapshot(SnapshotPlace const& place, SecretBytes const& key)
{
    platform::secure_delete_file(place.unsealed);
    Result<LinkedRows> linked = read_snapshot(place, key);
    return linked ? std::optional(std::move(*linked)) : std::nullopt;
}

Result<void> save_snapshot(SnapshotPlace const& place, LinkedRows const& linked, SecretBytes const& key)
{
    HnswDiskMeta const meta = meta_of(linked);
    Bytes plain = encode_graph(linked);
    Result<Bytes> frame = crypto::aead_seal_with_aad(key.view(), plain, bytes_of(associated_data(place, meta)));
    wipe(plain);
    Bytes const sealed = TRY(std::move(frame));

    TRY(platform::create_folders(place.snapshot.parent_path()));
    platform::FileReplacement file = TRY(platform::FileReplacement::start(place.snapshot));
    TRY(file.write(bytes_of(FILE_MAGIC)));
    TRY(file.write(sealed));
    TRY(file.commit());
    return platform::replace_file(place.meta, bytes_of(records::serialize(meta)));
}

// "_384d", or nothing.
static bool is_length(std::string_view text)
{
    return text.empty()
        || (text.starts_with('_') && text.ends_with('d') && text::number<size_t>(text.substr(1, text.size() - 2)));
}

void remove_snapshots(
    VaultId const& vault, std::filesystem::path const& cache_folder, std::filesystem::path const& vaults_folder)
{
    std::string const stem = file_stem(vault);
    std::vector<std::filesystem::path> doomed;
    std::error_code ignored;
    for (auto const& file :
        std::filesystem::directory_iterator(folder_of(vault, cache_folder, vaults_folder), ignored)) {
        std::string const name = file.path().filename().string();
        for (std::string_view const ending : {".vbhnsw", ".vbhnsw.enc", ".meta.json"}) {
            if (name.starts_with(stem) && name.ends_with(ending) && name.size() >= stem.size() + ending.size()
                && is_length(std::string_view(name).substr(stem.size(), name.size() - stem.size() - ending.size())))
                doomed.push_back(file.path());
        }
    }
    for (std::filesystem::path const& file : doomed)
        platform::secure_delete_file(file);
}

} // namespace vembra::vector
