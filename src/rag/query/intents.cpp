#include "rag/query/intents.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/query/document_references.h"
#include "rag/query/phrases.h"
#include "rules/edited_files.h"

#include <algorithm>
#include <string>
#include <vector>

namespace vembra::rag {

namespace {
constexpr std::string_view CURRENT_DOCUMENT[] = {"this paper", "this document", "this file", "this article", "this pdf",
    "this report", "this study", "this doc", "current doc", "current document", "current file", "current script",
    "current code", "current window", "active doc", "active document", "active file", "active script", "active code",
    "active window", "this code", "this script", "this window", "what am i reading", "what i am reading",
    "what i'm reading", "what was i reading", "summarize this", "summary of this", "what is this about",
    "what's this about", "what does this paper", "what does this document", "the author", "the authors",
    "who wrote this", "the findings", "the abstract", "the methodology"};
constexpr std::string_view FILE_EDITS[] = {"what files did i edit", "what file did i edit", "which files did i edit",
    "files did i edit", "files i edited", "files i've edited", "what did i edit", "what have i edited",
    "what code did i write", "what code did i edit", "what did i write", "what did i change", "what files were edited",
    "what files did i change", "what did i work on", "code edits", "edited files", "files edited", "git diff",
    "git diffs", "lines added", "lines removed", "uncommitted changes", "working tree diff", "my edits", "my changes",
    "recent changes", "latest changes", "last changes", "changes today", "edits today", "diffs today", "code changes",
    "exact snippet", "diff snippet", "diff snippets", "where it was added", "where it was deleted",
    "where it was changed", "added or deleted", "added or removed", "anything that i edit", "anything i edit",
    "show diff", "show diffs", "show snippet", "show snippets", "show changes", "show edits",
    "panel where there is no edit", "what changed", "what was changed", "what was added", "what was deleted",
    "what i changed", "what i modified", "what did i modify", "modified files", "files modified", "diff of what",
    "view diff", "see the diff"};
constexpr std::string_view DECISIONS[] = {"what decisions have we recorded", "what decisions did we record",
    "what decisions have been recorded", "what decisions were recorded", "what decisions did we make",
    "what decision did we make", "what decisions are recorded", "which decisions have we recorded",
    "which decisions did we make", "list decisions", "show decisions", "view decisions", "get decisions",
    "our decisions", "my decisions", "recorded decisions", "recorded decision", "architecture decisions",
    "architectural decisions", "design decisions", "technical decisions", "what notes did i record",
    "what notes have i recorded", "what notes did we take", "list notes", "show notes", "recorded notes",
    "architecture notes", "any decisions recorded", "decisions for project", "decisions recorded"};
constexpr std::string_view ARCHITECTURE[] = {"project architecture", "codebase architecture", "tech stack",
    "architecture of", "architecture and tech stack", "system architecture", "key modules", "core components",
    "what libraries", "what crates", "technologies used", "explain the architecture", "describe the architecture",
    "overview of the codebase", "codebase structure", "project structure"};
constexpr std::string_view HANDOFF[] = {"where did i leave off", "where i left off", "leave off", "handoff", "hand-off",
    "catch me up", "evening summary", "cognitive handoff", "active branches", "open diffs",
    "recent coding and document"};
constexpr std::string_view DECISION_WORDS[] = {"decision", "decisions", "adr", "adrs"};
constexpr std::string_view DECISION_QUESTIONS[] = {"decisions", "decision", "notes"};

constexpr std::string_view SUMMARY_WORDS[] = {
    "summary", "summarize", "overview", "briefing", "sign-off", "sign off", "report", "synthesize"};
constexpr std::string_view DOCUMENT_GROUP[] = {"document", "documents", "paper", "papers", "research", "pdf", "pdfs"};
constexpr std::string_view CODE_GROUP[] = {
    "code", "codebase", "codebases", "repository", "repositories", "repo", "repos"};
constexpr std::string_view WEB_GROUP[] = {
    "web", "specification", "specifications", "capture", "captures", "html", "browsed"};
constexpr std::string_view DECISION_GROUP[] = {"decision", "decisions", "adr", "adrs", "notes"};
constexpr std::string_view REPORT_PHRASES[] = {
    "indexed across", "verification summary", "sign-off summary", "key technical topics"};
constexpr std::string_view REPORT_READERS[] = {"executive", "production", "peravinth vault"};

constexpr std::string_view PROJECTS[] = {"project", "projects", "repository", "repositories"};
constexpr std::string_view PROJECT_WORK[] = {"work", "works", "working", "implementation", "implemented"};
constexpr std::string_view CODE_SIGNALS[] = {"work", "code", "edit", "diff", "action", "implement", "repo", "branch"};
constexpr std::string_view DECISION_SIGNALS[] = {"decision", "note", "adr"};
constexpr std::string_view DOCUMENT_SIGNALS[] = {"doc", "paper", "pdf", "reading", "read", "web", "capture"};
constexpr std::string_view ARCHITECTURE_SIGNALS[] = {"architecture", "architectural", "tech stack", "briefing"};
constexpr std::string_view DOCUMENT_EXTENSIONS[] = {".pdf", ".docx", ".doc", ".html", ".htm", ".md"};
constexpr std::string_view NO_MEMBER_NAMES[] = {"pdf", "docx", "doc", "html", "mhtml", "md", "markdown", "txt", "csv",
    "xlsx", "xls", "pptx", "ppt", "com", "org", "net", "io", "ai", "gov", "edu", "dev"};

template <typename Predicate> bool all_characters(std::string_view text, Predicate const& predicate)
{
    for (text::Character const& character : text::characters(text)) {
        if (!predicate(character.value))
            return false;
    }
    return !text.empty();
}

bool is_name(std::string_view text) // of a variable, a function, a module
{
    return !text.empty() && text::is_ascii_letter(text[0]) && all_characters(text, is_word_char);
}

bool is_camel_case(std::string_view word)
{
    return text::is_ascii_lower(word[0]) && all_characters(word, text::is_letter_or_number) && has_inner_capital(word);
}

bool looks_like_code(std::string_view word)
{
    word = text::trim_chars(word, "!\"',.:;?[]`");
    while (word.ends_with("()"))
        word.remove_suffix(2);
    if (word.size() < 4 || text::contains(word, "://") || text::contains(word, '@'))
        return false;
    if (text::contains(word, "::")) {
        std::vector<std::string_view> const parts = text::split(word, "::");
        if (std::all_of(parts.begin(), parts.end(), [](auto part) { return all_characters(part, is_word_char); }))
            return true;
    }
    if (word.size() > 4 && ((text::contains(word, '_') && is_name(word)) || is_camel_case(word)))
        return true;
    size_t const dot = word.rfind('.');
    if (dot == word.npos)
        return false;
    std::string_view const object = word.substr(0, dot);
    std::string_view const member = word.substr(dot + 1);
    return object.size() > 1 && member.size() > 1 && is_name(object) && is_name(member)
        && !is_one_of(text::ascii_lower(member), NO_MEMBER_NAMES);
}

bool is_code_reference(std::string const& reference)
{
    std::string const name = text::ascii_lower(reference);
    return rules::is_edited_text_file_name(name) && !name.ends_with(".md") && !name.ends_with(".markdown");
}

bool is_document_reference(std::string const& reference)
{
    return text::ends_with_any(text::ascii_lower(reference), DOCUMENT_EXTENSIONS);
}
} // namespace

// By whole words: "this docker file" doesn't speak of "this doc".
bool is_current_document_query(std::string_view question)
{
    return contains_any_phrase_bounded(question, CURRENT_DOCUMENT);
}

bool is_file_edit_query(std::string_view question)
{
    return contains_phrase_bounded(question, "edits") || text::contains_any(text::ascii_lower(question), FILE_EDITS);
}

bool is_architecture_query(std::string_view question)
{
    return text::contains_any(text::ascii_lower(question), ARCHITECTURE);
}

bool is_handoff_query(std::string_view question)
{
    return text::contains_any(text::ascii_lower(question), HANDOFF);
}

bool is_decision_listing_query(std::string_view question)
{
    std::string const lowered = text::ascii_lower(question);
    if (text::contains_any(lowered, DECISIONS)
        || is_one_of(text::trim(text::trim_end_chars(text::trim(lowered), "?!. ")), DECISION_QUESTIONS))
        return true;
    std::vector<std::string_view> const words = text::alphanumeric_runs(lowered);
    return std::any_of(words.begin(), words.end(), [](auto word) { return is_one_of(word, DECISION_WORDS); });
}

bool is_multi_source_summary_query(std::string_view question)
{
    std::string const lowered = text::ascii_lower(question);
    if (!text::contains_any(lowered, SUMMARY_WORDS))
        return false;
    bool const code = text::contains_any(lowered, CODE_GROUP);
    bool const web = text::contains_any(lowered, WEB_GROUP);
    int const groups =
        text::contains_any(lowered, DOCUMENT_GROUP) + code + web + text::contains_any(lowered, DECISION_GROUP);
    if (groups > 2 || ((code || web) && text::contains(lowered, "document"))
        || text::contains_any(lowered, REPORT_PHRASES))
        return true;
    return groups == 2 && text::contains_any(lowered, REPORT_READERS);
}

bool is_cross_source_query(std::string_view question)
{
    if (is_multi_source_summary_query(question))
        return true;
    std::string const lowered = text::ascii_lower(question);
    std::vector<std::string> const references = infer_doc_scopes(question);
    std::vector<std::string_view> const words = text::words(question);

    bool const code = text::contains_any(lowered, CODE_SIGNALS)
        || std::any_of(references.begin(), references.end(), is_code_reference)
        || std::any_of(words.begin(), words.end(), looks_like_code)
        || (text::contains_any(lowered, PROJECTS) && text::contains_any(lowered, PROJECT_WORK));
    bool const documents = text::contains_any(lowered, DOCUMENT_SIGNALS)
        || std::any_of(references.begin(), references.end(), is_document_reference);
    bool const decisions = text::contains_any(lowered, DECISION_SIGNALS);
    bool const architecture = text::contains_any(lowered, ARCHITECTURE_SIGNALS);
    return (code || documents) && code + documents + decisions + architecture >= 2;
}

} // namespace vembra::rag
