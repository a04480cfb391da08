#include "mcp/command_line.h"

#include "base/lists.h"
#include "base/text.h"
#include "storage/databases/vault_files.h"

#include <algorithm>
#include <cstdlib>

namespace vembra::mcp {

static std::string_view database_option(std::span<std::string_view const> arguments)
{
    for (size_t i = 0; i < arguments.size(); ++i) {
        std::string_view const argument = arguments[i];
        std::string_view value;
        if (argument == "--db" || argument == "-d" || argument == "--db-path") {
            if (++i == arguments.size())
                return {};
            value = arguments[i];
        } else if (argument.starts_with("--db-path=") || argument.starts_with("--db=")) {
            value = argument.substr(argument.find('=') + 1);
        }
        if (value = text::trim(value); !value.empty())
            return value;
    }
    return {};
}

std::filesystem::path resolve_db_path(std::span<std::string_view const> arguments)
{
    if (std::string_view const chosen = database_option(arguments); !chosen.empty())
        return chosen;
    char const* const variable = std::getenv("VEMBRA_DB_PATH");
    if (std::string_view const chosen = text::trim(variable ? variable : ""); !chosen.empty() && text::is_valid(chosen))
        return chosen;
    return storage::default_workstream_db_path();
}

bool asks_for_http(std::span<std::string_view const> arguments)
{
    static constexpr std::string_view PAIR[] = {"--transport", "http"};
    return std::search(arguments.begin(), arguments.end(), std::begin(PAIR), std::end(PAIR)) != arguments.end()
        || is_one_of("--transport=http", arguments);
}

} // namespace vembra::mcp
