#include "mcp/command_line.h"
#include "places.h"
#include "support/program.h"
#include "support/temporary_home.h"

#include <cstdlib>
#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>

using namespace vembra;

using Arguments = std::vector<std::string_view>;

TEST(CommandLine, a_port_that_is_none_counts_as_not_given)
{
    for (auto const& [arguments, port] : std::initializer_list<std::pair<Arguments, int>> {
             {{"--port", "9000"}, 9000},
             {{"--port", "+9000", "--port", "1"}, 9000},
             {{"--port", "0"}, 0},
             {{"--port", "70000"}, 8787},
             {{"--port", " 9000"}, 8787},
             {{"--port", "++9000"}, 8787},
             {{"--port=9000", "--port"}, 8787},
             {{}, 8787},
         })
        EXPECT_EQ(mcp::http_port(arguments), port);
}

TEST(CommandLine, a_token_comes_from_a_place_that_others_cannot_read)
{
    test::TemporaryHome const home;
    std::string const file = home.path() / "token";
    std::string const blank = home.path() / "blank";
    std::string const missing = home.path() / "missing";
    std::string const shared = home.path() / "shared";
    std::string const weak = home.path() / "weak";
    for (auto const& [path, text] :
        {std::pair(file, " from file, and long\n"), {blank, " \n"}, {shared, "long, but known"}, {weak, "1"}}) {
        std::ofstream(path) << text;
        ::chmod(path.c_str(), path == shared ? 0640 : 0600);
    }
    std::string const joined = "--bearer-token-file=" + file;
    auto const token = [](Arguments const& arguments) {
        auto const found = mcp::resolve_bearer_token(arguments);
        return found ? std::string(text_of(found->view())) : "error: " + found.error().message;
    };

    std::string const first = token({});
    EXPECT_TRUE(first.starts_with("vb_mcp_") && first.size() == 43 && first != token({})) << first;
    ::setenv("VEMBRA_MCP_BEARER_TOKEN", " from environment ", 1);
    std::string const refused = "error: Refusing --bearer-token on CLI argv (exposes secret in process listing); use "
                                "--bearer-token-stdin, --bearer-token-file <path>, or VEMBRA_MCP_BEARER_TOKEN.";
    for (auto const& [arguments, expected] : std::initializer_list<std::pair<Arguments, std::string>> {
             {{"--port", "1"}, "from environment"},
             {{"--bearer-token-file", file, "--bearer-token-stdin"}, "from file, and long"},
             {{joined}, "from file, and long"},
             {{"--bearer-token-file", file, "--bearer-token=x"}, refused},
             {{"--bearer-token", "x"}, refused},
             {{"--bearer-token-file"}, "error: --bearer-token-file requires a file path argument"},
             {{"--bearer-token-file", blank}, fmt::format("error: Bearer token file '{}' was empty", blank)},
             {{"--bearer-token-file", shared},
                 fmt::format(
                     "error: Bearer token file '{0}' is open to other users of this machine; run: chmod 600 '{0}'",
                     shared)},
             {{"--bearer-token-file", weak},
                 "error: The bearer token is too easy to guess: it needs 16 characters or more. \"openssl rand -hex "
                 "32\" "
                 "prints a good one."},
             {{"--bearer-token-file", missing},
                 fmt::format("error: Failed reading bearer token file '{}': No such file or directory", missing)},
         })
        EXPECT_EQ(token(arguments), expected);
    ::unsetenv("VEMBRA_MCP_BEARER_TOKEN");
}

TEST(CommandLine, a_server_without_its_token_does_not_start)
{
    test::TemporaryHome const home;
    EXPECT_EQ(test::output_of(fmt::format("VEMBRA_LOG=off {}/vembra-mcp --db {}/memory.db --transport http "
                                          "--bearer-token-stdin </dev/null",
                  VEMBRA_BIN_DIR, home.path().string())),
        "FATAL [vembra-mcp]: Bearer token provided via --bearer-token-stdin was empty\nexit 1");
}
