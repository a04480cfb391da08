#pragma once

#include "base/time.h"
#include "daemon/capture/seen_time.h"
#include "records/activity.h"
#include "records/vault_id.h"

#include <atomic>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

namespace vembra::resolver::git {
struct RepositoryLocation;
}

namespace vembra::daemon {

class DaemonRuntimeState;

// Where the user works now.
struct Workplace {
    std::filesystem::path workspace;
    std::optional<std::filesystem::path> focused_file; // in the window in front
    VaultId vault;
    std::optional<std::string> session_id;
    int64_t now_ms = 0;
};

// Notices by a project's repository which files were edited, in whatever program. Asking git takes up to some seconds,
// so that this has no place in a tick.
//
// Git doesn't tell who wrote a line, nor when. So a line is kept only if it wasn't there at one look, is at the next,
// and all that happened between them could be seen. All others are known by their hashes, and stay out wherever they
// turn up later: in a file of another name, out of a stash, or in a commit that is taken back.
class WorkActionRecorder {
public:
    explicit WorkActionRecorder(DaemonRuntimeState& daemon)
        : m_daemon(daemon)
    {
    }

    // Each second. True when it is time to look, because something was hidden until now.
    bool note_view(SeenTime::View);
    void end_pause(); // whoever saves a file now may save what was typed until then
    void forget(); // what is written already is nobody's business any more

    // Takes out of a document's earlier text and the one that it has now what was written unseen. False when that may
    // be all that has changed since the earlier one was last known to be in the file.
    bool leave_seen(std::filesystem::path const& file, int64_t since_ms, std::string& earlier, std::string& now);
    int64_t seen_since_ms() const { return m_seen.seen_since_ms(); }
    int64_t paused_until_ms() const { return m_paused_until_ms; }

    // What may be taken out of a file that nobody has in front, or out of its changes.
    std::string without_hidden_lines(std::filesystem::path const& file, std::string const& content);

    // Gives what it stored. What fails is logged and tried again the next time.
    std::vector<records::WorkAction> record_work_action(Workplace const&);

private:
    using Lines = std::pair<uint32_t, uint32_t>; // added, removed
    using Hashes = std::unordered_set<uint64_t>;
    // The last ones that were added: programs write more than anybody could remember.
    class ManyLines {
    public:
        bool has(uint64_t line) const { return m_last.contains(line) || m_earlier.contains(line); }
        void add(uint64_t line);
        std::vector<uint64_t> all() const; // the earlier ones first
        size_t count_added() const { return m_count_added; } // also what is forgotten

    private:
        Hashes m_last;
        Hashes m_earlier;
        size_t m_count_added = 0;
    };
    struct KnownFile {
        int64_t written_ms = 0;
        Lines lines; // at the last edit that was told, or never will be
        bool has_news = false; // an edit that hasn't been told
        bool is_strange = false; // nobody was seen to write it, and its lines aren't known; none of them is told
        Hashes strange_lines; // of those that are in it
    };
    struct Repository {
        int64_t looked_at_ms = 0;
        int64_t lists_new_files_at_ms = 0;
        std::optional<std::filesystem::file_time_type> stashed_at;
        std::map<std::string, KnownFile> files; // that aren't as they were committed
    };
    void load_hidden_lines();
    void store_hidden_lines();
    struct Change;
    struct Interval;
    std::optional<std::vector<std::string>> list_new_files(resolver::git::RepositoryLocation const&, Repository&);
    std::optional<KnownFile> look_at(Change const&, Interval&, KnownFile const* earlier);
    std::optional<records::WorkAction> tell(Change const&, Workplace const&, Interval const&, KnownFile&);

    DaemonRuntimeState& m_daemon;
    int64_t const m_started_ms = now_ms();
    SeenTime m_seen;
    std::atomic<int64_t> m_paused_until_ms = 0;
    std::mutex m_looking; // one look at a time
    std::mutex m_mutex; // of what follows; nobody asks git meanwhile
    std::map<std::filesystem::path, Repository> m_repositories; // by their folders
    std::set<std::filesystem::path> m_saved_since_pause;
    // That nobody was seen to write, in all files, also in earlier ones. Some were there already when the program
    // began.
    ManyLines m_strange_lines;
    ManyLines m_hidden_lines; // the others, also of earlier starts
    std::optional<size_t> m_stored_lines; // how many had been added to them when they were stored
};

void tell_of_edits(DaemonRuntimeState&); // the user interface reads them anew

} // namespace vembra::daemon
