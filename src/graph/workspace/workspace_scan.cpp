#include "graph/workspace/workspace_scan.h"

#include "base/hex.h"
#include "base/lists.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "graph/workspace/manifests.h"
#include "rules/language.h"
#include "rules/privacy.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>
#include <fstream>
#include <map>
#include <set>

namespace vembra::graph {

namespace fs = std::filesystem;

static constexpr size_t MOST_FILES = 250;

// Nothing when it can't be read, is too large or no text, and when its user keeps it out.
static std::optional<std::string> read_source(fs::path const& path, FileFilter const& filter)
{
    constexpr size_t MOST_BYTES = 262'144;
    std::error_code error;
    if (!fs::is_regular_file(path, error) || rules::is_file_blocked(path))
        return std::nullopt;
    std::string text(MOST_BYTES + 1, '\0');
    std::ifstream file(path, std::ios::binary);
    file.read(text.data(), std::streamsize(text.size()));
    text.resize(size_t(file.gcount()));
    if (file.bad() || text.size() > MOST_BYTES || !text::is_valid(text))
        return std::nullopt;
    return filter ? filter(path, text) : text;
}

bool is_skipped_dir(std::string_view name)
{
    static constexpr std::array NAMES = {"target", "node_modules", "dist", "build", "venv", "__pycache__", "coverage"};
    return name.starts_with('.') || std::ranges::find(NAMES, text::ascii_lower(name)) != NAMES.end();
}

// What lies in a folder, sorted. Links are left out: they lead anywhere.
static std::vector<fs::path> entries_of(fs::path const& folder, fs::file_type type)
{
    std::vector<fs::path> paths;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        std::error_code unreadable;
        if (entry->symlink_status(unreadable).type() == type)
            paths.push_back(entry->path());
    }
    std::ranges::sort(paths);
    return paths;
}

// Looks at so many folders at most: somebody's home may be a workspace, too.
static void collect_files(fs::path const& folder, bool (*is_wanted)(std::string_view path),
    std::vector<fs::path>& files, int& folders_left, int depth = 0)
{
    constexpr int DEEPEST = 5;
    if (depth > DEEPEST || folders_left-- <= 0)
        return;
    for (fs::path const& file : entries_of(folder, fs::file_type::regular)) {
        if (files.size() >= MOST_FILES)
            return;
        if (is_wanted(file.native()))
            files.push_back(file);
    }
    for (fs::path const& inner : entries_of(folder, fs::file_type::directory)) {
        if (files.size() >= MOST_FILES)
            return;
        if (!is_skipped_dir(inner.filename().native()))
            collect_files(inner, is_wanted, files, folders_left, depth + 1);
    }
}

static std::vector<fs::path> files_of(fs::path const& folder, bool (*is_wanted)(std::string_view path))
{
    int folders_left = 2000;
    std::vector<fs::path> files;
    collect_files(folder, is_wanted, files, folders_left);
    return files;
}

// "*" stands for any text.
static bool matches(std::string_view name, std::string_view pattern)
{
    auto const parts = text::split(pattern, "*");
    if (!name.starts_with(parts.front()))
        return false;
    size_t at = parts.front().size();
    for (size_t i = 1; i + 1 < parts.size(); ++i) {
        size_t const found = name.find(parts[i], at);
        if (found == name.npos)
            return false;
        at = found + parts[i].size();
    }
    return name.size() >= at + parts.back().size() && name.ends_with(parts.back());
}

// The folders that a member of a Cargo workspace means, all of them within the workspace.
static std::vector<fs::path> member_dirs(fs::path const& workspace, std::string_view member)
{
    std::vector<fs::path> folders = {workspace};
    for (std::string_view const segment : text::split(member, "/")) {
        std::vector<fs::path> next;
        for (fs::path const& folder : folders) {
            if (!text::contains(segment, '*')) {
                next.push_back(folder / segment);
                continue;
            }
            for (fs::path const& inner : entries_of(folder, fs::file_type::directory)) {
                std::string const name = inner.filename().native();
                if (next.size() < MOST_FILES && !is_skipped_dir(name) && matches(name, segment))
                    next.push_back(inner);
            }
        }
        folders = std::move(next);
    }
    std::error_code error;
    std::string const inside = fs::canonical(workspace, error).native() + "/";
    std::erase_if(folders, [&](fs::path const& folder) {
        fs::path const real = fs::canonical(folder, error);
        return error || !fs::is_directory(real, error) || !real.native().starts_with(inside);
    });
    return folders;
}

namespace {

class Scan {
public:
    Scan(fs::path const& folder, FileFilter const& filter)
        : m_folder(folder)
        , m_filter(filter)
    {
    }

    void read_manifests()
    {
        if (auto const cargo = read_source(m_folder / "Cargo.toml", m_filter)) {
            take(parse_cargo_dependencies(*cargo));
            std::set<fs::path> known;
            for (std::string const& member : parse_cargo_members(*cargo)) {
                for (fs::path const& folder : member_dirs(m_folder, member)) {
                    if (known.insert(folder).second)
                        take_cargo(folder);
                }
            }
        }
        if (auto const package = read_source(m_folder / "package.json", m_filter))
            take(parse_package_json_dependencies(*package));
        if (auto const project = read_source(m_folder / "pyproject.toml", m_filter))
            take(parse_pyproject_dependencies(*project));
    }

