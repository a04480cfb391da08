#include "rag/query/document_references.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/query/phrases.h"
#include "rag/query/quoted_phrases.h"

#include <algorithm>
#include <span>

namespace vembra::rag {

namespace {
constexpr std::string_view FILE_EXTENSIONS[] = {".pdf", ".docx", ".doc", ".pptx", ".ppt", ".xlsx", ".xls", ".csv",
    ".tsv", ".md", ".markdown", ".txt", ".log", ".rtf", ".odt", ".ods", ".odp", ".epub", ".pages", ".numbers", ".key",
    ".html", ".htm", ".mhtml", ".mht", ".xml", ".opml", ".eml", ".mbox", ".vcf", ".ics", ".vtt", ".srt", ".hl7",
    ".ccda", ".dcm", ".dicom", ".edi", ".x12", ".opt", ".dat", ".ptx", ".ofx", ".qfx", ".qif", ".mt940", ".sta",
    ".xbrl", ".wpd", ".dxf", ".ifc", ".stp", ".step", ".kicad_sch", ".kicad_pcb", ".geojson", ".kml", ".gpx", ".fdx",
    ".fountain", ".bib", ".ris", ".svg", ".drawio", ".excalidraw", ".mmd", ".puml", ".ipynb", ".json", ".jsonl",
    ".yaml", ".yml", ".toml", ".tex", ".rst", ".adoc", ".org", ".rs", ".ts", ".tsx", ".js", ".jsx", ".py", ".go", ".c",
    ".cpp", ".cc", ".h", ".hpp", ".java", ".cs", ".kt", ".swift", ".dart", ".scala", ".php", ".rb", ".svelte", ".css",
    ".scss", ".graphql", ".zig", ".nim", ".hs", ".ex", ".lua", ".r", ".sql", ".sh", ".ps1", ".bat", ".tf", ".proto"};
constexpr std::string_view WORDS_BEFORE_NAMES[] = {"is", "are", "was", "were", "in", "into", "inside", "within", "on",
    "at", "by", "from", "to", "with", "about", "what", "which", "where", "when", "who", "whose", "why", "how", "of",
    "the", "a", "an", "for", "and", "or", "vs", "vs.", "summarize", "explain", "describe", "detail", "list", "show",
    "find", "read", "open", "check", "review", "analyze", "compare", "extract", "tell", "give", "appear", "appears",
    "listed", "mentioned", "shown", "file", "document", "paper", "article", "report"};
constexpr std::string_view CURRENT_DOCUMENT_PHRASES[] = {"this paper", "this document", "this file", "this article",
    "this pdf", "this report", "this study", "this doc", "what am i reading", "what i am reading", "what i'm reading",
    "summarize this", "what is this about", "what's this about"};

struct TitleCue {
    std::string_view phrase;
    bool any_first_word; // it can hardly mean anything but a title
    bool needs_identifier; // the name must look like ProjectX or project-x
};
constexpr TitleCue TITLE_CUES[] = {{"in the document ", true, false}, {"in document ", true, false},
    {"in the paper ", true, false}, {"in paper ", true, false}, {"in the file ", true, false},
    {"in file ", true, false}, {"in the article ", true, false}, {"in article ", true, false},
    {"about the paper ", true, false}, {"about paper ", true, false}, {"about the document ", true, false},
    {"about document ", true, false}, {"from paper ", true, false}, {"from document ", true, false},
    {"of ", false, false}, {"about ", false, false}, {"in ", false, true}};
constexpr std::string_view NO_FIRST_WORDS[] = {"the", "this", "that", "these", "those", "my", "our", "your", "their",
    "his", "her", "its", "a", "an", "all", "any", "some", "each", "every", "other", "another", "rust", "python", "java",
    "javascript", "typescript", "golang", "c", "cpp", "csharp", "sql", "sqlite", "postgres", "mysql", "html", "css",
    "json", "yaml", "toml", "xml", "react", "webkitgtk", "node", "cargo", "npm", "git", "github", "gitlab", "docker",
    "kubernetes", "windows", "linux", "macos", "android", "ios", "chrome", "edge", "firefox", "brave", "vscode", "code",
    "cursor", "windsurf", "slack", "teams", "discord", "zoom", "notion", "aws", "azure", "gcp", "openai", "anthropic",
    "gemini", "ollama", "qwen", "llama", "general", "project", "workspace", "memory", "detail", "details", "summary",
    "short", "brief", "depth", "full", "english", "context", "production", "staging", "development", "testing",
    "benchmark", "benchmarks", "system", "application", "database", "network", "security", "privacy", "compliance",
    "ai", "ml", "llm", "rag", "api", "ui", "ux", "today", "yesterday", "tomorrow", "monday", "tuesday", "wednesday",
    "thursday", "friday", "saturday", "sunday", "january", "february", "march", "april", "may", "june", "july",
    "august", "september", "october", "november", "december"};
constexpr std::string_view TITLE_CONNECTORS[] = {"for", "of", "and", "in", "on", "to", "with", "by", "from", "at",
    "into", "over", "under", "between", "through", "across", "towards", "toward", "upon", "via", "vs", "vs.", "a", "an",
    "the", "nor", "as", "&"};
constexpr std::string_view TITLE_BREAKERS[] = {"what", "who", "where", "when", "why", "how", "which", "whom", "whose",
    "is", "are", "was", "were", "be", "been", "being", "do", "does", "did", "can", "could", "will", "would", "shall",
    "should", "may", "might", "must", "have", "has", "had", "tell", "explain", "summarize", "describe", "show", "give",
    "list", "find", "talk", "talking", "say", "says", "said", "discuss", "discussing", "mention", "mentions", "that",
    "this", "these", "those", "it", "they", "we", "you", "i", "please", "thanks", "thank"};
constexpr std::string_view LONE_CONNECTORS[] = {"-", "&", "\u2013", "\u2014"};
constexpr std::string_view QUOTES[] = {"\"", "'", "\u201c", "\u2018"};
constexpr std::string_view PUNCTUATION = "!\"#$%&'()*+,-./:;<=>?@[\\]^_`{|}~";
constexpr std::string_view PUNCTUATION_BUT_QUOTES = "!#$%&()*+,-./:;<=>?@[\\]^_`{|}~";
constexpr std::string_view PUNCTUATION_AROUND_NAMES = "!\"#$%&'()*+,/:;<=>?@[\\]^`{|}~";
constexpr size_t SHORTEST_NAME = 3;

bool begins_like_name(std::string_view word)
{
    return !word.empty() && (text::is_ascii_upper(word[0]) || text::is_ascii_digit(word[0]));
}

bool looks_like_identifier(std::string_view word)
{
    return word.find_first_of("-_") != word.npos
        || (!word.empty() && std::any_of(word.begin() + 1, word.end(), [](char c) {
               return text::is_ascii_upper(c) || text::is_ascii_digit(c);
           }));
}

bool is_file_name(std::string_view word, std::string_view core)
{
    if (text::contains(word, "://") || core.starts_with("www.") || text::contains(core, '@'))
        return false;
    std::string const lowered = text::ascii_lower(core);
    auto const extension = std::find_if(std::begin(FILE_EXTENSIONS), std::end(FILE_EXTENSIONS),
        [&](std::string_view known) { return known.size() < lowered.size() && lowered.ends_with(known); });
    return extension != std::end(FILE_EXTENSIONS)
        && std::any_of(lowered.begin(), lowered.end() - ptrdiff_t(extension->size()), text::is_ascii_letter);
}

// "Budget Plan Q3.xlsx": capitalised words before a file name belong to it.
size_t first_word_of_name(std::vector<std::string_view> const& words, size_t file)
{
    std::string_view const core = text::trim_chars(words[file], PUNCTUATION);
    size_t first = file;
    if (!begins_like_name(core) || core.find_first_of("_/\\") != core.npos)
        return first;
    while (first > 0) {
        std::string_view const previous = text::trim_chars(words[first - 1], PUNCTUATION);
        bool const joins = begins_like_name(previous) || previous.find_first_of("-_") != previous.npos;
        if (!joins || is_one_of(text::ascii_lower(previous), WORDS_BEFORE_NAMES))
            break;
        --first;
    }
    return first;
}

std::vector<std::string> file_names(std::string_view question)
{
    std::vector<std::string> names;
    std::vector<std::string_view> const words = text::words(text::trim_chars(question, PUNCTUATION_BUT_QUOTES));
    for (size_t i = 0; i < words.size(); ++i) {
        if (!is_file_name(words[i], text::trim_chars(words[i], PUNCTUATION)))
            continue;
        size_t const first = first_word_of_name(words, i);
        std::string const joined = text::join(std::span(words).subspan(first, i + 1 - first), " ");
        std::string_view const name = text::trim_chars(joined, PUNCTUATION_AROUND_NAMES);
        bool const known = std::any_of(names.begin(), names.end(),
            [&](std::string const& other) { return text::equals_ignoring_ascii_case(other, name); });
        if (name.size() >= SHORTEST_NAME && !known)
            names.emplace_back(name);
    }
    return names;
}

// What follows the cue, where it stands as a word of its own.
std::string_view text_after(TitleCue const& cue, std::string_view question, std::string_view lowered)
{
    for (size_t at = 0; (at = lowered.find(cue.phrase, at)) != lowered.npos; ++at) {
        if (at == 0 || text::is_ascii_space(lowered[at - 1]))
            return text::trim_start(question.substr(at + cue.phrase.size()));
    }
    return {};
}

bool can_begin_title(std::string_view word, TitleCue const& cue)
{
    std::string_view const core = text::trim_chars(word, PUNCTUATION);
    if (word.starts_with('@') || core.size() < SHORTEST_NAME)
        return false;
    if (!cue.any_first_word && is_one_of(text::ascii_lower(core), NO_FIRST_WORDS))
        return false;
    return looks_like_identifier(core) || (!cue.needs_identifier && text::is_ascii_upper(core[0]));
}

std::string_view title_core(std::string_view word)
{
    return text::trim_unless(
        word, [](char32_t c) { return text::is_letter_or_number(c) || c == '-' || c == ':' || c == '_'; });
}

std::string collect_title(std::vector<std::string_view> const& words)
{
    std::vector<std::string_view> title;
    std::vector<std::string_view> pending; // connectors count only when the title goes on
    for (std::string_view word : words) {
        if (word.starts_with('@'))
            break;
        std::string_view const spoken = text::trim_end_chars(word, "?!;");
        bool ends = spoken.size() < word.size();
        word = spoken;
        if (word.empty())
            break;
        if (!title.empty()) {
            std::string_view const core = title_core(word);
            if (core.empty() && !is_one_of(word, LONE_CONNECTORS))
                break;
            std::string const key = text::ascii_lower(text::trim_chars(core, ":"));
            if (core.empty() || (!ends && is_one_of(key, TITLE_CONNECTORS))) {
                pending.push_back(word);
                if (ends)
                    break;
                continue;
            }
            if (is_one_of(key, TITLE_BREAKERS) || !(looks_like_identifier(core) || begins_like_name(core)))
                break;
        }
        bool const trails_off = word.ends_with("...");
        ends |= word.ends_with('.') && !trails_off;
        if (title.empty() || !trails_off)
            word = text::trim_end_chars(word, ".,");
        title.insert(title.end(), pending.begin(), pending.end());
        pending.clear();
        title.push_back(word);
        if (ends)
            break;
    }
    return std::string(text::trim(text::trim_end_chars(text::join(title, " "), ",;?!")));
}

std::vector<std::string> title_after_cue(std::string_view question)
{
    if (contains_any_phrase_bounded(question, CURRENT_DOCUMENT_PHRASES))
        return {};
    std::string const lowered = text::ascii_lower(question);
    for (TitleCue const& cue : TITLE_CUES) {
        std::string_view const rest = text_after(cue, question, lowered);
        if (text::starts_with_any(rest, QUOTES)) {
            std::vector<std::string_view> const quoted = extract_quoted_phrases(rest);
            if (!quoted.empty() && text::char_len(quoted.front()) >= SHORTEST_NAME)
                return {std::string(quoted.front())};
        }
        std::vector<std::string_view> const words = text::words(rest);
        if (words.empty() || !can_begin_title(words.front(), cue))
            continue;
        if (std::string title = collect_title(words); title.size() >= SHORTEST_NAME)
            return {std::move(title)};
    }
    return {};
}
} // namespace

std::vector<std::string> infer_doc_scopes(std::string_view question)
{
    std::vector<std::string> names = file_names(question);
    return names.empty() ? title_after_cue(question) : names;
}

} // namespace vembra::rag
