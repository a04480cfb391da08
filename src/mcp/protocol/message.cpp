#include "mcp/protocol/message.h"

#include "base/text.h"

namespace vembra::mcp {

namespace {
constexpr int DEEPEST_MESSAGE = 200; // copying a value takes some stack for each level

// Counted beforehand, because a parser that is watched compares each object with all those before it in a list.
bool is_too_deep(std::string_view json)
{
    int depth = 0;
    bool is_text = false;
    for (size_t at = 0; at < json.size() && depth <= DEEPEST_MESSAGE; ++at) {
        char const c = json[at];
        if (c == '"')
            is_text = !is_text;
        else if (is_text)
            at += c == '\\';
        else if (c == '[' || c == '{')
            ++depth;
        else if (c == ']' || c == '}')
            --depth;
    }
    return depth > DEEPEST_MESSAGE;
}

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
    if (is_too_deep(text))
        return Refusal(ProtocolError {error_code::INVALID_REQUEST, "The message is nested too deeply"});
    Json message = Json::parse(text, nullptr, false);
    if (message.is_discarded())
        message = Json::parse(without_half_characters(text), nullptr, false);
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