    void read_modules()
    {
        for (fs::path const& file : files_of(m_folder, is_module_file)) {
            auto const text = read_source(file, m_filter);
            if (!text)
                continue;
            std::string const path = text::repaired(file.lexically_relative(m_folder).native());
            for (WorkspaceModule& module : modules_of(path, *text))
                add_module(std::move(module));
            // A crate that the workspace doesn't name has a manifest beside its sources.
            if (text::ends_with_any(path, {"/src/lib.rs", "/src/main.rs"}))
                take_cargo(file.parent_path().parent_path());
            else if (text::contains(path, "/src/bin/"))
                take_cargo(file.parent_path().parent_path().parent_path());
        }
    }

    WorkspaceScan result;

private:
    void take(std::vector<std::string> names)
    {
        constexpr size_t MOST_DEPENDENCIES = 120;
        for (std::string& name : names) {
            if (m_taken.insert(text::ascii_lower(name)).second && result.dependencies.size() < MOST_DEPENDENCIES)
                result.dependencies.push_back(std::move(name));
        }
    }
    void take_cargo(fs::path const& crate)
    {
        if (auto const manifest = read_source(crate / "Cargo.toml", m_filter))
            take(parse_cargo_dependencies(*manifest));
    }

    void add_module(WorkspaceModule module)
    {
        constexpr size_t MOST_MODULES = 120;
        constexpr size_t MOST_MERGED_FUNCTIONS = 40;
        std::string key = text::ascii_lower(module.name);
        if (auto const known = m_modules.find(key); known != m_modules.end()) {
            auto& functions = result.modules[known->second].functions;
            for (std::string& function : module.functions) {
                if (functions.size() < MOST_MERGED_FUNCTIONS
                    && std::ranges::find(functions, function) == functions.end())
                    functions.push_back(std::move(function));
            }
        } else if (result.modules.size() < MOST_MODULES) {
            m_modules.emplace(std::move(key), result.modules.size());
            result.modules.push_back(std::move(module));
        }
    }

    fs::path const& m_folder;
    FileFilter const& m_filter;
    std::set<std::string> m_taken; // in lower case
    std::map<std::string, size_t> m_modules; // by name in lower case
};

} // namespace

WorkspaceScan scan_workspace(fs::path const& folder, FileFilter const& filter)
{
    Scan scan(folder, filter);
    scan.read_manifests();
    scan.read_modules();
    return std::move(scan.result);
}

std::vector<std::string> workspace_languages(fs::path const& folder)
{
    constexpr size_t LEAST_SHARE = 20; // of all files, one in so many
    auto const is_code = [](std::string_view path) { // a header belongs to two languages
        auto const language = rules::language_for_path(path);
        return language && !path.ends_with(".h")
            && !is_one_of(*language,
                {"Markdown", "JSON", "YAML", "TOML", "XML", "HTML", "CSS", "Plain Text", "Word", "PDF", "Spreadsheet",
                    "Presentation"});
    };
    std::vector<fs::path> const files = files_of(folder, is_code);
    std::map<std::string_view, size_t> counts;
    for (fs::path const& file : files)
        ++counts[*rules::language_for_path(file.native())];
    std::vector<std::pair<size_t, std::string>> ranked;
    for (auto const& [language, count] : counts) {
        if (count * LEAST_SHARE >= files.size())
            ranked.emplace_back(count, language);
    }
    std::ranges::sort(ranked, std::greater());
    std::vector<std::string> languages;
    for (auto& [count, language] : ranked)
        languages.push_back(std::move(language));
    return languages;
}

std::string workspace_introduction(fs::path const& folder, FileFilter const& filter)
{
    constexpr size_t SHORTEST = 40;
    constexpr size_t LONGEST = 400;
    for (fs::path const& file : entries_of(folder, fs::file_type::regular)) {
        std::string const name = text::ascii_lower(file.filename().native());
        if (name != "readme" && name != "readme.md" && name != "readme.txt" && name != "readme.rst")
            continue;
        std::string const source = read_source(file, filter).value_or("");
        bool is_code = false;
        for (std::string_view const paragraph : text::split(source, "\n\n")) {
            std::string const said = text::collapse_white_space(paragraph);
            bool const has_fence = text::contains(said, "```");
            if (!is_code && !has_fence && said.size() >= SHORTEST
                && text::is_letter(text::character_at(said, 0).value)) {
                if (said.size() <= LONGEST)
                    return said;
                size_t const stop = said.rfind(". ", LONGEST);
                return stop == said.npos ? std::string(said.substr(0, text::char_boundary(said, LONGEST)))
                                         : said.substr(0, stop + 1);
            }
            is_code = has_fence && (is_code != (text::split(said, "```").size() % 2 == 0));
        }
    }
    return {};
}

std::string workspace_fingerprint(fs::path const& folder)
{
    std::vector<fs::path> const files = files_of(folder, [](std::string_view) { return true; });
    crypto::Blake3 digest;
    for (fs::path const& file : files) {
        std::error_code error;
        uint64_t const size = fs::file_size(file, error);
        auto const changed = fs::last_write_time(file, error).time_since_epoch().count();
        if (!error)
            digest.update(fmt::format("{}\n{}\n{}\n", file.lexically_relative(folder).native(), size, changed));
    }
    return hex_encode(digest.finish());
}

} // namespace vembra::graph
