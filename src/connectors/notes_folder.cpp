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

#include <algorithm>
#include <filesystem>
#include <fmt/format.h>
#include <map>
#include <set>
#include <sys/stat.h>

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

namespace {
struct StoredNote {
    std::string path; // where it was seen last
    std::string content_blake3;
};
using StoredNotes = std::map<std::string, StoredNote>; // by their identifiers
} // namespace

static Result<StoredNotes> stored_notes(storage::Storage& storage, VaultId const& vault, fs::path const& root)
{
    StoredNotes notes;
    TRY(storage.read(vault, [&](storage::Connection& db) {
        return db.each(
            "SELECT artifact_id, file_path_or_url, content_blake3 FROM document_artifacts "
            "WHERE file_path_or_url > ?1 || '/' AND file_path_or_url < ?1 || '0' AND +vault_id = ?2",
            [&](storage::Row const& row) {
                if (row.text(1).ends_with(".md"))
                    notes.emplace(row.text(0), StoredNote {std::string(row.text(1)), std::string(row.text(2))});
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

// Those that lie at none of their places any more.
static Result<StoredNotes> lost_notes(
    storage::Storage& storage, VaultId const& vault, fs::path const& root, StoredNotes const& notes)
{
    StoredNotes lost;
    std::error_code error;
    for (auto const& [id, note] : notes) {
        auto const places = TRY(storage::list_document_places(storage, vault, id));
        auto const exists = [&](std::string const& place) { return fs::exists(path_of_text(place), error) || error; };
        if (!exists(note.path) && std::ranges::none_of(places, exists))
            lost.emplace(id, note);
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
    StoredNotes lost = TRY(lost_notes(storage, vault, root, before));
    std::string const row = "obsidian/" + text_of_path(root);
    auto const last = TRY(load_sync_state(storage, vault, row));
    int64_t const known = last ? text::number<int64_t>(last->cursor.value_or("")).value_or(0) : 0;
    int64_t newest = known;
    int64_t const now_ms = storage.clock().now_ms();

    // Files keep their times when a folder above them is moved or gets another name.
    std::set<std::string> moved; // what they say
    auto const is_moved = [&](fs::path const& file) {
        if (lost.empty())
            return false;
        auto const read = ingestor::read_document_file(file, text_of_path(file));
        auto const is_it = [&](auto const& one) { return one.second.content_blake3 == read->blake3; };
        return read && std::ranges::any_of(lost, is_it) && (moved.insert(read->blake3), true);
    };
    std::vector<ingestor::IngestRequest> requests;
    for (fs::path const& file : ingestor::list_documents(root).documents) {
        int64_t const changed = changed_ns(file);
        if (file.extension() != ".md" || !lies_in(root, file))
            continue;
        if (changed <= known && !is_moved(file))
            continue;
        newest = std::max(newest, changed);
        requests.push_back({.path = file, .vault = vault, .now_ms = now_ms});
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
    bool const is_complete = !unkept && !stop.stop_requested();
    if (!is_complete) // what was moved may not have been read yet
        std::erase_if(lost, [&](auto const& one) { return moved.contains(one.second.content_blake3); });
    std::vector<std::string> gone;
    for (auto const& [id, note] : TRY(lost_notes(storage, vault, root, lost)))
        gone.push_back(id);
    TRY(erase_synced_items(storage, vault, gone, "Gone from Obsidian"));
    changes += gone.size();
    if (!is_complete)
        return changes > 0 ? Result<uint64_t>(changes) : fail(unkept.value_or(Error(ErrorCode::Cancelled, "Stopped")));
    TRY(save_sync_state(storage, vault, row, {std::to_string(newest), now_ms, int64_t(changes)}));
    return changes;
}

Result<std::vector<std::string>> list_notes(storage::Storage& storage, VaultId const& vault, std::string_view folder)
{
    std::vector<std::string> ids;
    for (auto const& [id, note] : TRY(stored_notes(storage, vault, TRY(root_of(folder)))))
        ids.push_back(id);
    return ids;
}

} // namespace vembra::connectors
