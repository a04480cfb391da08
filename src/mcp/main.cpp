#include "base/background_job.h"
#include "base/lists.h"
#include "base/log.h"
#include "base/pause.h"
#include "base/work_pool.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/vault_bridge/client.h"
#include "mcp/catalogue.h"
#include "mcp/command_line.h"
#include "mcp/handler.h"
#include "mcp/tools/tool.h"
#include "mcp/transport/http.h"
#include "mcp/transport/stdio.h"
#include "platform/data_folders.h"
#include "rules/personal_data.h"
#include "rules/secrets.h"
#include "storage/program/audit_log.h"
#include "storage/vaults/vault_profiles.h"

#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>
#include <vector>

using namespace vembra;

static constexpr std::string_view TARGET = "vembra_mcp";

// A client may start the server with one of its standard streams closed. The next file to be opened would take the
// stream's place, and get the answers or the log written into it.
static void fill_closed_streams()
{
    int file = ::open("/dev/null", O_RDWR);
    while (file >= 0 && file <= STDERR_FILENO)
        file = ::open("/dev/null", O_RDWR);
    ::close(file);
}

// The client may be gone already; that is no reason to end otherwise than planned.
static void write_line(FILE* stream, std::string line)
{
    line += '\n';
    std::fwrite(line.data(), 1, line.size(), stream);
    std::fflush(stream);
}

// The client that started the server reads only protocol messages, so it is told in one why the server ends.
static void report_offline_database(std::filesystem::path const& path, std::string const& cause)
{
    log::error(TARGET, "Failed to open database at {}: {}; local database offline. Exiting.", path.string(), cause);
    write_line(stderr, fmt::format("FATAL [vembra-mcp]: Failed to open database at {}: {}", path.string(), cause));
    mcp::Json const message = {{"jsonrpc", "2.0"}, {"id", nullptr},
        {"error",
            {{"code", -32000}, {"message", "Vembra local database offline: " + cause},
                {"data", {{"kind", "DatabaseOffline"}, {"path", path.string()}}}}}};
    write_line(stdout, message.dump(-1, ' ', false, mcp::Json::error_handler_t::replace));
}

static Result<void> serve(mcp::RequestHandler& handler)
{
    mcp::Session session(handler);
    return mcp::serve_stdio(session, STDIN_FILENO, STDOUT_FILENO);
}

static Result<void> serve(mcp::RequestHandler& handler, mcp::HttpTransport::Options options)
{
    TRY(mcp::HttpTransport::start(handler, std::move(options)))->serve();
    return {};
}

static constexpr char USAGE[] =
    "vembra-mcp answers assistants on standard input and output, in the Model Context Protocol.\n"
    "  --db FILE                 another memory than the user's own\n"
    "  --transport http          over HTTP on this machine instead; --port NUMBER chooses the port\n"
    "  --bearer-token-file FILE  what such clients have to know; --bearer-token-stdin reads it from standard input\n";

int main(int count, char** values)
{
    std::signal(SIGPIPE, SIG_IGN);
    fill_closed_streams();
    std::vector<std::string_view> const arguments(values, values + count);
    if (is_one_of("--help", arguments) || is_one_of("-h", arguments)) {
        std::fputs(USAGE, stdout);
        return 0;
    }
    log::start("info,vembra_mcp=debug");
    // What the first question needs, while the client still says hello.
    WorkPool::shared().post([] { (void)rules::redact_secrets(mcp::tool_list().dump()); });
    log::info(TARGET, "Starting Vembra Universal Model Context Protocol (MCP) Server");

    auto const found = platform::follow_noted_data_home();
    std::filesystem::path const path = mcp::resolve_db_path(arguments);
    if (!found) {
        report_offline_database(path, found.error().message);
        return 1;
    }
    log::info(TARGET, "Connecting to Vembra local SQLite WAL database at: {}", path.string());
    auto daemon = daemon::DaemonRuntimeState::open({.database = path});
    if (!daemon) {
        report_offline_database(path, daemon.error().message);
        return 1;
    }
    log::info(TARGET, "Connected to Vembra local SQLite WAL database at {}", path.string());
    daemon::LentKeys const keys(**daemon);
    if (auto const vault = mcp::tools::open_vault(**daemon); !vault)
        log::warn(TARGET, "Active vault is currently passphrase-locked at startup: {}", vault.error().message);
    else
        WorkPool::shared().post([strict = keeps_personal_data_strictly(
                                     storage::vault_profile_in_force((*daemon)->storage(), *vault).compliance_mode)] {
            (void)rules::redact_phi("", strict);
            (void)rules::redact_secrets("\u2013"); // for answers with more than ASCII
        });

    BackgroundJob overviews; // looking for those that are missing would hold up the first question
    overviews.start([&](std::stop_token stop) {
        if (pause(stop, std::chrono::seconds(2)))
            (*daemon)->overviews().resume();
    });
    log::info(TARGET, "Vembra MCP Server initialized with {} tools over stdio transport", mcp::tool_list().size());
    mcp::McpServerHandler handler(*daemon);
    Result<void> served;
    if (mcp::asks_for_http(arguments)) {
        auto token = mcp::resolve_bearer_token(arguments);
        if (!token) {
            log::error(TARGET, "Invalid HTTP bearer token configuration: {}", token.error().message);
            write_line(stderr, "FATAL [vembra-mcp]: " + token.error().message);
            return 1;
        }
        log::info(TARGET, "Vembra MCP Streamable HTTP bearer authentication configured (secret omitted from logs)");
        served = serve(
            handler, {.port = mcp::http_port(arguments), .token = std::move(*token), .note_guesses = [&](size_t count) {
                          storage::note_audit_event((*daemon)->storage(), (*daemon)->active_vault_id(),
                              "MCP_ACCESS_REFUSED", fmt::format("{} requests over HTTP with a wrong token", count));
                      }});
    } else {
        served = serve(handler);
    }
    if (!served) {
        log::error(TARGET, "Vembra MCP Server error: {}", served.error().message);
        write_line(stderr, "Error: " + served.error().message);
        return 1;
    }
    log::info(TARGET, "Vembra MCP Server shutdown cleanly");
    return 0;
}
