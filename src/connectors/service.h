#pragma once

#include "base/result.h"
#include "connectors/credentials.h"
#include "net/endpoints.h"
#include "net/http_client.h"
#include "records/documents.h"

#include <chrono>
#include <functional>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::connectors {

// How a failed request is told: each is followed by the cause.
struct Wording {
    std::string unsent; // "GitHub sync failed: "
    std::string refused; // "GitHub HTTP "
    std::string unreadable; // "GitHub JSON: "
};
Wording wording_of_sync(std::string_view service);

// Whether the same request may well succeed later, so that nothing may be concluded from it.
bool is_passing(Error const&);

// Whether something is there, by the answer to a question for it. Who isn't let in can't say that it is gone.
Result<bool> exists(Result<nlohmann::json> const& answer);

// An address that a browser opens; empty for anything else, which could be a file or a command of this machine.
std::string web_address(std::string);

// "2024-05-01T09:30:00.0000000+02:00". A day alone is no time.
std::optional<int64_t> moment(std::string_view);
std::string utc_text(int64_t ms);
// How a time compares with what SyncedItem::changed says.
std::string text_of_change(ConnectorKind, int64_t ms);

// One conversation with a service, with the user's token. An error says by its code what helps: ErrorCode::Locked a new
// sign-in, Busy waiting, Network trying again.
class Session {
public:
    Session(
        net::Outside const& outside, Clock const& clock, ConnectorOAuthBundle const& credentials, std::stop_token stop)
        : m_outside(outside)
        , m_clock(clock)
        , m_credentials(credentials)
        , m_stop(std::move(stop))
    {
    }

    net::Endpoints const& endpoints() const { return m_outside.endpoints; }
    ConnectorOAuthBundle const& credentials() const { return m_credentials; }
    std::stop_token stop() const { return m_stop; }

    // The request gets the token, if there is one, unless it has an Authorization of its own.
    Result<nlohmann::json> ask(net::HttpRequest, Wording const&);
    // How long the service wants to be left alone, as it said last.
    int64_t pause_seconds() const { return m_pause_seconds; }
    // What the service says, as it may be shown: in one short line, and without the token.
    std::string quoted(std::string_view) const;
    // The service doesn't take the token any more.
    bool is_refused() const { return m_is_refused; }
    void note_refusal() { m_is_refused = true; }

private:
    Result<net::HttpResponse> send(net::HttpRequest&);

    net::Outside const& m_outside;
    Clock const& m_clock;
    ConnectorOAuthBundle const& m_credentials;
    std::stop_token const m_stop;
    int64_t m_pause_seconds = 0;
    bool m_is_refused = false;
};

// One entry of a service, as it is there now.
struct SyncedItem {
    std::string external_id; // within the service
    std::string title;
    std::string content;
    std::string url;
    std::optional<std::string> project;
    records::DocumentSourceKind source_kind = records::DocumentSourceKind::Markdown;
    std::string changed; // when; the service's own text, which grows with time
};

// A part of a service that is read on its own: a repository's issues, a channel.
struct Source {
    struct Page {
        std::vector<SyncedItem> items; // the last changed first
        std::string next; // where it goes on; empty at the end
    };
    std::string name; // empty when the service has only one
    // What was changed before `known` may be left out.
    std::function<Result<Page>(std::string const& from, std::string const& known)> read;

    // How items are noticed that are gone: those whose identifiers begin so are asked for, in turn.
    std::string id_prefix = {};
    std::function<Result<bool>(std::string const& external_id)> has = {};
    // Or nobody has to ask, because identifiers grow with time and a page leaves out none of its time.
    bool is_gapless = false;
};
using Sources = Result<std::vector<Source>>;

// `target` is what the user chose for this time: a repository, a project, a channel. It may be blank.
Sources sources_of(ConnectorKind, Session&, std::string_view target);
Sources github_sources(Session&, std::string_view target);
Sources notion_sources(Session&, std::string_view target);
Sources linear_sources(Session&, std::string_view target);
Sources jira_sources(Session&, std::string_view target);
Sources slack_sources(Session&, std::string_view target);

// What going out needs of the same services.
Result<nlohmann::json> ask_linear(Session&, std::string_view query, nlohmann::json const& variables, Wording const&);
Result<nlohmann::json> ask_jira(Session&, net::HttpRequest, Wording const&);
struct JiraSite {
    std::string api;
    std::string address; // for people; empty when it isn't known
};
Result<JiraSite> resolve_cloud_workspace(Session&, std::string_view target);
std::string slack_link(Session const&, std::string_view channel, std::string_view message_time);

} // namespace vembra::connectors
