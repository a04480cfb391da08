#pragma once

#include "base/result.h"
#include "records/vault_id.h"
#include "storage/databases/connection.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The one way in which a record leaves the memory: with its passages, search entries and embeddings, and with a
// tombstone, so that no other device brings it back.
namespace vembra::storage {

class Storage;

enum class RecordKind : uint8_t {
    Session,
    FocusBlock,
    Document,
    Passage,
    WorkAction,
    ChatThread,
    ChatMessage,
    KgEntity,
    KgRelation,
    Decision,
    SemanticFact,
    ProceduralMemory,
    Meeting,
};

std::string_view name_of(RecordKind); // in tombstones: "focusBlock"
std::optional<RecordKind> record_kind_named(std::string_view); // in any spelling that devices have used

// What the tombstones of a deletion say.
struct Deletion {
    std::string hlc_timestamp;
    std::string device_id;
    std::string reason;
    int64_t time_ms = 0;
};

// A file says something else now. Nobody has wished its earlier text to be forgotten.
inline constexpr std::string_view REPLACED = "Replaced by a newer version";
Result<Deletion> deletion_now(Storage&, Connection&, std::string reason); // in a write

struct Erased {
    int64_t records = 0;
    int64_t embeddings = 0; // of the records and of what went with them
};

// Works inside its caller's transaction. The records are chosen by a query for their identifiers, and these stand in
// the temporary table `doomed` until the next are chosen: through it the caller finds what hangs from them and shall
// stay.
//
//     TRY(erasure.choose("SELECT id FROM focus_blocks WHERE vault_id = ?1 AND end_time < ?2", vault.text(), cutoff));
//     TRY(erasure.erase(RecordKind::FocusBlock));
class Erasure {
public:
    // Without a deletion no tombstones are written: for what a tombstone of another device has covered already.
    Erasure(Connection& db, std::optional<Deletion> deletion)
        : m_db(db)
        , m_deletion(std::move(deletion))
    {
    }

    template <typename... Args> Result<int64_t> choose(std::string_view selection, Args const&... args)
    {
        TRY(empty_doomed());
        return m_db.run("INSERT OR IGNORE INTO temp.doomed " + std::string(selection), args...);
    }
    Result<int64_t> choose(std::vector<std::string> const& identifiers);
    Result<Erased> erase(RecordKind); // what was chosen

    template <typename... Args> Result<Erased> erase(RecordKind kind, std::string_view selection, Args const&... args)
    {
        return TRY(choose(selection, args...)) ? erase(kind) : Result<Erased>();
    }

private:
    Result<void> empty_doomed();

    Connection& m_db;
    std::optional<Deletion> m_deletion;
};

std::string selection_of_one(RecordKind); // whose identifier is ?1, in the vault ?2
// One record; whether it was there.
Result<bool> erase_record(
    Connection&, VaultId const&, RecordKind, std::string_view id, std::optional<Deletion> const& = std::nullopt);

Result<std::optional<std::string>> stamp_of(Connection&, RecordKind, std::string_view id); // if the record is there

// Remembers a deletion; of two of the same record, the later.
Result<void> write_tombstone(Connection&, VaultId const&, std::string_view kind, std::string_view id, Deletion const&);

} // namespace vembra::storage
