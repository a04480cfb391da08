#include "resolver/document_title.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>

namespace vembra::resolver {

namespace {
constexpr std::string_view APP_SUFFIXES[] = {" - Adobe Acrobat Reader (64-bit)", " - Adobe Acrobat Reader (32-bit)",
    " - Adobe Acrobat Reader DC", " - Adobe Acrobat Reader", " - Adobe Acrobat Pro (64-bit)",
    " - Adobe Acrobat Pro (32-bit)", " - Adobe Acrobat Pro DC", " - Adobe Acrobat Pro", " - Adobe Acrobat",
    " - Google Chrome", " - Mozilla Firefox", " - Microsoft Edge", " - Microsoft\u200b Edge", " - Brave", " - Opera",
    " - Vivaldi", " - SumatraPDF", " - Foxit PDF Reader", " - Foxit Reader", " - PDF-XChange Editor",
    " - Microsoft Word", " - Word", " - Microsoft Excel", " - Excel", " - Microsoft PowerPoint", " - PowerPoint",
    " - LibreOffice Writer", " - LibreOffice Calc", " - LibreOffice Impress", " - Notepad", " - Obsidian",
    " - Visual Studio Code", " - Cursor", " - Windsurf", " - Google Docs", " - Google Sheets", " - Google Slides",
    " - Personal", " - Work", " (64-bit)", " (32-bit)", " [Compatibility Mode]", " [Read-Only]", " (Read-Only)",
    // as Linux has them
    " — Mozilla Firefox", " - Chromium", " — LibreOffice Writer", " — LibreOffice Calc", " — LibreOffice Impress",
    " - Mousepad", " - gedit", " - Text Editor", " - Pluma", " - Xed", " - Geany", " - VSCodium", " — Kate",
    " — KWrite", " — Okular"};
constexpr std::string_view FILE_SUFFIXES[] = {
    ".pdf", ".docx", ".doc", ".xlsx", ".xls", ".pptx", ".ppt", ".markdown", ".md", ".txt", ".csv"};

constexpr std::string_view EMPTY_TITLES[] = {"untitled", "untitled document", "document", "microsoft word",
    "powerpoint presentation", "latex", "adobe acrobat", "pdf", "none", "null"};
constexpr std::string_view EXPORT_PREFIXES[] = {"microsoft word - ", "microsoft powerpoint - ", "untitled-"};
constexpr std::string_view FILE_NAME_ENDINGS[] = {".pdf", ".docx", ".doc", ".tex", ".dvi", ".ind", ".ps", ".pptx"};

bool cut_first_suffix(std::string_view& title, auto const& suffixes)
{
    for (std::string_view const suffix : suffixes) {
        if (text::ends_with_ignoring_ascii_case(title, suffix)) {
            title = text::trim(title.substr(0, title.size() - suffix.size()));
            return true;
        }
    }
    return false;
}

// "plan.md (~/notes)" and "plan.md - /home/me/notes"
void cut_folder(std::string_view& title)
{
    for (std::string_view const beginning : {" (~", " (/", " - ~/", " - /"}) {
        if (size_t const at = title.rfind(beginning); at != title.npos && at > 0)
            title = text::trim(title.substr(0, at));
    }
}

// Two names that differ in blanks, marks and case only are the same name.
std::string alphanumeric_key(std::string_view value)
{
    return text::lower(text::join(text::alphanumeric_runs(value), ""));
}

// They stay small within a title.
constexpr std::string_view SMALL_WORDS[] = {"a", "an", "and", "at", "by", "for", "from", "in", "of", "on", "or", "the",
    "to", "with", "am", "auf", "aus", "bei", "das", "dem", "den", "der", "des", "die", "ein", "eine", "einen", "einer",
    "für", "im", "mit", "nach", "oder", "über", "um", "und", "vom", "von", "zu", "zum", "zur", "con", "de", "del", "el",
    "la", "las", "los", "para", "por", "y", "au", "aux", "du", "et", "le", "les", "ou", "pour", "sur"};

std::string capitalised(std::string_view word)
{
    if (std::ranges::any_of(word.substr(1), text::is_ascii_upper))
        return std::string(word);
    size_t const first = text::character_at(word, 0).length;
    return text::upper(word.substr(0, first)) + std::string(word.substr(first));
}
} // namespace

std::optional<FileName> file_name_of(std::string_view path)
{
    while (!path.empty()) {
        size_t const from = path.find_last_of("/\\") + 1;
        std::string_view const component = path.substr(from);
        if (component.empty() || component == "." || component == "..") {
            path = path.substr(0, from ? from - 1 : 0);
            continue;
        }
        std::string_view const name = text::trim(component);
        size_t const dot = name.rfind('.');
        if (dot == name.npos || dot == 0)
            return FileName {std::string(name), ""};
        return FileName {std::string(text::trim(name.substr(0, dot))), text::lower(name.substr(dot + 1))};
    }
    return std::nullopt;
}

std::string document_title_from_path(std::string_view path)
{
    auto const name = file_name_of(path);
    if (!name)
        return "Untitled Document";
    if (text::words(name->stem).size() > 1)
        return text::collapse_white_space(name->stem); // who writes blanks has written it as it should be read
    std::string spaced = text::replace_all(name->stem, "__", ": ");
    std::ranges::replace_if(
        spaced, [](char c) { return c == '_' || c == '-'; }, ' ');
    std::vector<std::string> words;
    std::vector<std::string_view> const written = text::words(spaced);
    for (size_t i = 0; i < written.size(); ++i) {
        bool const is_within = i > 0 && i + 1 < written.size() && !written[i - 1].ends_with(':');
        words.push_back(
            is_within && is_one_of(written[i], SMALL_WORDS) ? std::string(written[i]) : capitalised(written[i]));
    }
    return words.empty() ? name->stem : text::join(words, " ");
}

std::optional<std::string> title_from_viewer_window(std::string_view window_title, std::optional<std::string_view> stem)
{
    std::string_view title = text::trim(window_title);
    for (bool marked = true; marked;) { // unsaved changes
        marked = false;
        for (std::string_view const mark : {"*", "\u25cf", "\u2022"}) {
            if (title.starts_with(mark)) {
                title.remove_prefix(mark.size());
                marked = true;
            }
        }
    }
    title = text::trim(title);
    if (title.ends_with(" Properties") || text::equals_ignoring_ascii_case(title, "Properties"))
        return std::nullopt;
    while (cut_first_suffix(title, APP_SUFFIXES)) { }
    cut_folder(title);
    cut_first_suffix(title, FILE_SUFFIXES);

    std::string result = text::collapse_white_space(title);
    std::string const lowered = text::lower(result);
    bool const is_address =
        lowered.starts_with("http://") || lowered.starts_with("https://") || lowered.starts_with("file://");
    std::string const name = stem ? alphanumeric_key(*stem) : "";
    bool const is_file_name = stem
        && (is_one_of(name,
            {alphanumeric_key(result), alphanumeric_key(result.substr(0, result.rfind('.'))),
                alphanumeric_key(text::file_name(result))}));
    if (result.size() <= 4 || is_address || text::contains(result, ":\\") || text::starts_with_any(result, {"/", "~/"})
        || is_file_name)
        return std::nullopt;
    return result;
}

bool is_meaningful_title(std::string_view candidate, std::optional<std::string_view> stem)
{
    std::string const lowered = text::lower(candidate);
    return candidate.size() >= 5 && text::char_len(candidate) <= 250 && !is_one_of(lowered, EMPTY_TITLES)
        && !text::starts_with_any(lowered, EXPORT_PREFIXES) && !text::ends_with_any(lowered, FILE_NAME_ENDINGS)
        && !(stem && alphanumeric_key(candidate) == alphanumeric_key(*stem))
        && !text::runs_of(candidate, text::is_letter).empty();
}

} // namespace vembra::resolver
