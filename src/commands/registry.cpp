#include "commands/registry.h"

#include "base/text.h"
#include "commands/account_commands.h"
#include "commands/activity_commands.h"
#include "commands/assistant_commands.h"
#include "commands/capture_commands.h"
#include "commands/chat_commands.h"
#include "commands/compliance_commands.h"
#include "commands/connector_commands.h"
#include "commands/document_commands.h"
#include "commands/knowledge_commands.h"
#include "commands/meeting_commands.h"
#include "commands/model_commands.h"
#include "commands/organisation_commands.h"
#include "commands/search_commands.h"
#include "commands/session_commands.h"
#include "commands/space_commands.h"
#include "commands/storage_commands.h"
#include "commands/sync_commands.h"
#include "commands/thread_commands.h"
#include "commands/update_commands.h"
#include "commands/user_keys.h"
#include "commands/vault_commands.h"
#include "daemon/runtime/runtime_state.h"
#include "rules/secrets.h"

#include <algorithm>
#include <exception>
#include <fmt/format.h>

namespace vembra::commands {

Arguments::Arguments(std::string_view command, std::string_view json)
    : m_command(command)
{
    json::Reader reader(json);
    if (reader.peek() != json::Reader::Kind::Object)
        return; // what is no object has no members
    auto const read = reader.object([&](std::string_view key) -> Result<void> {
        std::string name(key);
        m_members.emplace_back(std::move(name), TRY(reader.raw()));
        return {};
    });
    m_is_object = read.has_value();
    if (!read)
        m_members.clear();
}

Result<void> Arguments::expect_only(std::span<std::string_view const> keys) const
{
    if (!m_is_object)
        return invalid("", "they are no JSON object");
    for (auto const& [name, value] : m_members) {
        if (std::ranges::find(keys, name) == keys.end())
            return invalid(name, "there is no such argument");
    }
    return {};
}

std::optional<std::string_view> Arguments::find(std::string_view key) const
{
    auto const found =
        std::find_if(m_members.rbegin(), m_members.rend(), [&](auto& member) { return member.first == key; });
    return found == m_members.rend() ? std::nullopt : std::optional(found->second);
}

Failure Arguments::missing(std::string_view key) const
{
    return invalid(key, fmt::format("command {} missing required key {}", m_command, key));
}

Failure Arguments::invalid(std::string_view key, std::string_view cause) const
{
    // The reader quotes what it can't use, and that may be a key.
    return fail(ErrorCode::Invalid,
        fmt::format("invalid args `{}` for command `{}`: {}", key, m_command, rules::redact_secrets(cause)));
}

Result<Channel> Arguments::channel(std::string_view value)
{
    constexpr std::string_view PREFIX = "__CHANNEL__:";
    auto const id = value.starts_with(PREFIX) ? text::number<uint32_t>(value.substr(PREFIX.size())) : std::nullopt;
    if (id)
        return Channel {*id};
    return fail(ErrorCode::Invalid,
        fmt::format("invalid channel value `{}`, expected a string in the `__CHANNEL__:ID` format", value));
}

void CommandRegistry::add(std::string_view name, std::string_view label, Function function, Signature signature)
{
    m_commands.emplace(name, Command {std::string(label), std::move(function), std::move(signature)});
}

std::string CommandRegistry::script_types(std::vector<records::RecordTable const*>& met) const
{
    std::string result;
    for (auto const& [name, command] : m_commands) {
        auto const [keys, parameters, answer] = command.signature(met);
        std::string arguments;
        for (size_t i = 0; i < keys.size(); ++i)
            arguments +=
                fmt::format(" {}{}: {};", keys[i], parameters[i].ends_with("| null") ? "?" : "", parameters[i]);
        result += fmt::format("    \"{}\": {{ arguments: {{{} }}; answer: {} }};\n", name, arguments, answer);
    }
    return result;
}

void CommandRegistry::refuse_while_locked(CommandRegistry const& those)
{
    for (auto const& [name, command] : those.m_commands)
        m_commands.at(name).needs_open_memory = true;
}

static Result<bool> is_locked(daemon::DaemonRuntimeState& daemon)
{
    daemon::ActiveVault const active = daemon.active_vault();
    return !active.key->holds_key() && TRY(daemon::vault_state(daemon.storage(), active)).is_vault_locked;
}

Result<std::string> CommandRegistry::call(
    Context const& context, std::string_view command, std::string_view arguments) const
{
    auto const found = m_commands.find(command);
    if (found == m_commands.end())
        return fail(ErrorCode::NotFound, fmt::format("Command {} not found", command));
    if (found->second.needs_open_memory && TRY(is_locked(context.daemon)))
        return fail(ErrorCode::Locked, "Vault is locked");
    try {
        return found->second.function(context, Arguments(command, arguments));
    } catch (std::exception const& error) {
        return fail(fmt::format("{} worker join error: {}", found->second.label, error.what()));
    }
}

CommandRegistry const& registry()
{
    static CommandRegistry const commands = [] {
        CommandRegistry result;
        add_account_commands(result);
        add_activity_commands(result);
        add_assistant_commands(result);
        add_capture_commands(result);
        add_chat_commands(result);
        add_compliance_commands(result);
        add_connector_commands(result);
        add_document_commands(result);
        add_knowledge_commands(result);
        add_meeting_commands(result);
        add_model_commands(result);
        add_organisation_commands(result);
        add_organisation_sign_in_commands(result);
        add_privacy_commands(result);
        add_search_commands(result);
        add_reranker_commands(result);
        add_session_commands(result);
        add_space_commands(result);
        add_speech_commands(result);
        add_storage_commands(result);
        add_sync_commands(result);
        add_thread_commands(result);
        add_update_commands(result);
        add_user_key_commands(result);
        add_vault_commands(result);

        CommandRegistry telling; // of the memory, or adding to it
        for (auto const add : {add_activity_commands, add_capture_commands, add_chat_commands, add_document_commands,
                 add_knowledge_commands, add_meeting_commands, add_search_commands, add_session_commands,
                 add_space_commands, add_thread_commands})
            add(telling);
        result.refuse_while_locked(telling);
        return result;
    }();
    return commands;
}

} // namespace vembra::commands
