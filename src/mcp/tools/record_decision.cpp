#include "base/text.h"
#include "daemon/knowledge/decisions.h"
#include "mcp/protocol/message.h"
#include "mcp/tools/memory_context.h"
#include "mcp/tools/tool.h"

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

constexpr size_t MOST_CHARACTERS = 8'000; // nobody reads more before saying yes

std::string clean(std::string_view text)
{
    return std::string(text::trim(without_invisible(text)));
}

Result<std::string> required_parameter(Json const& arguments, std::string_view name)
{
    auto const value = optional_text(arguments, name);
    if (!value)
        return fail(ErrorCode::Invalid, fmt::format("Missing required parameter '{}'", name));
    std::string cleaned = clean(*value);
    if (cleaned.empty())
        return fail(ErrorCode::Invalid, fmt::format("Parameter '{}' cannot be empty", name));
    return cleaned;
}

std::vector<std::string> tags_of(Json const& arguments)
{
    std::vector<std::string> tags;
    Json const given = member(arguments, "tags", Json::array());
    for (Json const& tag : given.is_array() ? given : Json::array()) {
        if (std::string cleaned = tag.is_string() ? clean(tag.get_ref<std::string const&>()) : ""; !cleaned.empty())
            tags.push_back(std::move(cleaned));
    }
    return tags;
}
} // namespace

Result<Decision> read_decision(Json const& arguments)
{
    Decision decision {.title = text::collapse_white_space(TRY(required_parameter(arguments, "title"))),
        .content = TRY(required_parameter(arguments, "content")),
        .category = clean(optional_text(arguments, "category").value_or("")),
        .tags = tags_of(arguments)};
    if (std::string project = clean(optional_text(arguments, "project_name").value_or("")); !project.empty())
        decision.project = std::move(project);
    if (decision.category.empty())
        decision.category = "decision";
    std::string const all = decision.title + "\n" + shown(decision);
    if (text::contains_any(text::ascii_lower(text::collapse_white_space(all)), INJECTIONS))
        return fail(
            ErrorCode::Invalid, "Rejected decision write: payload contains prompt-injection or override directives.");
    if (text::char_len(all) > MOST_CHARACTERS)
        return fail(ErrorCode::TooLarge,
            fmt::format("The user reads all of it before it is recorded: {} characters at most", MOST_CHARACTERS));
    return decision;
}

std::string shown(Decision const& decision)
{
    // No run of blanks or empty lines may push the rest out of sight.
    std::string text;
    for (std::string_view const line : text::each_line(decision.content)) {
        if (std::string const words = text::collapse_white_space(line); !words.empty())
            text += words + "\n";
    }
    text += "\nCategory: " + decision.category;
    if (decision.project)
        text += "\nProject: " + *decision.project;
    if (!decision.tags.empty())
        text += "\nTags: " + text::join(decision.tags, ", ");
    return text;
}

Result<ToolAnswer> record_decision(ToolCall const& call)
{
    Decision const decision = TRY(read_decision(call.arguments));
    auto const stored = daemon::record_decision_or_note(
        call.daemon, call.vault, decision.project, decision.title, decision.content, decision.category, decision.tags);
    if (!stored)
        return fail(stored.error().prefixed("Failed to persist and index decision: "));
    // Nothing of the text itself: whoever made the assistant write it mustn't speak through the program.
    nlohmann::ordered_json const answer = {
        {"status", "success"},
        {"action", "record_decision"},
        {"decision_id", stored->id},
        {"vault_id", stored->vault_id},
        {"created_at", stored->created_at},
        {"message", "Decision / note successfully recorded in Vembra vault"},
    };
    return ToolAnswer {.head = answer.dump(2),
        .audit_detail = fmt::format("title='{}' project='{}'", decision.title,
            decision.project ? fmt::format("Some(\"{}\")", *decision.project) : "None")};
}

} // namespace vembra::mcp::tools
