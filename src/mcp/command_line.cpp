#include "mcp/command_line.h"

#include "base/identifiers.h"
#include "base/lists.h"
#include "base/log.h"
#include "base/text.h"
#include "platform/environment.h"
#include "platform/open_file.h"
#include "storage/databases/vault_files.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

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
    std::string_view const chosen = platform::environment("VEMBRA_DB_PATH");
    if (!chosen.empty() && text::is_valid(chosen))
        return chosen;
    return storage::default_workstream_db_path();
}

bool asks_for_http(std::span<std::string_view const> arguments)
{
    static constexpr std::string_view PAIR[] = {"--transport", "http"};
    return std::search(arguments.begin(), arguments.end(), std::begin(PAIR), std::end(PAIR)) != arguments.end()
        || is_one_of("--transport=http", arguments);
}

uint16_t http_port(std::span<std::string_view const> arguments)
{
    constexpr uint16_t USUAL = 8787;
    auto const option = std::ranges::find(arguments, "--port");
    if (arguments.end() - option < 2)
        return USUAL;
    std::string_view number = option[1];
    if (number.starts_with('+'))
        number.remove_prefix(1);
    return text::number<uint16_t>(number).value_or(USUAL);
}

static Result<std::string> read_to_end(int file)
{
    std::string text;
    for (;;) {
        char buffer[4096];
        ssize_t const count = ::read(file, buffer, sizeof(buffer));
        if (count == 0 && !text::is_valid(text))
            return fail(ErrorCode::Invalid, "it is no valid UTF-8");
        if (count == 0)
            return text;
        if (count < 0 && errno != EINTR)
            return fail(ErrorCode::Io, std::strerror(errno));
        text.append(buffer, count > 0 ? size_t(count) : 0);
    }
}

// Every program on this machine may try, as often as it likes.
static Result<SecretBytes> checked(SecretBytes token)
{
    constexpr size_t SHORTEST = 16;
    if (token.size() < SHORTEST)
        return fail(ErrorCode::Invalid,
            fmt::format("The bearer token is too easy to guess: it needs {} characters or more. "
                        "\"openssl rand -hex 32\" prints a good one.",
                SHORTEST));
    return token;
}

// Takes what was read and wipes it.
static Result<SecretBytes> token_in(Result<std::string> text, std::string const& where, std::string const& if_empty)
{
    if (!text)
        return fail(std::move(text).error().prefixed(fmt::format("Failed reading bearer token {}: ", where)));
    WipedText const whole(std::move(*text));
    SecretBytes token(bytes_of(text::trim(whole.text())));
    if (token.empty())
        return fail(ErrorCode::Invalid, if_empty);
    return checked(std::move(token));
}

static Result<SecretBytes> token_in_file(std::string const& path)
{
    platform::OpenFile const file(::open(path.c_str(), O_RDONLY | O_CLOEXEC)); // which may also be a pipe
    Result<std::string> text = fail(ErrorCode::Io, std::strerror(errno));
    struct stat status { };
    if (file && ::fstat(file.get(), &status) == 0 && S_ISREG(status.st_mode) && (status.st_mode & 077) != 0)
        return fail(ErrorCode::Invalid,
            fmt::format(
                "Bearer token file '{}' is open to other users of this machine; run: chmod 600 '{}'", path, path));
    if (file)
        text = read_to_end(file.get());
    return token_in(
        std::move(text), fmt::format("file '{}'", path), fmt::format("Bearer token file '{}' was empty", path));
}

Result<SecretBytes> resolve_bearer_token(std::span<std::string_view const> arguments)
{
    for (std::string_view const argument : arguments) {
        if (argument == "--bearer-token" || argument.starts_with("--bearer-token="))
            return fail(ErrorCode::Invalid,
                "Refusing --bearer-token on CLI argv (exposes secret in process listing); use --bearer-token-stdin, "
                "--bearer-token-file <path>, or VEMBRA_MCP_BEARER_TOKEN.");
    }
    constexpr std::string_view FILE_OPTION = "--bearer-token-file";
    for (size_t i = 0; i < arguments.size(); ++i) {
        std::string_view const argument = arguments[i];
        if (argument == "--bearer-token-stdin")
            return token_in(
                read_to_end(STDIN_FILENO), "from stdin", "Bearer token provided via --bearer-token-stdin was empty");
        if (argument == FILE_OPTION && i + 1 == arguments.size())
            return fail(ErrorCode::Invalid, "--bearer-token-file requires a file path argument");
        if (argument == FILE_OPTION)
            return token_in_file(std::string(arguments[i + 1]));
        if (argument.starts_with(FILE_OPTION) && argument[FILE_OPTION.size()] == '=')
            return token_in_file(std::string(argument.substr(FILE_OPTION.size() + 1)));
    }
    if (std::string_view const chosen = platform::environment("VEMBRA_MCP_BEARER_TOKEN"); !chosen.empty())
        return checked(SecretBytes(bytes_of(chosen)));
    log::warn("vembra_mcp",
        "Nobody can connect, because no bearer token was chosen: use --bearer-token-stdin, "
        "--bearer-token-file <path>, or VEMBRA_MCP_BEARER_TOKEN");
    return SecretBytes(bytes_of("vb_mcp_" + random_uuid()));
}

} // namespace vembra::mcp
