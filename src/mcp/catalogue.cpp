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
    std::vector<Property> result;
    bool writes = false;
};

std::vector<Property> const REPORT = {{"summary", "string", ""}, {"vaultId", "string", ""}};

std::vector<Tool> const TOOLS = {
    {"ask_memory", "Ask Vembra Memory",
        "Ask natural language questions about your digital memory, documents, code files, and activity history. "
        "Powered by vault-scoped Hybrid RAG (FTS5 + ONNX Int8 vector cosine + recency decay + 4-tier cognitive "
        "memory). Supports query scopes like @doc:<title>, @file:<path>, @project:<name>, @workspace, "
        "@workspace:<path>, @branch:<name>, @active, and @today.",
        {{"query", "string", "Natural language query to search and synthesize from your memory", {}, true},
            {"scope", "string",
                "Optional directive to constrain memory scope (@doc:, @file:, @project:, @workspace, @branch:, "
                "@active, @today)"},
            {"tier", "string",
                "Synthesis tier: 'local', 'cloud', 'extractive' (default), or 'sampling' (host IDE LLM when "
                "permitted).",
                {"local", "cloud", "extractive", "sampling"}}},
        {{"answer", "string", ""}, {"citationsCount", "integer", ""}, {"groundingMode", "string", ""}}},
    {"search_workstream", "Search Workstream",
        "Search past application window titles, visited browser URLs, terminal commands, and developer tools using "
        "full-text BM25 index.",
        {{"query", "string", "Keywords to search across past workstream sessions", {}, true},
            {"limit", "integer", "Maximum number of session records to return (default: 15, max: 50)"}},
        REPORT},
    {"search_documents", "Search Documents",
        "Search inside the contents of all ingested documents, PDFs, Word docs, spreadsheets, presentations, code "
        "files, and browser viewports using FTS5 BM25 passage search.",
        {{"query", "string", "Keywords or phrase to search within ingested documents", {}, true},
            {"source_kind", "string", "Optional document format filter (all 33 DocumentSourceKind formats supported)",
                {"pdf", "docx", "pptx", "xlsx", "csv", "code", "markdown", "uia_viewport", "plain_text",
                    "legacy_office", "rtf", "html", "xml", "open_document", "epub", "email", "mhtml", "notebook",
                    "structured_data", "rich_markup", "apple_iwork", "contact_calendar", "transcript",
                    "clinical_record", "medical_imaging_meta", "edi_transaction", "legal_load_file", "financial_ledger",
                    "cad_bim", "geospatial", "screenplay", "bibliography", "diagram"}},
            {"limit", "integer", "Maximum number of document passages to return (default: 10, max: 30)"}},
        REPORT},
    {"get_document_chunks", "Get Document Chunks",
        "Retrieve all structured text chunks and page/slide/sheet citations for a specific document artifact by "
        "artifact ID.",
        {{"artifact_id", "string", "Unique UUID of the document artifact", {}, true}}, REPORT},
    {"get_daily_standup", "Get Daily Standup",
        "Generate a comprehensive daily standup report summarizing today's focus blocks, completed work actions, Git "
        "commits, top applications, and dwell time.",
        {{"target_platform", "string", "Target export format/platform",
             {"slack", "teams", "linear", "markdown", "json"}},
            {"format", "string", "", {"markdown", "json"}}},
        REPORT},
    {"get_project_context", "Get Project Context",
        "Inspect a workspace project's active Git repository state, current branch, HEAD SHA, staged changes, recent "
        "commits, touched files, and associated document artifacts.",
        {{"project_name", "string", "Project name to inspect. If omitted, inspects the active workspace."}}, REPORT},
    {"get_active_context", "Get Active Context",
        "Get instant real-time context about the user's current foreground application, window title, active "
        "URL/document, current project, Git branch, and idle state.",
        {}, REPORT},
    {"record_decision", "Record Decision",
        "Record an architectural decision, developer note, task, or bugfix rationale into Vembra's persistent vault, "
        "optionally linking to a workspace project.",
        {{"title", "string", "Short title or summary of the decision or note", {}, true},
            {"content", "string", "Detailed rationale, architecture decision, or technical context", {}, true},
            {"project_name", "string", "Optional workspace project name"},
            {"category", "string", "", {"decision", "architecture", "note", "bugfix", "task"}}, {"tags", "array", ""}},
        {{"decisionId", "string", ""}, {"recorded", "boolean", ""}}, true},
    {"get_morning_briefing", "Get Morning Briefing",
        "Generates a proactive cognitive morning briefing combining today's daily standup synthesis, recent code "
        "diffs/work actions, and recent architectural decisions & notes.",
        {}, REPORT},
    {"get_handoff_prompt", "Get Handoff Prompt",
        "Synthesizes a structured cognitive context handoff prompt containing active project/branch, recent sessions, "
        "modified files & diffs, and recorded architectural decisions for seamless AI agent continuation.",
        {{"project_name", "string", "Optional project name or workspace filter."}}, REPORT},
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
    return {
        {"name", tool.name},
        {"description", tool.description},
        {"inputSchema", schema(tool.arguments)},
        {"outputSchema", schema(tool.result)},
        {"annotations",
            {
                {"title", tool.title},
                {"readOnlyHint", !tool.writes},
                {"destructiveHint", false},
                {"idempotentHint", !tool.writes},
                {"openWorldHint", false},
            }},
    };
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
            {"description", "Today's activity sessions and focus blocks"}, {"mimeType", "application/json"}},
        {{"uri", "vembra://workstream/standup"}, {"name", "standup"}, {"title", "Daily Standup Report"},
            {"description", "Synthesized daily standup report and recent work diffs"}, {"mimeType", "text/markdown"}},
        {{"uri", "vembra://documents/recent"}, {"name", "recent_documents"}, {"title", "Recent Document Artifacts"},
            {"description", "Recent document artifacts and summaries"}, {"mimeType", "application/json"}},
        {{"uri", "vembra://decisions"}, {"name", "decisions"}, {"title", "Architecture Decisions & Notes"},
            {"description", "Recent architecture decisions and notes"}, {"mimeType", "application/json"}},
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
