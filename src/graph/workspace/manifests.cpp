#include "graph/workspace/manifests.h"

#include "base/json/reader.h"
#include "base/text.h"

#include <algorithm>
#include <array>
#include <optional>
#include <set>

namespace vembra::graph {

static bool is_package_name(std::string_view name)
{
    return !name.empty()
        && std::ranges::all_of(name, [](char c) { return text::is_ascii_letter_or_digit(c) || c == '-' || c == '_'; });
}

namespace {

// A line of a TOML file without its comment, and how many brackets of each kind it leaves open.
struct TomlLine {
    std::string_view text;
    int brackets = 0;
    int braces = 0;
};

TomlLine read_line(std::string_view line)
{
    TomlLine result {text::trim(line)};
    char quote = 0;
    for (size_t i = 0; i < line.size(); ++i) {
        char const c = line[i];
        if (quote) {
            if (c == '\\' && quote == '"')
                ++i;
            else if (c == quote)
                quote = 0;
        } else if (c == '"' || c == '\'') {
            quote = c;
        } else if (c == '#') {
            result.text = text::trim(line.substr(0, i));
            break;
        } else {
            result.brackets += (c == '[') - (c == ']');
            result.braces += (c == '{') - (c == '}');
        }
    }
    return result;
}

// "dependencies" of "[dependencies]".
std::optional<std::string_view> section_name(std::string_view line)
{
    if (line.size() < 2 || line.front() != '[' || line.back() != ']' || line.starts_with("[["))
        return std::nullopt;
    return text::trim(line.substr(1, line.size() - 2));
}

std::vector<std::string_view> quoted_texts(std::string_view line)
{
    std::vector<std::string_view> texts;
    size_t begin = 0;
    while ((begin = line.find_first_of("\"'", begin)) != line.npos) {
        size_t const end = line.find(line[begin], begin + 1);
        if (end == line.npos)
            break;
        texts.push_back(line.substr(begin + 1, end - begin - 1));
        begin = end + 1;
    }
    return texts;
}

} // namespace

// "serde" of "dependencies.serde"; empty for a table that lists several packages and for every other section.
static std::string_view single_dependency(std::string_view section)
{
    static constexpr std::array TABLES = {"dependencies.", "dev-dependencies.", "build-dependencies."};
    if (section.starts_with("workspace.dependencies."))
        return section.substr(std::string_view("workspace.dependencies.").size());
    for (std::string_view const table : TABLES) {
        if (section.starts_with(table))
            return section.substr(table.size());
        size_t const at = section.starts_with("target.") ? section.find("." + std::string(table)) : section.npos;
        if (at != section.npos)
            return section.substr(at + 1 + table.size());
    }
    return {};
}

static bool lists_dependencies(std::string_view section)
{
    size_t const dot = section.rfind('.');
    std::string_view const last = dot == section.npos ? section : section.substr(dot + 1);
    return last == "dependencies" || last == "dev-dependencies" || last == "build-dependencies";
}

std::vector<std::string> parse_cargo_dependencies(std::string_view cargo_toml)
{
    std::vector<std::string> names;
    auto const take = [&](std::string_view key) {
        std::string_view const name = text::trim_chars(text::trim(key.substr(0, key.find('.'))), "\"'");
        if (is_package_name(name))
            names.emplace_back(name);
        return is_package_name(name);
    };
    bool is_in_table = false;
    int brackets = 0;
    int braces = 0;
    for (std::string_view const whole : text::lines(cargo_toml)) {
        TomlLine const line = read_line(whole);
        if (brackets == 0 && braces == 0) {
            if (auto const section = section_name(line.text))
                is_in_table = !take(single_dependency(*section)) && lists_dependencies(*section);
            else if (is_in_table && text::contains(line.text, '='))
                take(line.text.substr(0, line.text.find('=')));
        }
        brackets = std::max(0, brackets + line.brackets);
        braces = std::max(0, braces + line.braces);
    }
    return names;
}

std::vector<std::string> parse_cargo_members(std::string_view cargo_toml)
{
    std::vector<std::string> members;
    bool is_in_workspace = false;
    bool is_in_list = false;
    for (std::string_view const whole : text::lines(cargo_toml)) {
        std::string_view const line = read_line(whole).text;
        if (auto const section = section_name(line); section && !is_in_list) {
            is_in_workspace = *section == "workspace";
            continue;
        }
        is_in_list |= is_in_workspace && line.starts_with("members") && text::contains(line, '=');
        if (!is_in_list)
            continue;
        for (std::string_view const quoted : quoted_texts(line)) {
            std::string const member = text::replace_all(text::trim(quoted), "\\", "/");
            if (std::string_view const folder = text::trim_end_chars(member, "/"); !folder.empty())
                members.emplace_back(folder);
        }
        is_in_list = !text::contains(line, ']');
    }
    return members;
}

std::vector<std::string> parse_package_json_dependencies(std::string_view package_json)
{
    static constexpr std::array KINDS = {"dependencies", "devDependencies", "peerDependencies"};
    std::array<std::set<std::string>, KINDS.size()> found;
    json::Reader reader(package_json);
    auto const read = reader.object([&](std::string_view key) -> Result<void> {
        auto const kind = size_t(std::ranges::find(KINDS, key) - KINDS.begin());
        if (kind == KINDS.size() || reader.peek() != json::Reader::Kind::Object)
            return reader.skip();
        return reader.object([&](std::string_view name) {
            found[kind].emplace(text::trim(name));
            return reader.skip();
        });
    });
    std::vector<std::string> names;
    for (size_t kind = 0; read && kind < KINDS.size(); ++kind)
        std::ranges::copy_if(found[kind], std::back_inserter(names), [](std::string const& n) { return !n.empty(); });
    return names;
}

std::vector<std::string> parse_pyproject_dependencies(std::string_view pyproject_toml)
{
    std::vector<std::string> names;
    auto const take = [&](std::string_view name) {
        if (!name.empty())
            names.emplace_back(name);
    };
    bool is_in_table = false; // of Poetry, with one package in each line
    int open_brackets = 0; // of a list of requirements: "numpy[extra]~=1.26"
    for (std::string_view const whole : text::lines(pyproject_toml)) {
        std::string_view line = read_line(whole).text;
        if (auto const section = section_name(line); section && open_brackets == 0) {
            is_in_table = *section == "tool.poetry.dependencies";
            continue;
        }
        if (open_brackets == 0) {
            size_t const equals = line.find('=');
            if (equals == line.npos)
                continue;
            std::string_view const key = text::trim_chars(text::trim(line.substr(0, equals)), "\"'");
            if (is_in_table && !text::equals_ignoring_ascii_case(key, "python"))
                take(key);
            if (is_in_table || key != "dependencies")
                continue;
            line.remove_prefix(equals + 1);
        }
        for (std::string_view const requirement : quoted_texts(line))
            take(text::trim(requirement.substr(0, requirement.find_first_of("><=~!;["))));
        open_brackets = std::max(0, open_brackets + read_line(line).brackets);
    }
    return names;
}

} // namespace vembra::graph
