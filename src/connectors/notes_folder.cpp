#include "connectors/notes_folder.h"

#include "base/path_text.h"
#include "base/text.h"
#include "base/time.h"
#include "connectors/sync_state.h"
#include "connectors/synced_items.h"
#include "ingestor/document_file.h"
#include "ingestor/folder.h"
#include "ingestor/ingestor.h"
#include "storage/documents/documents.h"
#include "storage/erasure/purge.h"

#include <algorithm>
#include <filesystem>
#include <fmt/format.h>
#include <map>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

namespace vembra::connectors {

namespace fs = std::filesystem;

static Result<fs::path> root_of(std::string_view folder)
{
    std::error_code error;
    fs::path const given = path_of_text(folder);
    if (!given.is_absolute() || !fs::is_directory(given, error))
        return fail(ErrorCode::NotFound, fmt::format("Obsidian vault folder does not exist: {}", folder));
    fs::path const whole = fs::canonical(given, error);
    return error ? given : whole;
}

using StoredNotes = std::map<std::string, std::string>; // where each was seen last, by its identifier

static Result<StoredNotes> stored_notes(storage::Storage& storage, VaultId const& vault, fs::path const& root)
{
    StoredNotes notes;
    TRY(storage.read(vault, [&](storage::Connection& db) {
        return db.each(
            "SELECT artifact_id, file_path_or_url FROM document_artifacts "
            "WHERE file_path_or_url > ?1 || '/' AND file_path_or_url < ?1 || '0' AND +vault_id = ?2",
            [&](storage::Row const& row) {
                if (row.text(1).ends_with(".md"))
                    notes.emplace(row.text(0), row.text(1));
            },
            text_of_path(root), vault.text());
    }));
    return notes;
}

// Links may lead out of the folder.
static bool lies_in(fs::path const& root, fs::path const& file)
{
    std::error_code error;
    fs::path const whole = fs::canonical(file, error);
    return !error && std::mismatch(root.begin(), root.end(), whole.begin(), whole.end()).first == root.end();
}

// When a file was changed last, also if only its name or place was: by the clock of its disk.
static int64_t changed_ns(fs::path const& file)
{
    struct stat status { };
    return ::stat(file.c_str(), &status) == 0 ? status.st_ctim.tv_sec * 1'000'000'000 + status.st_ctim.tv_nsec : 0;
}

// Files keep their times when a folder above them is moved or gets another name. Its own time tells of that, and also
// of every file that comes into it.
static bool may_have_come_with_folder(fs::path const& root, fs::path folder, int64_t since_ns)
{
    for (; folder.native().size() > root.native().size(); folder = folder.parent_path()) {
        if (changed_ns(folder) > since_ns)
            return true;
    }
    return false;
}

static Result<bool> is_erased(storage::Storage& storage, VaultId const& vault, fs::path const& file)
{
    auto const read = ingestor::read_document_file(file, text_of_path(file));
    if (!read)
        return false; // who stores it tells why it can't be read
    return storage.read(
        vault, [&](storage::Connection& db) { return is_erased_by_user(db, ingestor::document_id(read->blake3)); });
}

// Those that lie at none of their places any more.
static Result<StoredNotes> lost_notes(
    storage::Storage& storage, VaultId const& vault, fs::path const& root, StoredNotes const& notes)
{
    StoredNotes lost;
    std::error_code error;
    for (auto const& [id, path] : notes) {
        auto const places = TRY(storage::list_document_places(storage, vault, id));
        auto const exists = [&](std::string const& place) { return fs::exists(path_of_text(place), error) || error; };
        if (!exists(path) && std::ranges::none_of(places, exists))
            lost.emplace(id, path);
    }
    if (!lost.empty() && (fs::is_empty(root, error) || error)) // what is left of a drive that isn't connected
        return fail(ErrorCode::NotFound, fmt::format("Obsidian vault folder is empty: {}", text_of_path(root)));
    return lost;
}

Result<uint64_t> fetch_notes(storage::Storage& storage, ingestor::Ingestor& ingestor, VaultId const& vault,
    std::string_view folder, std::stop_token stop)
{
    fs::path const root = TRY(root_of(folder));
    StoredNotes const before = TRY(stored_notes(storage, vault, root));
    StoredNotes const lost = TRY(lost_notes(storage, vault, root, before));
    std::string const row = "obsidian/" + text_of_path(root);
    auto const last = TRY(load_sync_state(storage, vault, row));
    int64_t const erased_ns = TRY(storage.read(vault, storage::last_crypto_shred_ms)).value_or(0) * 1'000'000;
    int64_t const known = std::max(last ? text::number<int64_t>(last->cursor.value_or("")).value_or(0) : 0, erased_ns);
    int64_t newest = known;
    int64_t const now_ms = storage.clock().now_ms();

    std::set<std::string> stored_paths;
    for (auto const& [id, path] : before)
        stored_paths.insert(path);
    auto const has_come = [&](fs::path const& file, int64_t changed) -> Result<bool> {
        if (changed > known)
            return true;
        bool const may_be_new = changed > erased_ns && !stored_paths.contains(text_of_path(file))
            && (!lost.empty() || may_have_come_with_folder(root, file.parent_path(), known));
        return may_be_new && !TRY(is_erased(storage, vault, file));
    };
    std::vector<ingestor::IngestRequest> requests;
    for (fs::path const& file : ingestor::list_documents(root).documents) {
        int64_t const changed = changed_ns(file); // also when somebody lets the user read it
        if (file.extension() != ".md" || !lies_in(root, file) || ::access(file.c_str(), R_OK) != 0
            || !TRY(has_come(file, changed)))
            continue;
        newest = std::max(newest, changed);
        // Whoever wrote it, and when, nobody saw.
        requests.push_back(
            {.path = file, .vault = vault, .now_ms = now_ms, .leave_seen = [](auto&, auto&) { return false; }});
    }
    uint64_t changes = 0;
    std::optional<Error> unkept;
    ingestor.ingest_documents(
        requests,
        [&](auto const&, ingestor::Ingestor::Outcome const& stored) {
            if (!stored)
                unkept = stored.error();
            else if (*stored && !before.contains((*stored)->artifact_id))
                ++changes;
        },
        stop);
    if (unkept || stop.stop_requested()) { // what was moved may not have been read yet
        TRY(save_sync_state(storage, vault, row, {std::nullopt, now_ms, int64_t(changes)}));
        return changes > 0 ? Result<uint64_t>(changes) : fail(unkept.value_or(Error(ErrorCode::Cancelled, "Stopped")));
    }
    std::vector<std::string> gone;
    for (auto const& [id, path] : TRY(lost_notes(storage, vault, root, lost)))
        gone.push_back(id);
    TRY(erase_synced_items(storage, vault, gone, "Gone from Obsidian"));
    changes += gone.size();
    TRY(save_sync_state(storage, vault, row, {std::to_string(newest), now_ms, int64_t(changes)}));
    return changes;
}

Result<std::vector<std::string>> list_notes(storage::Storage& storage, VaultId const& vault, std::string_view folder)
{
    std::vector<std::string> ids;
    for (auto const& [id, path] : TRY(stored_notes(storage, vault, TRY(root_of(folder)))))
        ids.push_back(id);
    return ids;
}

} // namespace vembra::connectors
