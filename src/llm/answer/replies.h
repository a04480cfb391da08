#pragma once

// What answers without a model say in fixed words. {} takes an argument.
namespace vembra::llm::replies {

// clang-format off
inline constexpr char SCOPE_FOUND_NOTHING[] =
    "### ⚠️ Scoped Retrieval Returned 0 Results (Fail-Closed)\n\n"
    "{}\n\n"
    "No vault-wide fallback was performed so your scope directive remains strictly isolated.";

inline constexpr char ACTIVE_WINDOW_FOUND_NOTHING[] =
    "### ⚠️ Active Window Scope Returned 0 Results (Fail-Closed)\n\n"
    "Active window scope (`@active`) was requested, and 0 recorded vault citations matched the current active window.\n\n"
    "No vault-wide fallback was performed so your `@active` scope remains strictly isolated.";

inline constexpr char GOODBYE[] =
    "Goodbye! Your local vault remains encrypted and ready whenever you need it.";

inline constexpr char YOU_ARE_WELCOME[] =
    "You're welcome! Let me know whenever you'd like to search your documents, code, or timeline.";

inline constexpr char HELP[] =
    "**👋 Hello! I'm Vembra, your Personal Digital Twin**\n\n"
    "Here is what I can help you with locally and privately:\n"
    "- **Document Q&A (`@docs`, `@doc:`):** Search and synthesize grounded answers across PDFs, Office files, spreadsheets, records, and OCR scans.\n"
    "- **Code & Diff Memory (`@code`, `@branch:`):** Recall recent code edits, repository architecture, and file changes across your workspaces.\n"
    "- **Activity & Decisions (`@workstream`, `@decisions`, `@today`):** Summarize your focus timeline, visited web pages (`@web`), and recorded decisions.";

inline constexpr char GREETING[] =
    "**👋 Hello! I'm Vembra, your Personal Digital Twin**\n\n"
    "I privately index what you read, code, and work on in your encrypted local vault.\n\n"
    "**💡 Things you can ask me:**\n"
    "- **Documents & Papers:** *\"Summarize the key findings in report.pdf\"*\n"
    "- **Daily Timeline & Edits:** *\"What did I work on @today?\"* or *\"Show recent edits in @workspace\"*\n"
    "- **Scoped Search:** Filter with `@active`, `@docs`, `@code`, `@web`, `@workstream`, or `@decisions`.";

inline constexpr char GENERAL_QUESTION[] =
    "### 💡 General Assistant Query in Offline Extractive Mode (0 MB)\n\n"
    "This looks like a general knowledge, coding, or writing request (`GeneralAssistant` mode) with no local vault citations needed.\n\n"
    "**Offline Extractive Mode** searches your local documents, code, and timeline directly without running a generative model. To answer general questions, draft new text, or explain concepts:\n"
    "1. Enable a local **GGUF** or **Ollama / LM Studio** model in **Settings → AI**, or\n"
    "2. Configure a **BYOK Cloud** key.\n\n"
    "*If you meant to search your own files, mention a filename or use `@doc:`, `@workspace`, or `@today`.*";

inline constexpr char NO_EVIDENCE[] =
    "### 🔍 No Relevant Evidence Found for \"{}\"\n\n"
    "I searched your encrypted local vault, but found no matching document passages, code diffs, or recorded activity sessions for this query.\n\n"
    "**Helpful Tips:**\n"
    "- Open a document or code file for at least 5 seconds so Vembra can ingest it.\n"
    "- Ask about specific files by name (e.g. *\"What is in project_spec.pdf?\"*).\n"
    "- Use `@doc:<name>` or `@active` to direct search to a specific document or window.\n"
    "- Check that you are in the correct vault (Personal Peravinth vs Organization).";

inline constexpr char NO_CODE_EDITS[] =
    "### 📝 No Code Edits Recorded Today\n\n"
    "No code edits, file modifications, or git working-tree diffs were recorded in your local workspace today.\n\n"
    "**Notes:**\n"
    "- File modifications are tracked when files are saved or modified in your active editor.\n"
    "- Git diff statistics (+lines/-lines) stream when changes exist in your repository working-tree.";

inline constexpr char NO_DECISIONS[] =
    "### 🏛️ Recorded Decisions & Architecture Notes\n\n"
    "No decisions or notes have been recorded in your vault yet.\n\n"
    "**How to record decisions:**\n"
    "- In Chat: `Record decision: <title> - <details>`\n"
    "- In Chat: `Record note: <title> - <details>`\n"
    "- From AI Agents: Use the `record_decision` MCP tool from Cursor or Claude Code.";

// clang-format on

} // namespace vembra::llm::replies
