#include "daemon/capture/work_actions.h"

#include "base/identifiers.h"
#include "base/log.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "daemon/runtime/runtime_state.h"
#include "records/compliance_mode.h"
#include "resolver/document_path.h"
#include "resolver/git_changes.h"
#include "rules/personal_data.h"
#include "rules/privacy.h"
#include "rules/secret_files.h"
#include "rules/secrets.h"
#include "storage/activity/work_actions.h"
#include "storage/documents/documents.h"
#include "storage/vaults/protected_settings.h"
#include "storage/vaults/vault_profiles.h"

#include <algorithm>
#include <cstring>
#include <fmt/format.h>
#include <fstream>
#include <functional>
#include <sys/stat.h>

namespace vembra::daemon {

namespace fs = std::filesystem;
using records::WorkAction;
using resolver::git::ChangedFile;

static constexpr std::string_view TARGET = "vembra_core::daemon::ingestion";

// By the file system's own clock, which no program sets back. A file that is gone can't tell.
static std::optional<int64_t> written_at(fs::path const& file)
{
    struct stat status { };
    if (::lstat(file.c_str(), &status) != 0 || S_ISDIR(status.st_mode))
        return std::nullopt;
    return int64_t(status.st_ctim.tv_sec) * SECOND_MS + status.st_ctim.tv_nsec / 1'000'000;
}

// What is kept of such a document has no text either.
static bool holds_secrets(fs::path const& file)
{
    std::string beginning(4096, '\0');
    std::ifstream stream(file, std::ios::binary);
    stream.read(beginning.data(), std::streamsize(beginning.size()));
    beginning.resize(size_t(stream.gcount()));
    return rules::is_secret_file(text::repaired(file.native()), beginning);
}

static std::optional<std::string> stored_document(
    storage::Storage& storage, VaultId const& vault, fs::path const& file, int64_t now_ms)
{
    constexpr int64_t JUST_NOW_MS = 10 * MINUTE_MS;
    auto const found = storage::find_artifact_by_path(storage, vault, file.native());
    if (!found || !*found || now_ms - (*found)->last_accessed_ms > JUST_NOW_MS)
        return std::nullopt;
    return (*found)->artifact_id;
}

// A line stays the same in another layout. One without letters says nothing. An odd hash is that of a line which nobody
// writes twice by chance.
static uint64_t hash_of(std::string_view line)
{
    constexpr size_t FEWEST_WORDS = 4;
    uint64_t hash = 0;
    auto const words = text::alphanumeric_runs(line);
    if (words.empty())
        return hash;
    std::string const text = text::ascii_lower(text::join(words, " "));
    std::memcpy(&hash, crypto::Blake3().update(text).finish().data(), sizeof hash);
    return words.size() >= FEWEST_WORDS ? hash | 1 : hash & ~uint64_t(1);
}

using Hashes = std::unordered_set<uint64_t>;

// A file with more is made by programs, and only its name is told.
static constexpr size_t MOST_LINES_OF_FILE = 10'000;

static Hashes lines_in_patch(ChangedFile const& file, char sign)
{
    Hashes lines;
    for (std::string_view const line : file.patch) {
        if (line.starts_with(sign))
            lines.insert(hash_of(line.substr(1)));
    }
    lines.erase(0);
    return lines;
}

static std::optional<Hashes> new_lines_in_patch(ChangedFile const& file)
{
    return file.lines_added > MOST_LINES_OF_FILE ? std::nullopt : std::optional(lines_in_patch(file, '+'));
}

// Nothing for a file that is too long to be read each time.
static std::optional<Hashes> lines_in_file(fs::path const& path)
{
    constexpr size_t MOST_BYTES = 1024 * 1024;
    std::string content(MOST_BYTES, '\0');
    std::ifstream stream(path, std::ios::binary);
    stream.read(content.data(), std::streamsize(content.size()));
    if (!stream.eof())
        return std::nullopt;
    content.resize(size_t(stream.gcount()));
    if (size_t(std::ranges::count(content, '\n')) > MOST_LINES_OF_FILE)
        return std::nullopt;
    Hashes lines;
    for (std::string_view const line : text::split(content, "\n"))
        lines.insert(hash_of(line));
    lines.erase(0);
    return lines;
}

void WorkActionRecorder::ManyLines::add(uint64_t line)
{
    constexpr size_t MOST = 200'000;
    if (has(line))
        return;
    if (m_last.size() == MOST / 2)
        m_earlier = std::exchange(m_last, {});
    m_last.insert(line);
    ++m_count_added;
}

std::vector<uint64_t> WorkActionRecorder::ManyLines::all() const
{
    std::vector<uint64_t> lines(m_earlier.begin(), m_earlier.end());
    lines.insert(lines.end(), m_last.begin(), m_last.end());
    return lines;
}

bool WorkActionRecorder::note_view(SeenTime::View view)
{
    return m_seen.note(view, now_ms());
}

void WorkActionRecorder::end_pause()
{
    std::lock_guard const lock(m_mutex);
    m_saved_since_pause.clear();
    m_paused_until_ms = now_ms();
}

// Short lines are known in their own file only.
static uint64_t hash_in(fs::path const& file, std::string_view line)
{
    uint64_t const hash = hash_of(line);
    return hash == 0 || hash % 2 == 1 ? hash : hash_of(file.native() + " / a line of it / " + std::string(line));
}

// Knows lines again in those that somebody has made of them: whoever goes on in a line writes it anew.
class RewrittenLines {
public:
    explicit RewrittenLines(std::vector<std::string_view> const& lines)
    {
        for (std::string_view const line : lines) {
            std::string letters = letters_of(line);
            if (!letters.empty() && letters.size() < SOME)
                m_short.push_back(letters);
            m_text += letters + "\n";
        }
        for (size_t at = 0; at + SOME <= m_text.size(); ++at)
            m_parts.insert(std::string_view(m_text).substr(at, SOME));
    }
    RewrittenLines(RewrittenLines const&) = delete;

