#include "graph/workspace/source_modules.h"

#include "base/text.h"

#include <algorithm>
#include <array>
#include <optional>

namespace vembra::graph {

namespace {

enum class Language { Rust, Script, Python };

std::optional<Language> language_of(std::string_view path)
{
    struct Extension {
        std::string_view text;
        Language language;
    };
    using enum Language;
    static constexpr Extension EXTENSIONS[] = {{".rs", Rust}, {".ts", Script}, {".tsx", Script}, {".js", Script},
        {".jsx", Script}, {".mjs", Script}, {".mts", Script}, {".py", Python}};
    for (Extension const& extension : EXTENSIONS) {
        if (text::ends_with_ignoring_ascii_case(path, extension.text))
            return extension.language;
    }
    return std::nullopt;
}

using Names = std::vector<std::string>;

bool is_identifier(std::string_view name, std::string_view also = "_")
{
    return !name.empty() && text::runs_of(name, [&](char32_t c) {
        return text::is_letter_or_number(c) || (c < 0x80 && text::contains(also, char(c)));
    }) == std::vector {name};
}

void add_name(Names& names, std::string_view name)
{
    if (std::ranges::find(names, name) == names.end())
        names.emplace_back(name);
}

// The name behind the first of these beginnings that the line has.
template <size_t N>
std::optional<std::string_view> name_after(
    std::string_view line, std::array<std::string_view, N> const& beginnings, std::string_view ends)
{
    for (std::string_view const beginning : beginnings) {
        if (line.starts_with(beginning)) {
            line.remove_prefix(beginning.size());
            return text::trim(line.substr(0, line.find_first_of(ends)));
        }
    }
    return std::nullopt;
}

// Source text line by line, without comments and attributes.
class RustLines {
public:
    std::string next(std::string_view line)
    {
        std::string code;
        bool is_quoted = false;
        for (size_t i = 0; i < line.size(); ++i) {
            std::string_view const rest = line.substr(i);
            if (m_is_in_comment) {
                m_is_in_comment = !rest.starts_with("*/");
                i += !m_is_in_comment;
            } else if (!is_quoted && rest.starts_with("//")) {
                break;
            } else if (!is_quoted && rest.starts_with("/*")) {
                m_is_in_comment = true;
                ++i;
            } else {
                if (is_quoted && line[i] == '\\' && i + 1 < line.size())
                    code += line[i++];
                else if (line[i] == '"')
                    is_quoted = !is_quoted;
                code += line[i];
            }
        }
        return std::string(without_attributes(text::trim(code)));
    }

private:
    static std::string_view without_attributes(std::string_view code)
    {
        while (code.starts_with("#[")) {
            int depth = 0;
            size_t end = 0;
            do {
                depth += (code[end] == '[') - (code[end] == ']');
            } while (++end < code.size() && (depth > 0 || end < 2));
            if (depth > 0)
                break;
            code = text::trim(code.substr(end));
        }
        return code;
    }

    bool m_is_in_comment = false;
};

Names rust_functions(std::string_view source)
{
    static constexpr std::array<std::string_view, 9> BEGINNINGS = {"pub async unsafe fn ", "pub async fn ",
        "pub unsafe fn ", "pub const fn ", "pub(crate) async fn ", "pub(crate) fn ", "pub(super) async fn ",
        "pub(super) fn ", "pub fn "};
    Names names;
    RustLines lines;
    for (std::string_view const line : text::lines(source)) {
        std::string const code = lines.next(line);
        if (auto const name = name_after(code, BEGINNINGS, "(< \t"); name && is_identifier(*name))
            add_name(names, *name);
    }
    return names;
}

Names script_functions(std::string_view source)
{
    static constexpr std::array<std::string_view, 4> BEGINNINGS = {
        "export default async function ", "export default function ", "export async function ", "export function "};
    static constexpr std::array<std::string_view, 1> CONSTANT = {"export const "};
    Names names;
    for (std::string_view const whole : text::lines(source)) {
        std::string_view const line = text::trim(whole);
        auto name = name_after(line, BEGINNINGS, "(< \t");
        if (size_t const equals = line.find('='); !name && equals != line.npos) {
            std::string_view const value = text::trim(line.substr(equals + 1));
            if (text::contains(value, "=>") || text::starts_with_any(value, {"function", "async (", "async function"}))
                name = name_after(line, CONSTANT, ":=");
        }
        if (name && is_identifier(*name, "$_"))
            add_name(names, *name);
    }
    return names;
}

Names python_functions(std::string_view source)
{
    static constexpr std::array<std::string_view, 2> BEGINNINGS = {"async def ", "def "};
    Names names;
    for (std::string_view const line : text::lines(source)) {
        auto const name = name_after(line, BEGINNINGS, "(");
        if (name && !name->starts_with('_') && is_identifier(*name))
            add_name(names, *name);
    }
    return names;
}

std::string_view without_start(std::string_view text, std::string_view start)
{
    return text.starts_with(start) ? text.substr(start.size()) : text;
}

std::string_view without_end(std::string_view text, std::string_view end)
{
    return text.ends_with(end) ? text.substr(0, text.size() - end.size()) : text;
}

std::string module_name(Language language, std::string_view path)
{
    path = without_start(path, "./");
    switch (language) {
    case Language::Rust: {
        size_t const source = path.find("/src/");
        path = source == path.npos ? without_start(path, "src/") : path.substr(source + 5);
        path = without_end(without_end(path, ".rs"), "/mod");
        return path.empty() ? "lib" : text::replace_all(path, "/", "::");
    }
    case Language::Script:
        path = without_start(path, "src/");
        path = without_end(path.substr(0, path.rfind('.')), "/index");
        return path.empty() ? "index" : std::string(path);
    case Language::Python:
        path = without_end(without_end(without_start(path, "src/"), ".py"), "/__init__");
        return path.empty() || path == "__init__" ? "package" : text::replace_all(path, "/", ".");
    }
    return {};
}

} // namespace

bool is_module_file(std::string_view path)
{
    return language_of(path).has_value();
}

std::vector<WorkspaceModule> modules_of(std::string_view path, std::string_view text)
{
    static constexpr std::array<std::string_view, 3> DECLARATIONS = {"pub mod ", "pub(crate) mod ", "mod "};
    auto const language = language_of(path);
    if (!language)
        return {};
    std::string const file(path);
    if (*language == Language::Script)
        return {{module_name(*language, path), file, script_functions(text)}};
    if (*language == Language::Python)
        return {{module_name(*language, path), file, python_functions(text)}};
    std::vector<WorkspaceModule> modules = {{module_name(*language, path), file, rust_functions(text)}};
    for (std::string_view const line : text::lines(text)) {
        auto const name = name_after(text::trim(line), DECLARATIONS, ";");
        if (name && text::contains(line, ';') && is_identifier(*name))
            modules.push_back({std::string(*name), file, {}});
    }
    return modules;
}

} // namespace vembra::graph
