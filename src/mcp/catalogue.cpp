#include "mcp/catalogue.h"

#include <vector>

namespace vembra::mcp {

namespace {

struct Property {
    std::string_view name;
    std::string_view type;
    std::string_view description;
    std::vector<std::string_view> choices = {};
    bool required = false;
};

struct Tool {
    std::string_view name;
    std::string_view title;
    std::string_view description;
    std::vector<Property> arguments;
    bool writes = false;
};

std::vector<Tool> const TOOLS = {
    {"ask_memory", "Ask Vembra Memory",
        "First choice for a question about the user's notes, documents or decisions. Check dates: older notes may be "
        "outdated.",
        {{"query", "string", "The whole question, as the user put it", {}, true},
            {"scope", "string", "@doc:TITLE, @file:PATH, @project:NAME, @workspace, @branch:NAME or @today"},
            {"tier", "string", "Who writes the answer; extractive quotes and is the default",
                {"local", "cloud", "extractive", "sampling"}}}},
    {"search_workstream", "Search Workstream",
        "Find pages, files and windows that the user had open, with time and address.",
        {{"query", "string",
             "Words of a title or address, a time, or both: \"hotel\", \"2026-12-10 14:30\", \"labels 14 to 20 "
             "December\"",
             {}, true},
            {"limit", "integer", "15 by default, 50 at most"}}},
    {"search_documents", "Search Documents",
        "Find passages (but no decisions) by keywords, when `ask_memory` finds nothing or several are needed.",
        {{"query", "string", "Keywords", {}, true},
            {"source_kind", "string",
                "Only one kind: pdf, docx, xlsx, csv, markdown, plain_text, html, email, code, ..."},
            {"limit", "integer", "10 by default, 30 at most"}}},
    {"get_document_chunks", "Get Document Chunks",
        "Read a document that another tool has named, from its beginning or from a later place.",
        {{"artifact_id", "string", "Its path", {}, true}, {"from_chunk", "integer", "The number beside an excerpt"}}},
    {"get_daily_standup", "Get Daily Standup", "Report what the user worked on today and on the last working day.",
        {{"target_platform", "string", "", {"slack", "teams", "linear", "markdown", "json"}}}},
    {"get_project_context", "Get Project Context",
        "See where a project stands: decisions, documents, time, branch, last commits, changed files.",
        {{"project_name", "string", "The one with the most time, if omitted"}}},
    {"get_active_context", "Get Active Context",
        "See what the user had open last, for \"this page\" or \"what was I doing\".", {}},
    {"record_decision", "Record Decision",
        "Keep a decision or note, only when the user asks for that. The user reads all of it and has to agree.",
        {{"title", "string", "What was decided, in a few words", {}, true},
            {"content", "string", "The decision and its reasons", {}, true}, {"project_name", "string", ""},
            {"category", "string", "", {"decision", "architecture", "note", "bugfix", "task"}}, {"tags", "array", ""}},
        true},
    {"get_morning_briefing", "Get Morning Briefing",
        "Start the user's day: the last working day, recent decisions and open tasks.", {}},
    {"get_handoff_prompt", "Get Handoff Prompt",
        "Continue work that was begun elsewhere: today's windows, changes and decisions, of one project or all.",
        {{"project_name", "string", ""}}},
};

Json schema(std::vector<Property> const& properties)
{
    Json result = {{"type", "object"}, {"properties", Json::object()}};
    for (Property const& property : properties) {
        Json& entry = result["properties"][std::string(property.name)];
        entry["type"] = property.type;
        if (!property.description.empty())
            entry["description"] = property.description;
        if (!property.choices.empty())
            entry["enum"] = property.choices;
        if (property.type == "array")
            entry["items"] = {{"type", "string"}};
        if (property.required)
            result["required"].push_back(property.name);
    }
    return result;
}

Json definition(Tool const& tool)
{
    Json annotations = {{"title", tool.title}, {"readOnlyHint", !tool.writes}, {"openWorldHint", false}};
    if (tool.writes) // what only reads destroys nothing
        annotations["destructiveHint"] = false;
    return {{"name", tool.name}, {"description", tool.description}, {"inputSchema", schema(tool.arguments)},
        {"annotations", std::move(annotations)}};
}

Json argument(std::string_view name, std::string_view description)
{
    return {{"name", name}, {"description", description}, {"required", false}};
}

} // namespace

Json const& tool_list()
{
    static Json const list = [] {
        Json tools = Json::array();
        for (Tool const& tool : TOOLS)
            tools.push_back(definition(tool));
        return tools;
    }();
    return list;
}

Json const& resource_list()
{
    static Json const list = {
        {{"uri", "vembra://workstream/today"}, {"name", "today"}, {"title", "Today's Workstream Activity"},
            {"description", "What the user had open today, and when"}, {"mimeType", "text/markdown"}},
        {{"uri", "vembra://workstream/standup"}, {"name", "standup"}, {"title", "Daily Standup Report"},
            {"description", "Synthesized daily standup report and recent work diffs"}, {"mimeType", "text/markdown"}},
        {{"uri", "vembra://documents/recent"}, {"name", "recent_documents"}, {"title", "Recent Document Artifacts"},
            {"description", "Titles and paths of the documents that were used last"}, {"mimeType", "text/markdown"}},
        {{"uri", "vembra://decisions"}, {"name", "decisions"}, {"title", "Architecture Decisions & Notes"},
            {"description", "Recent architecture decisions and notes"}, {"mimeType", "text/markdown"}},
    };
    return list;
}

Json const& prompt_list()
{
    static Json const list = {
        {{"name", "standup_synthesis"},
            {"description", "Generates formatted standup report for a specified project or date"},
            {"arguments",
                {argument("project", "Optional project name to scope the standup"),
                    argument("date", "Target date in YYYY-MM-DD format (defaults to today)"),
                    argument(
                        "format", "Output format (e.g. markdown, slack, teams, linear, json; defaults to markdown)")}}},
        {{"name", "context_rehydration"},
            {"description",
                "Rehydrates developer context for a specified workspace including git state and recent activity"},
            {"arguments",
                {argument("workspace", "Workspace directory path or project name"),
                    argument("depth", "Context depth: full, standard, minimal (defaults to standard)")}}},
        {{"name", "code_diff_review"},
            {"description", "Summarizes uncommitted changes and recent work action diffs across repositories"},
            {"arguments", Json::array({argument("repository", "Optional repository path or project name to review")})}},
    };
    return list;
}

} // namespace vembra::mcp
