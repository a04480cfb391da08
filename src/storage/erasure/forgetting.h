#pragma once

#include "storage/erasure/erasure.h"
#include "storage/program/audit_log.h"
#include "storage/vaults/column_cipher.h"

#include <functional>
#include <set>
#include <unordered_set>

namespace vembra::records {
class RecordTable;
}

namespace vembra::storage {

// What an erasure takes, told to its user before it begins.
struct ErasurePreview {
    uint64_t sessions = 0;
    int64_t seconds = 0; // that they lasted
    std::vector<std::string> documents; // their titles
    uint64_t answers = 0; // that rest on it, or were given then
    uint64_t decisions = 0;
    uint64_t meetings = 0;
    uint64_t edits = 0; // which aren't told of

    ErasurePreview& operator+=(ErasurePreview const&);
    static records::RecordTable const& record();
};

// An erasure as its user means it: what only tells of the erased records goes as well, that is answers which quote
// them, what was written about their projects, and projects, people and things that are known from nothing else.
class Forgetting {
public:
    // Without a cipher answers stay, because nobody can read what they quote.
    Forgetting(Connection& db, ColumnCipher const* cipher, std::optional<Deletion> deletion)
        : m_db(db)
        , m_cipher(cipher)
        , m_erasure(db, std::move(deletion))
    {
    }

    template <typename... Args> Result<Erased> erase(RecordKind kind, std::string_view selection, Args const&... args)
    {
        return TRY(m_erasure.choose(selection, args...)) ? erase_chosen(kind) : Result<Erased>();
    }
    Result<Erased> erase(RecordKind, std::vector<std::string> const& identifiers);

    void forget_project(VaultId const& vault, std::string name) // whatever else belongs to it
    {
        m_unwanted_projects.insert({vault.text(), std::move(name)});
    }
    Result<void> erase_what_tells_of_it(); // when all else is erased
    // And then from the log of what was done, which may tell of all this.
    Result<void> scrub_log(SecretBytes const& audit_key, VaultId const&);
    void add_to_log_search(LoggedThing thing) { m_logged.push_back(std::move(thing)); }

    Erasure& erasure() { return m_erasure; } // for records that nothing tells of
    ErasurePreview& preview() { return m_preview; }

private:
    Result<Erased> erase_chosen(RecordKind);
    Result<void> look_at_chosen(RecordKind);
    Result<void> erase_answers();
    Result<void> name_thread_anew(std::string const& thread);
    struct Project {
        std::string vault;
        std::string name;
        auto operator<=>(Project const&) const = default;
    };
    Result<void> erase_overview(Project const&);
    Result<void> erase_from_graph(std::string const& project, bool is_whole);
    Result<void> erase_lonely_entities();

    Connection& m_db;
    ColumnCipher const* m_cipher;
    Erasure m_erasure;
    ErasurePreview m_preview;
    std::unordered_set<std::string> m_documents;
    std::vector<LoggedThing> m_logged;
    std::unordered_set<int64_t> m_times; // of what was done; an answer knows it by nothing else
    std::set<std::string> m_threads; // that lost their first question
    std::vector<std::string> m_summaries; // of documents, in the graph
    std::set<std::string> m_entities; // that lost a relation
    std::set<Project> m_projects; // that lost something
    std::set<Project> m_unwanted_projects;
};

// Of projects, by their names. What was found out about one, and the project itself, stay on their computer.
Result<bool> has_anything_of(Connection&, VaultId const&, std::string_view project);
Result<void> erase_what_was_found_out(Connection&, VaultId const&, std::string_view project);
Result<void> erase_project(Connection&, VaultId const&, std::string_view project);

// Writes to a vault, or with a preview takes all back again.
Result<void> write_or_try(
    Storage&, VaultId const&, ErasurePreview const* preview, std::function<Result<void>(Connection&)> const& write);

} // namespace vembra::storage
