#include "resolver/title_parts.h"

#include "base/lists.h"
#include "base/text.h"
#include "resolver/project_name.h"
#include "resolver/title_path.h"
#include "rules/language.h"

#include <algorithm>
#include <vector>

namespace vembra::resolver::window_parser {

namespace {
constexpr std::string_view NON_DOCUMENTS[] = {"welcome", "get started", "settings", "extensions", "keyboard shortcuts",
    "release notes", "user settings", "workspace settings", "new tab", "empty", "untitled conversation",
    "new conversation", "agent manager", "untitled", "walkthrough", "new chat", "chat"};
constexpr std::string_view PART_MARKERS[] = {
    " [WSL:", " [SSH:", " [Dev Container:", " [Codespaces:", " (Workspace)", " [Administrator]", " (Administrator)"};

constexpr std::string_view EDITORS[] = {"cursor", "windsurf", "antigravity", "vscodium"};
constexpr std::string_view EDITOR_WORDS[] = {"visual studio", "intellij", "pycharm", "webstorm", "rustrover", "clion",
    "goland", "rider", "android studio", "sublime text"};

constexpr std::string_view GENERIC_TERMINALS[] = {"windows powershell", "powershell", "pwsh", "command prompt",
    "cmd.exe", "windows terminal", "administrator: windows powershell", "administrator: command prompt",
    "administrator: powershell", "select windows powershell", "select command prompt", "git bash", "bash", "zsh",
    "ubuntu", "debian"};
constexpr std::string_view SCRIPT_ENDINGS[] = {"exe", "cmd", "bat", "ps1", "sh"};

constexpr std::string_view DOCUMENT_APP_SUFFIXES[] = {" - Microsoft Word", " - Word", " - Microsoft PowerPoint",
    " - PowerPoint", " - Microsoft Excel", " - Excel", " - Notepad", " - WordPad", " - Adobe Acrobat Reader",
    " - Adobe Acrobat Pro", " - Adobe Acrobat", " - SumatraPDF", " - Foxit PDF Reader",
    // and their counterparts on other desktops
    " - LibreOffice Writer", " - LibreOffice Calc", " - LibreOffice Impress", " — LibreOffice Writer",
    " — LibreOffice Calc", " — LibreOffice Impress", " — Okular", " - gedit", " - Mousepad", " - Text Editor"};
constexpr std::string_view VIEW_MARKERS[] = {" - Saved", " - Compatibility Mode", " [Compatibility Mode]",
    " (Compatibility Mode)", " [Protected View]", " (Protected View)", " [Read-Only]", " (Read-Only)", " - Read-Only",
    " (~/)"};
constexpr std::string_view PDF_READERS[] = {"acrobat", "acrord32", "sumatrapdf", "foxitpdfreader"};
constexpr std::string_view OFFICE_APPS[] = {"winword", "word", "powerpnt", "excel", "notepad", "wordpad"};
constexpr std::string_view BARE_OFFICE_WORDS[] = {"word", "microsoft word", "powerpoint", "microsoft powerpoint",
    "excel", "microsoft excel", "notepad", "wordpad", "untitled"};

std::string lowered(std::string_view text)
{
    return text::lower(text::trim(text));
}

// The cleaned parts between any of the separators, without empty ones.
std::vector<std::string> parts_of(std::string_view title, std::initializer_list<std::string_view> separators)
{
    std::vector<std::string_view> pieces {title};
    for (std::string_view const separator : separators) {
        std::vector<std::string_view> smaller;
        for (std::string_view const piece : pieces)
            std::ranges::copy(text::split(piece, separator), std::back_inserter(smaller));
        pieces = std::move(smaller);
    }
    std::vector<std::string> parts;
    for (std::string_view const piece : pieces) {
        if (std::string part = clean_title_part(piece); !part.empty())
            parts.push_back(std::move(part));
    }
    return parts;
}

std::optional<std::string> if_project(std::string_view name)
{
    return is_plausible_project_name(name) ? std::optional<std::string>(name) : std::nullopt;
}

std::string cut_at_bracket(std::string_view part)
{
    return std::string(text::trim(part.substr(0, part.find('['))));
}

std::string without_bracketed(std::string_view title)
{
    std::string result;
    size_t depth = 0;
    for (char const c : title) {
        if (c == '[')
            ++depth;
        else if (c == ']')
            depth -= depth > 0;
        else if (depth == 0)
            result += c;
    }
    return result;
}

bool is_drive(std::string_view text)
{
    return text.size() == 2 && text::is_ascii_letter(text[0]) && text[1] == ':';
}

std::string_view last_component(std::string_view path)
{
    return text::file_name(text::trim_end_chars(path, "/\\"));
}

// "plan.md (~/notes) - gedit"
std::optional<std::string> document_before_path(std::string_view title)
{
    for (size_t const end : {title.find(" ("), std::min(title.find_first_of("(-"), title.find("•"))}) {
        std::string first = end == title.npos ? "" : clean_title_part(title.substr(0, end));
        if (looks_like_file_name(first))
            return first;
    }
    return std::nullopt;
}

std::string_view without_suffix(std::string_view title, std::string_view suffix)
{
    return text::ends_with_ignoring_ascii_case(title, suffix)
        ? text::trim(title.substr(0, title.size() - suffix.size()))
        : title;
}

std::string_view without_app_name(std::string_view title)
{
    title = text::trim(title);
    for (std::string_view const suffix : DOCUMENT_APP_SUFFIXES) {
        if (text::ends_with_ignoring_ascii_case(title, suffix)) {
            title = without_suffix(title, suffix);
            break;
        }
    }
    for (std::string_view const marker : VIEW_MARKERS)
        title = without_suffix(title, marker);
    return title;
}
} // namespace

std::string clean_title_part(std::string_view part)
{
    part = text::trim(part);
    while (text::starts_with_any(part, {"●", "•", "*"}))
        part.remove_prefix(text::character_at(part, 0).length);
    part = text::trim(part);
    for (std::string_view const marker : PART_MARKERS)
        part = part.substr(0, part.find(marker));
    return std::string(text::trim(part));
}

bool is_editor_name(std::string_view part)
{
    std::string const name = lowered(part);
    return is_one_of(name, EDITORS) || text::contains_any(name, EDITOR_WORDS);
}

bool looks_like_file_name(std::string_view part)
{
    constexpr size_t LONGEST_ENDING = 10;
    std::string const name = lowered(part);
    if (name.empty() || is_one_of(name, NON_DOCUMENTS))
        return false;
    if (name.starts_with("untitled-") || part.find_first_of("/\\") != part.npos || rules::language_for_path(part))
        return true;
    size_t const dot = part.rfind('.');
    if (dot == part.npos || dot == 0 || text::contains(part.substr(0, dot), ' '))
        return false;
    std::string_view const ending = part.substr(dot + 1);
    auto const runs = text::alphanumeric_runs(ending);
    return ending.size() <= LONGEST_ENDING && runs.size() == 1 && runs[0] == ending;
}

TitleParts split_document_path(std::string_view path)
{
    std::string_view const whole = text::trim_end_chars(path, "/\\");
    if (whole.empty() || is_drive(whole))
        return {.path = std::string(path)};
    std::string_view const name = text::file_name(whole);
    std::string_view folder = whole.substr(0, whole.size() - name.size()); // with its last separator
    if (std::string_view const shorter = text::trim_end_chars(folder, "/\\"); !shorter.empty() && !is_drive(shorter))
        folder = shorter;
    if (!text::contains(path, '.') || !rules::language_for_path(name))
        return {.project = std::string(name), .path = std::string(path)};

    std::string_view const parent = last_component(folder);
    return {
        .project = parent.empty() || is_drive(parent) ? std::nullopt : std::optional<std::string>(parent),
        .document = std::string(name),
        .path = std::string(folder.empty() ? path : folder),
    };
}

TitleParts parse_dash_title(std::string_view title)
{
    TitleParts result {.path = path_from_title(title)};
    auto const parts = parts_of(title, {" - "});
    if (parts.size() > 2) {
        if (looks_like_file_name(parts[0]))
            result.document = parts[0];
        if (!is_editor_name(parts[1]))
            result.project = if_project(parts[1]);
    } else if (parts.size() == 2) {
        if (result.path)
            return split_document_path(*result.path);
        if (looks_like_file_name(parts[0]))
            result.document = parts[0];
        else if (!is_one_of(lowered(parts[0]), NON_DOCUMENTS))
            result.project = if_project(parts[0]);
    }
    return result;
}

TitleParts parse_jetbrains_title(std::string_view title)
{
    TitleParts result {.path = path_from_title(title)};
    auto parts = parts_of(without_bracketed(title), {" – ", " - "});
    std::erase_if(parts, is_editor_name);
    if (parts.empty())
        return result;
    std::string first = cut_at_bracket(parts[0]);
    if (parts.size() == 1) {
        (looks_like_file_name(first) ? result.document : result.project) = std::move(first);
        return result;
    }
    std::string second = cut_at_bracket(parts[1]);
    if (looks_like_file_name(first) && !looks_like_file_name(second))
        std::swap(first, second);
    result.project = std::move(first);
    result.document = std::move(second);
    return result;
}

TitleParts parse_editor_title(std::string_view app_name, std::string_view title)
{
    auto const path = path_from_title(title);
    if (app_name == "zed") {
        auto parts = parts_of(title, {" — ", " – ", " - "});
        std::erase_if(parts, [](std::string const& part) { return text::lower(part) == "zed"; });
        if (parts.size() == 1)
            return {.project = parts[0], .path = path};
        if (parts.size() > 1 && looks_like_file_name(parts[0]))
            return {parts[1], parts[0], path};
        if (parts.size() > 1 && looks_like_file_name(parts[1]))
            return {parts[0], parts[1], path};
    }
    if (!path)
        return parse_dash_title(text::replace_all(title, " — ", " - "));
    TitleParts result = split_document_path(*path);
    if (!result.document)
        result.document = document_before_path(title);
    return result;
}

TitleParts parse_terminal_title(std::string_view title)
{
    TitleParts result {.document = path_from_title(title)};
    if (!result.document || is_one_of(lowered(title), GENERIC_TERMINALS))
        return result;
    std::string_view const name = last_component(*result.document);
    size_t const dot = name.rfind('.');
    if (dot != name.npos && is_one_of(text::lower(name.substr(dot + 1)), SCRIPT_ENDINGS))
        return result;
    result.path = result.document;
    if (!name.empty() && !is_drive(name))
        result.project = if_project(name);
    return result;
}

TitleParts parse_document_app_title(std::string_view app_name, std::string_view title)
{
    if (app_name == "obsidian") {
        auto parts = text::split(title, " - ");
        std::ranges::transform(parts, parts.begin(), text::trim);
        std::erase_if(
            parts, [](std::string_view part) { return part.empty() || text::lower(part).starts_with("obsidian"); });
        if (parts.size() >= 2) {
            std::string const note(parts[0]);
            return {std::string(parts[1]), note.ends_with(".md") ? note : note + ".md", path_from_title(title)};
        }
    }
    if (auto const path = path_from_title(title)) {
        TitleParts result = split_document_path(*path);
        if (!result.document)
            result.document = document_before_path(title);
        return result;
    }
    std::string_view const shown = without_app_name(title);
    if (std::string whole = clean_title_part(shown); looks_like_file_name(whole))
        return {.document = std::move(whole)};
    std::string first = clean_title_part(shown.substr(0, shown.find(" - ")));
    if (first.empty())
        return {};
    if (looks_like_file_name(first))
        return {.document = std::move(first)};
    if (is_one_of(app_name, PDF_READERS))
        return {.document = first + ".pdf"};
    if (is_one_of(app_name, OFFICE_APPS) && !is_one_of(text::lower(first), BARE_OFFICE_WORDS))
        return {.document = std::move(first)};
    return {};
}

} // namespace vembra::resolver::window_parser
