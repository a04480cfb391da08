#pragma once

#include "connectors/credentials.h"
#include "net/endpoints.h"
#include "records/vault_id.h"

#include <array>
#include <functional>
#include <mutex>
#include <stop_token>
#include <vector>

namespace vembra::ingestor {
class Ingestor;
}
namespace vembra::storage {
struct ErasurePreview;
}
namespace vembra::vector {
class Embedder;
}

namespace vembra::connectors {

class Session;
struct Source;

struct ConnectorStatus {
    ConnectorKind kind = ConnectorKind::GoogleCalendar;
    std::string label;
    std::string name; // the same in a sentence
    bool configured = false;
    std::optional<std::string> detail; // the workspace
    std::optional<int64_t> brought_ms; // when something new came last
    uint64_t items = 0; // that are kept of it
    std::optional<std::string> problem; // why nothing comes, and what helps
    bool signs_in = false; // the account portal can connect it

    static records::RecordTable const& record();
};

// The services that the user has connected. One object serves all threads of a program.
class Connectors {
public:
    Connectors(std::shared_ptr<storage::Storage>, ingestor::Ingestor&, std::shared_ptr<vector::Embedder>, net::Outside);

    // All kinds in their order, and what a vault has of them.
    std::vector<ConnectorStatus> statuses(VaultId const&);

    // By hand or after a sign-in. Whether the service takes it shows when something is fetched.
    Result<void> connect(ConnectorKind, std::string_view secret);
    Result<void> choose_workspace(ConnectorKind, std::string_view name); // of what the sign-in opens
    Result<void> disconnect(ConnectorKind); // ends what is just being fetched
    // Erases what a vault has of it. With a preview it only tells what would go.
    Result<void> forget(ConnectorKind, VaultId const&, storage::ErasurePreview* preview = nullptr);

    std::vector<ConnectorKind> due(); // the connected services that are to be asked again
    // Takes over what has changed in a service since the last time, and what is gone there. Gives the number of items
    // that are new or changed. What came before an error stays, and the next time goes on from there.
    Result<uint64_t> fetch(
        ConnectorKind, VaultId const&, std::optional<std::string> const& target = {}, std::stop_token = {});

    // What comes in right now mustn't outlive what is about to be erased.
    void end_fetching();

    // What the user signed in with, renewed when it is about to end.
    Result<ConnectorOAuthBundle> load_fresh_credentials(ConnectorKind);

    // The browser's extension shows the token that the last pairing has given it.
    Result<std::string> pair_clipper();
    Result<void> load_clipper_token(); // of an earlier start
    bool is_clipper_token(std::string_view) const; // never waits for a disk
    void set_clipper_problem(std::optional<std::string>); // why no page can arrive

    net::Outside const& outside() const { return m_outside; }

private:
    struct Pass;
    Result<uint64_t> fetch_with(Session&, ConnectorKind, VaultId const&, std::string_view target);
    Result<uint64_t> fetch_items(Session&, ConnectorKind, VaultId const&, std::string_view target);
    Result<std::string> cursor_of(Pass const&, std::string const& row);
    Result<void> save_cursor(Pass const&, std::string const& row, std::optional<std::string>);
    Result<void> read(Pass&, Source const&);
    Result<void> look_for_the_rest(Pass&, Source const&);
    Result<void> erase_unseen(Pass&, Source const&, std::function<bool(std::string const& external_id)> const& is_gone);
    Result<ConnectorOAuthBundle> load_credentials(ConnectorKind, bool& is_refused);
    Result<void> renew(Session& portal, ConnectorKind, ConnectorOAuthBundle&);

    std::shared_ptr<storage::Storage> m_storage;
    ingestor::Ingestor& m_ingestor;
    std::shared_ptr<vector::Embedder> m_embedder;
    net::Outside const m_outside;

    struct State {
        std::mutex credentials; // held while they change: services take a renewal once
        std::mutex fetching;
        std::mutex mutex; // of what follows
        std::optional<std::string> problem; // of the last time, in words
        int64_t next_ms = 0; // when its turn is
        std::stop_source running {std::nostopstate};
    };
    std::array<State, KINDS> m_states;
    mutable std::mutex m_clipper_mutex;
    SecretBytes m_clipper_token; // empty before the first pairing
};

} // namespace vembra::connectors
