#pragma once

#include "base/events.h"
#include "base/json/reader.h"
#include "records/record.h"

#include <array>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>

namespace vembra::daemon {
class DaemonRuntimeState;
}
namespace vembra::app {
class Shell;
}

// What the program can do, by name. A command is a name, its arguments and a function on the runtime state; it knows no
// window, so that the desktop program, the tests and a test tool call it alike.
namespace vembra::commands {

struct Context {
    daemon::DaemonRuntimeState& daemon;
    EventSink& events;
    std::stop_token stop {}; // the caller gave up; commands that take long heed it
    app::Shell* shell = nullptr; // only the desktop program's own commands use the windows

    template <typename T> void emit(std::string_view event, T const& value) const
    {
        events.emit(event, records::serialize(value));
    }
};

// An argument: the caller opened this channel and hears what is sent on it.
struct Channel {
    uint32_t id = 0;
};

} // namespace vembra::commands

template <> struct vembra::records::ScriptType<vembra::commands::Channel> {
    static std::string of(std::vector<RecordTable const*>&) { return "Channel"; }
};

namespace vembra::commands {

// The members of a call's arguments object.
class Arguments {
public:
    Arguments(std::string_view command, std::string_view json);

    template <typename T> Result<T> get(std::string_view key) const
    {
        std::optional<std::string_view> const json = find(key);
        if constexpr (records::IS_OPTIONAL<T>) {
            if (!json || *json == "null")
                return T();
            return TRY(get<typename T::value_type>(key));
        } else {
            if (!json)
                return missing(key);
            if constexpr (std::is_same_v<T, Channel>) {
                return channel(TRY(get<std::string>(key)));
            } else {
                json::Reader reader = json::Reader::of_single_value(*json);
                T value {};
                if (auto const read = records::read_value(reader, value); !read)
                    return invalid(key, read.error().message);
                return value;
            }
        }
    }

    // An error when there is any member but these, or no object at all.
    Result<void> expect_only(std::span<std::string_view const> keys) const;

private:
    std::optional<std::string_view> find(std::string_view key) const;
    Failure missing(std::string_view key) const;
    Failure invalid(std::string_view key, std::string_view cause) const;
    static Result<Channel> channel(std::string_view value);

    std::string_view m_command;
    std::vector<std::pair<std::string, std::string_view>> m_members;
    bool m_is_object = false;
};

// What becomes of members that a command doesn't know. Where one of them was meant to limit what is erased, it mustn't
// be ignored.
enum class UnknownMembers { Ignored, Refused };

class CommandRegistry {
public:
    // `function` takes the context and one parameter for each key, in their order. An optional parameter's key may be
    // missing or null. `label` names the work should it throw.
    template <typename Value, typename... Parameters>
    void add(std::string_view name, std::string_view label, std::array<std::string_view, sizeof...(Parameters)> keys,
        Result<Value> (*function)(Context const&, Parameters...), UnknownMembers unknown = UnknownMembers::Ignored)
    {
        add(
            name, label,
            [keys, function, unknown](Context const& context, Arguments const& arguments) -> Result<std::string> {
                if (unknown == UnknownMembers::Refused)
                    TRY(arguments.expect_only(keys));
                return run(context, arguments, keys, function, std::index_sequence_for<Parameters...>());
            },
            [keys](std::vector<records::RecordTable const*>& met) -> ScriptSignature {
                return {{keys.begin(), keys.end()}, {records::ScriptType<std::decay_t<Parameters>>::of(met)...},
                    records::ScriptType<Value>::of(met)};
            });
    }

    // These wait until the user has unlocked the memory: titles and summaries could be read without the passphrase.
    void refuse_while_locked(CommandRegistry const& those);

    bool has(std::string_view command) const { return m_commands.contains(command); }

    // Runs a command on this thread. The answer is JSON; an error's message is what the user reads.
    Result<std::string> call(Context const&, std::string_view command, std::string_view arguments) const;

    // How the page calls each command, in TypeScript: name, arguments and answer. Records that they name join `met`.
    std::string script_types(std::vector<records::RecordTable const*>& met) const;

private:
    using Function = std::function<Result<std::string>(Context const&, Arguments const&)>;
    struct ScriptSignature {
        std::vector<std::string_view> keys;
        std::vector<std::string> parameters;
        std::string answer;
    };
    using Signature = std::function<ScriptSignature(std::vector<records::RecordTable const*>&)>;
    struct Command {
        std::string label;
        Function function;
        Signature signature;
        bool needs_open_memory = false;
    };

    void add(std::string_view name, std::string_view label, Function, Signature);

    template <typename Value, typename... Parameters, size_t... Indices>
    static Result<std::string> run(Context const& context, [[maybe_unused]] Arguments const& arguments,
        [[maybe_unused]] std::array<std::string_view, sizeof...(Parameters)> const& keys,
        Result<Value> (*function)(Context const&, Parameters...), std::index_sequence<Indices...>)
    {
        using Taken = std::tuple<std::decay_t<Parameters>...>;
        [[maybe_unused]] Taken taken;
        Result<void> reading;
        // The first argument that fails ends the call; later ones aren't looked at.
        (void)([&] {
            auto value = arguments.template get<std::tuple_element_t<Indices, Taken>>(keys[Indices]);
            if (!value)
                reading = fail(std::move(value).error());
            else
                std::get<Indices>(taken) = std::move(*value);
            return reading.has_value();
        }() && ...);
        TRY(reading);
        if constexpr (std::is_void_v<Value>) {
            TRY(function(context, std::move(std::get<Indices>(taken))...));
            return "null";
        } else {
            return records::serialize(TRY(function(context, std::move(std::get<Indices>(taken))...)));
        }
    }

    std::map<std::string, Command, std::less<>> m_commands;
};

// All commands of the program.
CommandRegistry const& registry();

} // namespace vembra::commands