    bool have_part_in(std::string_view line) const
    {
        std::string const letters = letters_of(line);
        if (letters.size() < SOME)
            return text::contains(m_text, letters);
        for (size_t at = 0; at + SOME <= letters.size(); ++at) {
            if (m_parts.contains(std::string_view(letters).substr(at, SOME)))
                return true;
        }
        return text::contains_any(letters, m_short);
    }

private:
    static constexpr size_t SOME = 16; // bytes, which are three words or so
    static std::string letters_of(std::string_view line)
    {
        return text::lower(text::join(text::alphanumeric_runs(line), ""));
    }
    std::string m_text;
    std::vector<std::string> m_short;
    std::unordered_set<std::string_view> m_parts;
};

bool WorkActionRecorder::leave_seen(fs::path const& file, int64_t since_ms, std::string& earlier, std::string& now)
{
    int64_t const written_ms = written_at(file).value_or(0);
    std::lock_guard const lock(m_mutex);
    load_hidden_lines();
    if (written_ms < m_started_ms) // nobody has hidden it
        return false;
    auto const is_hidden = [&](std::string_view line) { return m_hidden_lines.has(hash_in(file, line)); };
    std::vector<std::string_view> const lines_before = text::split(earlier, "\n");
    std::vector<std::string_view> const lines_now = text::split(now, "\n");
    std::unordered_set<std::string_view> const before(lines_before.begin(), lines_before.end());
    std::unordered_set<std::string_view> const after(lines_now.begin(), lines_now.end());
    bool const is_unseen = written_ms >= m_seen.first_hidden_after(since_ms) || !m_seen.is_seen(written_ms);
    std::vector<std::string_view> lost = lines_before;
    std::erase_if(lost, [&](std::string_view line) { return after.contains(line) || !is_hidden(line); });
    RewrittenLines const rewritten(lost);
    for (std::string_view const line : lines_now) {
        uint64_t const hash = before.contains(line) ? 0 : hash_in(file, line);
        if (hash != 0 && (is_unseen || rewritten.have_part_in(line)))
            m_hidden_lines.add(hash);
    }
    store_hidden_lines();
    if (is_unseen)
        return false;
    for (std::string* const text : {&earlier, &now}) {
        std::vector<std::string_view> lines = text::split(*text, "\n");
        std::erase_if(lines, is_hidden);
        *text = text::join(lines, "\n");
    }
    return m_stored_lines.has_value();
}

void WorkActionRecorder::forget()
{
    m_seen.forget(now_ms());
    std::lock_guard const lock(m_mutex);
    for (auto& [folder, repository] : m_repositories) {
        for (auto& [name, file] : repository.files)
            file.written_ms = 0; // so that it is looked at anew
    }
}

std::string WorkActionRecorder::without_hidden_lines(fs::path const& file, std::string const& content)
{
    auto const written_ms = written_at(file);
    int64_t const begin_ms = m_seen.begin_ms(); // never in programs that watch nobody
    if (!written_ms || (begin_ms > 0 && *written_ms > begin_ms && !m_seen.is_seen(*written_ms)))
        return {};
    std::lock_guard const lock(m_mutex);
    load_hidden_lines();
    if (!m_stored_lines)
        return {};
    std::vector<std::string_view> lines = text::split(content, "\n");
    std::erase_if(lines, [&](std::string_view line) { return m_hidden_lines.has(hash_of(line)); });
    return text::join(lines, "\n");
}

static constexpr std::string_view HIDDEN_LINES = "lines_written_unseen";

void WorkActionRecorder::load_hidden_lines()
{
    if (m_stored_lines)
        return;
    auto const stored = storage::get_protected_setting(m_daemon.storage(), HIDDEN_LINES);
    if (!stored) {
        log::warn(TARGET, "What was written unseen before isn't known: {}", stored.error().message);
        return;
    }
    ByteView const bytes = *stored ? (*stored)->view() : ByteView();
    for (size_t at = 0; at + sizeof(uint64_t) <= bytes.size(); at += sizeof(uint64_t)) {
        uint64_t line = 0;
        std::memcpy(&line, bytes.data() + at, sizeof line);
        m_hidden_lines.add(line);
        m_strange_lines.add(line);
    }
    m_stored_lines = m_hidden_lines.count_added();
}

void WorkActionRecorder::store_hidden_lines()
{
    if (!m_stored_lines || *m_stored_lines == m_hidden_lines.count_added())
        return;
    std::vector<uint64_t> const lines = m_hidden_lines.all();
    ByteView const bytes(reinterpret_cast<uint8_t const*>(lines.data()), lines.size() * sizeof(uint64_t));
    if (auto const stored = storage::set_protected_setting(m_daemon.storage(), HIDDEN_LINES, bytes); !stored)
        log::warn(TARGET, "What was written unseen won't be known later: {}", stored.error().message);
    else
        m_stored_lines = m_hidden_lines.count_added();
}

struct WorkActionRecorder::Change {
    ChangedFile file;
    fs::path path;
    int64_t written_ms;
    bool is_tracked; // by git
};

// What happened in a repository since the last look.
struct WorkActionRecorder::Interval {
    int64_t begin_ms;
    int64_t hidden_ms; // the first moment that nobody saw
    int64_t end_ms;
    bool brings_old_text; // to files that weren't changed before: out of a stash, or under another name
    Hashes removed_lines; // of files that are gone
    size_t read_files = 0;
    size_t read_lines = 0;
};

// Nothing when it can't be decided yet.
std::optional<WorkActionRecorder::KnownFile> WorkActionRecorder::look_at(
    Change const& change, Interval& interval, KnownFile const* earlier)
{
    constexpr size_t MOST_READ_FILES = 100; // that git doesn't know: somebody may have unpacked thousands
    constexpr size_t MOST_READ_LINES = 50'000; // in them
    if (change.written_ms > interval.end_ms && interval.hidden_ms > interval.end_ms)
        return std::nullopt; // who is in front now will be known at the next look

    KnownFile file = earlier ? *earlier : KnownFile();
    file.written_ms = change.written_ms;
    bool const is_first_look = interval.begin_ms == 0;
    std::optional<Hashes> const lines = change.is_tracked ? new_lines_in_patch(change.file)
        : is_first_look || interval.read_files++ > MOST_READ_FILES || interval.read_lines > MOST_READ_LINES
        ? std::nullopt
        : lines_in_file(change.path);
    if (lines && !change.is_tracked)
        interval.read_lines += lines->size();
    bool const is_blocked = rules::is_file_blocked(change.path);
    bool const is_hidden = is_blocked || (change.written_ms >= interval.hidden_ms && !is_first_look);
    constexpr int64_t COARSE_MS = 20; // the clock of files goes in steps
    bool const was_there = !earlier && change.written_ms + COARSE_MS <= interval.begin_ms; // and comes out of a commit
    // Who changes such a line writes it anew.
    bool const has_lost_strange = lines
        && (std::ranges::any_of(file.strange_lines, [&](uint64_t line) { return !lines->contains(line); })
            || std::ranges::any_of(
                lines_in_patch(change.file, '-'), [&](uint64_t line) { return m_hidden_lines.has(line); }));
    bool const may_hold_unsaved = m_paused_until_ms > 0 && change.written_ms >= m_paused_until_ms
        && m_saved_since_pause.insert(change.path).second;
    bool const is_strange = may_hold_unsaved || is_hidden || is_first_look || was_there || has_lost_strange
        || file.is_strange || (!earlier && interval.brings_old_text);
    Hashes const strange_before = std::exchange(file.strange_lines, {});
    auto const was_strange = [&](uint64_t line) { return m_strange_lines.has(line) || strange_before.contains(line); };
    bool const has_new_lines = !lines || lines->empty() || std::ranges::any_of(*lines, [&](uint64_t line) {
        return !was_strange(line) && !interval.removed_lines.contains(line);
    });
    file.is_strange = is_strange && !lines;
    for (uint64_t const line : lines.value_or(Hashes())) {
        if (is_hidden && line % 2 == 1)
            m_hidden_lines.add(line);
        if (is_strange)
            m_strange_lines.add(line);
        if (was_strange(line))
            file.strange_lines.insert(line);
    }
    file.has_news = has_new_lines && !is_blocked && !was_there && m_seen.is_seen(change.written_ms);
    if (!file.has_news)
        file.lines = {change.file.lines_added, change.file.lines_removed};
    return file;
}

// Secrets may reach over several lines, so they are looked for before any line is left out.
static std::string text_of(ChangedFile const& file, std::function<bool(uint64_t)> const& is_new, bool strict)
{
    constexpr size_t MOST_LINES = 100;
    constexpr size_t MOST_READ_LINES = 1000;
    std::string all;
    std::unordered_set<std::string> told;
    for (size_t i = 0; i < std::min(file.patch.size(), MOST_READ_LINES); ++i) {
        std::string_view const line = file.patch[i];
        if (line.starts_with('-'))
            continue; // who wrote it isn't known
        (all += line) += '\n';
        if (line.starts_with("@@") || is_new(hash_of(line.substr(1))))
            told.insert(rules::redact_own_text(line, strict));
    }
    all = rules::redact_own_text(all, strict);
    std::vector<std::string_view> lines;
    std::string_view place; // of the next line
    for (std::string_view const line : text::lines(all)) {
        if (line.starts_with("@@")) {
            place = line;
        } else if (told.contains(std::string(line)) && lines.size() < MOST_LINES) {
            if (!place.empty())
                lines.push_back(std::exchange(place, {}));
            lines.push_back(line);
        }
    }
    return text::join(lines, "\n");
}

std::optional<WorkAction> WorkActionRecorder::tell(
    Change const& change, Workplace const& place, Interval const& interval, KnownFile& file)
{
    bool const keeps_text = m_daemon.may_keep(WayIn::ChangedLines);
    bool const is_focused = place.focused_file && change.path == *place.focused_file;
    auto const document = stored_document(m_daemon.storage(), place.vault, change.path, place.now_ms);
    if (is_focused && keeps_text && !document)
        return std::nullopt; // yet: it is told once another file is in front
    Lines const lines {change.file.lines_added, change.file.lines_removed};
    bool const is_told = lines == file.lines || (is_focused && keeps_text); // reading a document tells of its edit
    if (is_told || lines == Lines() || change.written_ms < place.now_ms - DAY_MS // no work of today
        || resolver::is_ignored_path(text::ascii_lower(change.path.native()))) {
        file.lines = lines;
        file.has_news = false;
        return std::nullopt;
    }

    WorkAction action;
    action.action_id = "act_" + random_uuid();
    if (is_focused)
        action.session_id = place.session_id;
    action.artifact_id = document;
    action.vault_id = place.vault.text();
    action.action_kind = records::WorkActionKind::EditedFile;
    action.summary =
        fmt::format("Edited {} (+{}/-{} lines)", text::file_name(change.file.path), lines.first, lines.second);
    std::tie(action.lines_added, action.lines_removed) = lines;
    action.timestamp_ms = place.now_ms;
    if (!keeps_text) {
        auto const lines = new_lines_in_patch(change.file);
        file.is_strange |= !lines;
        for (uint64_t const line : lines.value_or(Hashes())) // nor later
            m_strange_lines.add(line);
    } else if (!file.is_strange && !holds_secrets(change.path)) {
        bool const strict = keeps_personal_data_strictly(
            storage::vault_profile_in_force(m_daemon.storage(), place.vault).compliance_mode);
        auto const is_new = [&](uint64_t line) {
            return !m_strange_lines.has(line) && !file.strange_lines.contains(line)
                && !interval.removed_lines.contains(line);
        };
        if (std::string text = text_of(change.file, is_new, strict); !text.empty())
            action.diff_patch = std::move(text);
    }
    if (auto const stored = storage::insert_work_action(m_daemon.storage(), action); !stored) {
        log::warn(TARGET, "Failed to record work action: {}", stored.error().message);
        return std::nullopt;
    }
    file.lines = lines;
    file.has_news = false;
    return action;
}

// Files that git knows nothing of are told of once it does. Where there are very many, it isn't asked for them again
// and again.
std::optional<std::vector<std::string>> WorkActionRecorder::list_new_files(
    resolver::git::RepositoryLocation const& repository, Repository& known)
{
    constexpr std::chrono::seconds PATIENCE(1);
    constexpr size_t MOST_FILES = 5000;
    constexpr int64_t REST_MS = HOUR_MS;
    int64_t const now = now_ms();
    if (now < known.lists_new_files_at_ms)
        return std::nullopt;
    auto files = resolver::git::list_new_files(repository, PATIENCE);
    if (files && files->size() <= MOST_FILES)
        return files;
    known.lists_new_files_at_ms = now + REST_MS;
    return std::nullopt;
}

std::vector<WorkAction> WorkActionRecorder::record_work_action(Workplace const& place)
{
    auto const repository = resolver::git::find_repository(place.workspace);
    if (!repository)
        return {}; // the document in front is read when it changes, and that tells of its edit
    std::lock_guard const looking(m_looking);
    std::unique_lock lock(m_mutex);
    load_hidden_lines();
    Repository& known = m_repositories[repository->root];
    lock.unlock();
    int64_t const end_ms = m_seen.end_ms();
    auto const new_files = list_new_files(*repository, known);
    auto tracked = resolver::git::read_changed_files(*repository);
    if (!tracked)
        return {};

    lock.lock();
    std::map<std::string, Change> changes;
    Interval interval {
        .begin_ms = known.looked_at_ms, .hidden_ms = m_seen.first_hidden_after(known.looked_at_ms), .end_ms = end_ms};
    auto const add = [&](ChangedFile file, bool is_tracked) {
        std::string const name = file.path;
        fs::path const path = repository->root / name;
        if (auto const written_ms = written_at(path))
            changes.try_emplace(name, Change {std::move(file), path, *written_ms, is_tracked});
        else
            interval.removed_lines.merge(lines_in_patch(file, '-'));
    };
    for (ChangedFile& file : *tracked)
        add(std::move(file), true);
    for (std::string const& path : new_files.value_or(std::vector<std::string>()))
        add({.path = path}, false);

    std::error_code error;
    auto const stashed_at = fs::last_write_time(repository->common_dir / "refs" / "stash", error);
    auto const stash = error ? std::nullopt : std::optional(stashed_at);
    bool const has_lost_strange = std::ranges::any_of(known.files, [&](auto const& file) {
        return (file.second.is_strange || !file.second.strange_lines.empty()) && !changes.contains(file.first);
    });
    std::map<std::string, KnownFile> files;
    for (auto const& [name, change] : changes) {
        auto const earlier = known.files.find(name);
        bool const is_known = earlier != known.files.end();
        interval.brings_old_text =
            has_lost_strange || stash != known.stashed_at || (!new_files && !change.file.was_committed);
        bool const is_same = is_known && earlier->second.written_ms == change.written_ms
            && !(earlier->second.is_strange && change.is_tracked); // now its lines can be known
        auto file =
            is_same ? std::optional(earlier->second) : look_at(change, interval, is_known ? &earlier->second : nullptr);
        if (file)
            files.emplace(name, std::move(*file));
        else if (is_known)
            files.insert(*earlier);
    }
    known.files = std::move(files);
    known.looked_at_ms = end_ms;
    known.stashed_at = stash;
    store_hidden_lines();

    std::vector<WorkAction> recorded;
    for (auto& [name, file] : known.files) {
        Change const& change = changes.at(name);
        if (!change.is_tracked || !file.has_news || file.written_ms != change.written_ms)
            continue;
        if (auto action = tell(change, place, interval, file))
            recorded.push_back(std::move(*action));
    }
    return recorded;
}

void tell_of_edits(DaemonRuntimeState& daemon)
{
    daemon.events().emit("work-actions-updated", "true");
    daemon.events().emit("recent-activity-updated", "true");
}

} // namespace vembra::daemon
