#include "llm/projects/synthesis.h"

#include "base/text.h"
#include "rules/language.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <fmt/format.h>
#include <set>

namespace vembra::llm {

namespace fs = std::filesystem;
using text::contains_any;

namespace {

enum class Domain { Design, Creative, Research, Software, General };

std::string_view name_of(Domain domain)
{
    static constexpr std::string_view NAMES[] = {
        "UI/UX Design", "Creative & 3D", "Academic Research", "Software Engineering", "General Workspace"};
    return NAMES[size_t(domain)];
}

bool has_word(std::string_view text, std::string_view word)
{
    return std::ranges::any_of(text::alphanumeric_runs(text),
        [&](std::string_view run) { return text::equals_ignoring_ascii_case(run, word); });
}

bool names_file(std::string_view text, std::string_view ending)
{
    return std::ranges::any_of(text::words(text), [&](std::string_view word) {
        word = text::trim_unless(
            word, [](char32_t c) { return text::is_letter_or_number(c) || c == '-' || c == '.' || c == '_'; });
        return word.size() > ending.size() && text::ends_with_ignoring_ascii_case(word, ending);
    });
}

bool is_noise(std::string_view entry)
{
    return text::contains(entry, '\n')
        || text::starts_with_any(text::lower(entry), {"http://", "https://", "captured viewport:"});
}

std::string_view before_dash(std::string_view title)
{
    return text::trim(title.substr(0, title.find(" - ")));
}

// Whether a folder is one in which software is made.
bool holds_software(std::string const& folder)
{
    static constexpr std::array FILES = {".git", "Cargo.toml", "package.json", "go.mod", "pyproject.toml", "setup.py",
        "pom.xml", "build.gradle", "build.gradle.kts", "CMakeLists.txt", "Makefile", "composer.json", "Gemfile"};
    std::error_code error;
    if (folder.empty() || !fs::is_directory(folder, error))
        return false;
    if (std::ranges::any_of(FILES, [&](char const* file) { return fs::exists(fs::path(folder) / file, error); }))
        return true;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        if (text::ends_with_any(text::lower(entry->path().filename().native()), {".csproj", ".sln"}))
            return true;
    }
    return false;
}

Domain domain_of(WorkspaceContextBundle const& bundle)
{
    int design = 0;
    int creative = 0;
    int software = 0;
    int research = 0;
    for (std::string const& name : bundle.apps) {
        std::string const app = text::lower(name);
        if (contains_any(app, {"figma", "canva", "sketch", "xd"}))
            design += 4;
        else if (contains_any(app, {"photoshop", "blender", "illustrator", "maya"}))
            creative += 4;
        else if (contains_any(app, {"code", "devenv", "rust", "cargo", "pycharm", "idea"}))
            software += 4;
        else if (contains_any(app, {"acrobat", "reader", "scholar", "zotero"}))
            research += 4;
    }
    for (std::string const& window : bundle.window_titles) {
        std::string const title = text::lower(window);
        design += 2 * contains_any(title, {".fig", "figma", "wireframe", "ui design"});
        creative += 2 * contains_any(title, {".blend", ".psd", ".ai"});
        software += 2 * contains_any(title, {".rs", ".ts", ".tsx", ".py", ".cpp", "terminal", "git"});
        research += 2 * contains_any(title, {".pdf", "arxiv", "abstract", "ieee", "acm"});
    }
    if (bundle.git_remote || bundle.last_branch || !bundle.work_summaries.empty())
        software += 4;
    if (holds_software(std::string(text::trim(bundle.root_path.value_or("")))))
        software += 6;

    int code_documents = 0;
    int papers = 0;
    for (std::string const& document : bundle.document_titles) {
        std::string const title = text::lower(document);
        if (text::ends_with_any(
                title, {"cargo.toml", "package.json", "go.mod", "pyproject.toml", "cmakelists.txt", "makefile"})
            || rules::language_for_path(document))
            ++code_documents;
        else if (text::ends_with_any(title, {".pdf", ".tex", ".bib", ".ris"})
            || contains_any(title, {"arxiv", "paper", "thesis", "journal", "proceedings", "scoping review"}))
            ++papers;
    }
    if (code_documents > 0 && code_documents >= papers)
        software += 5;
    else if (code_documents < papers)
        research += 3;

    if (design > software && design >= research && design >= creative)
        return Domain::Design;
    if (creative > software && creative >= design && creative >= research)
        return Domain::Creative;
    if (research > software && research >= design)
        return Domain::Research;
    return software > 0 ? Domain::Software : Domain::General;
}

// All that was met, without addresses: they name what a site is about, not the project.
std::string text_about_tools(WorkspaceContextBundle const& bundle)
{
    std::string all = bundle.root_path.value_or("");
    for (auto const* list : {&bundle.apps, &bundle.window_titles, &bundle.work_summaries, &bundle.document_titles})
        all += " " + text::join(*list, " ");
    std::string kept;
    for (std::string_view const word : text::words(all)) {
        if (!text::starts_with_any(text::lower(word), {"http://", "https://"}))
            kept.append(word).append(" ");
    }
    return text::lower(kept);
}

std::vector<std::string> tools_of(WorkspaceContextBundle const& bundle)
{
    struct Tool {
        std::string_view label;
        std::vector<std::string_view> files;
        std::vector<std::string_view> words;
    };
    static std::vector<Tool> const TOOLS = {
        {"Rust", {".rs"}, {"cargo", "rust"}},
        {"TypeScript", {".tsx", ".ts"}, {"typescript"}},
        {"React", {".tsx", ".jsx"}, {"react"}},
        {"Tauri", {}, {"tauri"}},
        {"Python", {".py"}, {"python"}},
        {"Go", {".go", "go.mod"}, {"golang"}},
        {"C++", {".cpp", ".cxx", ".cc"}, {}},
        {"SQLite", {".sql", ".db"}, {"sqlite"}},
        {"Local GGUF LLM", {}, {"gguf", "llama"}},
        {"Fastembed / ONNX", {}, {"fastembed", "onnx"}},
        {"Figma", {}, {"figma"}},
        {"AutoLayout", {}, {"figma"}},
        {"Canva", {}, {"canva"}},
        {"Adobe Photoshop", {}, {"photoshop"}},
        {"Blender 3D", {}, {"blender"}},
        {"PDF Document Viewer", {".pdf"}, {"acrobat"}},
    };
    // Programs that everybody uses for everything.
    static std::set<std::string, std::less<>> const COMMON = {"firefox", "chrome", "msedge", "brave", "opera",
        "vivaldi", "arc", "safari", "chromium", "waterfox", "thorium", "zen", "explorer", "cmd", "powershell", "pwsh",
        "windowsterminal", "wt", "conhost", "notepad", "taskmgr", "searchhost", "systemsettings",
        "applicationframehost", "vembra", "antigravity"};
    constexpr size_t MOST_WITH_APPS = 8;

    std::string const all = text_about_tools(bundle);
    std::set<std::string> labels(bundle.languages.begin(), bundle.languages.end());
    for (Tool const& tool : TOOLS) {
        if (std::ranges::any_of(tool.files, [&](std::string_view ending) { return names_file(all, ending); })
            || std::ranges::any_of(tool.words, [&](std::string_view word) { return has_word(all, word); }))
            labels.emplace(tool.label);
    }
    for (std::string const& name : bundle.apps) {
        std::string_view app = text::trim(name);
        for (std::string_view const ending : {".exe", ".EXE"}) {
            while (app.ends_with(ending))
                app.remove_suffix(ending.size());
        }
        if (!app.empty() && !COMMON.contains(text::lower(app)) && labels.size() < MOST_WITH_APPS)
            labels.emplace(app);
    }
    return {labels.begin(), labels.end()};
}

std::vector<std::string> components_of(WorkspaceContextBundle const& bundle)
{
    constexpr size_t MOST = 8;
    constexpr size_t LONGEST_FILE = 59;
    constexpr size_t LONGEST_SUMMARY = 69;
    std::vector<std::string> components;
    auto const add = [&](std::string_view entry, size_t longest) {
        if (!entry.empty() && entry.size() <= longest && !is_noise(entry) && components.size() < MOST
            && std::ranges::find(components, entry) == components.end())
            components.emplace_back(entry);
    };
    for (std::string const& title : bundle.window_titles) {
        if (std::string_view const file = before_dash(title); text::contains(file, '.'))
            add(file, LONGEST_FILE);
    }
    for (std::string const& summary : bundle.work_summaries)
        add(text::trim(summary), LONGEST_SUMMARY);
    for (std::string const& document : bundle.document_titles)
        add(text::trim(document), document.size());
    return components;
}

std::string focus_of(WorkspaceContextBundle const& bundle)
{
    for (std::string const& summary : bundle.work_summaries) {
        if (!text::lower(text::trim(summary)).starts_with("captured viewport:"))
            return fmt::format("Actively implementing: {}", summary);
    }
    if (!bundle.window_titles.empty())
        return fmt::format("Active focus in '{}'", before_dash(bundle.window_titles.front()));
    return fmt::format("General exploration and maintenance in {}", bundle.project_name);
}

std::vector<std::string> achievements(WorkspaceContextBundle const& bundle)
{
    constexpr size_t MOST = 3;
    std::vector<std::string> done;
    for (size_t i = 0; i < std::min(MOST, bundle.work_summaries.size()); ++i)
        done.push_back(fmt::format("Completed: {}", bundle.work_summaries[i]));
    if (done.empty() && !bundle.window_titles.empty())
        done.push_back(fmt::format("Iterated on {}", bundle.window_titles.front()));
    return done;
}

std::string summary_of(WorkspaceContextBundle const& bundle, Domain domain, std::vector<std::string> const& tools)
{
    std::string summary = bundle.introduction.empty() ? "" : bundle.introduction + " ";
    summary +=
        fmt::format("{} is an active {} initiative{} with {:.1f} hours of logged focus across {} workspace sessions.",
            bundle.project_name, name_of(domain),
            bundle.last_branch ? fmt::format(" on active branch '{}'", *bundle.last_branch) : "",
            double(bundle.total_seconds) / 3600, bundle.session_count);
    if (!tools.empty())
        summary += fmt::format(" The primary operational environment leverages {}.", text::join(tools, ", "));
    if (bundle.session_count > 0)
        summary += fmt::format(" Current development velocity is concentrated on: {}.", focus_of(bundle));
    return summary;
}

} // namespace

// What the work doesn't tell is left open: a project's aim, unless it tells that itself, and its methods.
records::NeuralWorkspaceIntelligence synthesize_deterministic(WorkspaceContextBundle const& bundle, int64_t now_ms)
{
    Domain const domain = domain_of(bundle);
    std::string const& name = bundle.project_name;
    std::vector<std::string> const tools = tools_of(bundle);
    return {
        .project_name = name,
        .domain = std::string(name_of(domain)),
        .primary_objective = bundle.introduction.substr(0, bundle.introduction.find(". ")),
        .executive_summary = summary_of(bundle, domain, tools),
        .active_focus_state = focus_of(bundle),
        .tech_stack_and_tools = tools,
        .components_or_artifacts = components_of(bundle),
        .methodologies = {},
        .recent_achievements = achievements(bundle),
        .next_steps_and_todos = bundle.open_points,
        .suggested_questions = {fmt::format("What is the current architecture and tech stack of {}?", name),
            fmt::format("What was I actively working on in {} recently?", name),
            fmt::format("What are the key components and upcoming tasks for {}?", name)},
        .updated_at_ms = now_ms,
    };
}

} // namespace vembra::llm
