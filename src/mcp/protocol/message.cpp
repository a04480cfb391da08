#include "mcp/protocol/message.h"

#include "base/text.h"

namespace vembra::mcp {

namespace {
constexpr int DEEPEST_MESSAGE = 200; // copying a value takes some stack for each level

// Assistants shorten texts by a count that may end within an emoji, which leaves "\ud83d" without the "\ude00" that
// belongs to it. No parser takes that, and the client would wait in vain for the answer to a request without an id.
std::string without_half_characters(std::string_view json)
{
    auto const is_half = [&](size_t at, std::string_view digits) {
        return at + 6 <= json.size() && text::starts_with_ignoring_ascii_case(json.substr(at), "\\ud")
            && text::contains(digits, json[at + 3]);
    };
    constexpr std::string_view FIRST = "89abAB";
    constexpr std::string_view SECOND = "cdefCDEF";
    std::string result;
    for (size_t at = 0; at < json.size();) {
        bool const is_first = is_half(at, FIRST);
        bool const is_whole = is_first && is_half(at + 6, SECOND);
        size_t const length = is_whole ? 12 : json[at] == '\\' ? 2 : 1;
        if (!is_whole && (is_first || is_half(at, SECOND))) {
            result += "\\ufffd";
            at += 6;
        } else {
            result += json.substr(at, length);
            at += length;
        }
    }
    return result;
}
} // namespace

Json member(Json const& object, std::string_view name, Json otherwise)
{
    if (!object.is_object())
        return otherwise;
    auto const found = object.find(name);
    return found == object.end() || found->is_null() ? otherwise : *found;
}

Answer parse_message(std::string_view text)
{
    bool too_deep = false;
    auto const look = [&](int depth, Json::parse_event_t, Json&) {
        too_deep |= depth > DEEPEST_MESSAGE;
        return !too_deep;
    };
    Json message = Json::parse(text, look, false);
    if (message.is_discarded() && !too_deep)
        message = Json::parse(without_half_characters(text), look, false);
    if (too_deep)
        return Refusal(ProtocolError {error_code::INVALID_REQUEST, "The message is nested too deeply"});
    if (message.is_discarded())
        return Refusal(ProtocolError {error_code::PARSE, "Parse error"});
    return message;
}

Json error_response(Json id, ProtocolError error)
{
    Json body = {{"code", error.code}, {"message", std::move(error.message)}};
    if (!error.data.is_null())
        body["data"] = std::move(error.data);
    return {{"jsonrpc", "2.0"}, {"id", std::move(id)}, {"error", std::move(body)}};
}

} // namespace vembra::mcp
