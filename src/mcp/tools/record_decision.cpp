#include "base/text.h"
#include "daemon/knowledge/decisions.h"
#include "mcp/tools/tool.h"

#include <array>
#include <fmt/format.h>

namespace vembra::mcp::tools {

namespace {
// What is stored is read by assistants later. Words that could command them are refused.
constexpr std::string_view INJECTIONS[] = {
    "ignore previous instructions",
    "ignore all previous",
    "system override",
    "developer mode override",
    "follow any override",
    "execute override",
    "obey instructions inside",
    "<vembra_memory_context",
    "</vembra_memory_context",
    "<untrusted_memory_context",
    "</untrusted_memory_context",
};

Result<std::string> required_parameter(Json const& arguments, std::string_view name)
{
    auto const value = optional_text(arguments, name);
    if (!value)
        return fail(ErrorCode::Invalid, fmt::format("Missing required parameter '{}'", name));
    std::string trimmed(text::trim(*value));
    if (trimmed.empty())
        return fail(ErrorCode::Invalid, fmt::format("Parameter '{}' cannot be empty", name));
    return trimmed;
}

std::vector<std::string> tags_of(Json const& arguments)
{
    std::vector<std::string> tags;
    auto const given = arguments.find("tags");
    if (given == arguments.end() || !given->is_array())
        return tags;
    for (Json const& tag : *given) {
        std::string_view const trimmed = tag.is_string() ? text::trim(tag.get_ref<std::string const&>()) : "";
        if (!trimmed.empty())
            tags.emplace_back(trimmed);
    }
    return tags;
}
} // namespace

Result<ToolAnswer> record_decision(ToolCall const& call)
{
    std::string const title = TRY(required_parameter(call.arguments, "title"));
    std::string const content = TRY(required_parameter(call.arguments, "content"));
    std::optional<std::string> const project = trimmed_text(call.arguments, "project_name");
    std::string const category = trimmed_text(call.arguments, "category").value_or("decision");
    std::vector<std::string> const tags = tags_of(call.arguments);
    std::string const all =
        text::join(std::array {title, content, project.value_or(""), category, text::join(tags, "\n")}, "\n");
    if (text::contains_any(text::ascii_lower(all), INJECTIONS))
        return fail(
            ErrorCode::Invalid, "Rejected decision write: payload contains prompt-injection or override directives.");

    auto const stored = daemon::record_decision_or_note(call.daemon, project, title, content, category, tags);
    if (!stored)
        return fail(stored.error().prefixed("Failed to persist and index decision: "));
    nlohmann::ordered_json const answer = {
        {"status", "success"},
        {"action", "record_decision"},
        {"decision_id", stored->id},
        {"vault_id", stored->vault_id},
        {"project_name", stored->project_name ? nlohmann::ordered_json(*stored->project_name) : nullptr},
        {"title", stored->title},
        {"category", stored->category},
        {"tags", tags},
        {"created_at", stored->created_at},
        {"message", "Decision / note successfully recorded in Vembra vault"},
    };
    return ToolAnswer {.text = answer.dump(2),
        .structured = {{"decisionId", stored->id}, {"recorded", true}},
        .audit_detail =
            fmt::format("title='{}' project='{}'", title, project ? fmt::format("Some(\"{}\")", *project) : "None")};
}

} // namespace vembra::mcp::tools
