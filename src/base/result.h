#pragma once

#include <string>
#include <string_view>
#include <tl/expected.hpp>
#include <type_traits>
#include <utility>

namespace vembra {

// What a caller may branch on. The message is for people only.
enum class ErrorCode {
    Failed, // an operation's own refusal or failure, told by its message
    Invalid, // an input that breaks a rule
    NotFound, // the thing asked for isn't there
    Locked, // a key or an access right is missing for now; unlocking helps
    Unreadable, // stored data or a key can't be opened again
    Io, // the operating system refused a file operation
    Busy, // another program or thread holds it; trying again helps
    TableLocked, // another statement of this program holds the table
    ReadOnly, // the storage can't be written
    Full, // no space left
    CantOpen, // a database file can't be opened
    Database, // any other failure of the database engine
    NoRow, // a query that must give a row gave none
    Network, // the other side can't be reached or broke off
    Cancelled, // the caller or the user gave up
    TooLarge, // a limit on size, count or depth
};

struct Error {
    ErrorCode code = ErrorCode::Failed;
    std::string message;

    Error() = default;
    Error(std::string text)
        : message(std::move(text))
    {
    }
    Error(char const* text)
        : message(text)
    {
    }
    Error(ErrorCode code, std::string text)
        : code(code)
        , message(std::move(text))
    {
    }

    // The same failure, told from further up: "Failed to save: " and the cause.
    Error prefixed(std::string_view prefix) && { return {code, std::string(prefix) + message}; }
    Error prefixed(std::string_view prefix) const& { return Error(*this).prefixed(prefix); }
};

// A value or an error. One that nobody looks at is a warning, so that no failure is lost by accident.
template <typename T = void> class [[nodiscard]] Result : public tl::expected<T, Error> {
public:
    using Base = tl::expected<T, Error>;
    using Base::Base;
    Result(Base base)
        : Base(std::move(base))
    {
    }
};

using Failure = tl::unexpected<Error>;

inline Failure fail(Error error)
{
    return Failure(std::move(error));
}
inline Failure fail(ErrorCode code, std::string message)
{
    return Failure(Error(code, std::move(message)));
}

template <typename Expected> auto value_of(Expected&& result)
{
    if constexpr (!std::is_void_v<typename std::decay_t<Expected>::value_type>)
        return std::forward<Expected>(result).value();
}

} // namespace vembra

// The value of a Result, or a return from the calling function with its error.
#define TRY(...)                                                                                                       \
    ({                                                                                                                 \
        auto&& try_result = (__VA_ARGS__);                                                                             \
        if (!try_result) [[unlikely]]                                                                                  \
            return ::vembra::Failure(std::move(try_result).error());                                                   \
        ::vembra::value_of(std::move(try_result));                                                                     \
    })
