#include "ingestor/document_title.h"

#include "base/text.h"
#include "resolver/document_title.h"

#include <algorithm>

namespace vembra::ingestor {

namespace {
using Title = std::optional<std::string>;

// "title:" between the two "---" lines at the start of the file.
Title title_in_front_matter(std::vector<std::string_view> const& lines)
{
    auto line = std::ranges::find_if(lines, [](auto line) { return !text::trim(line).empty(); });
    if (line == lines.end() || text::trim(*line) != "---")
        return std::nullopt;
    for (++line; line != lines.end(); ++line) {
        std::string_view const trimmed = text::trim(*line);
        if (trimmed == "---" || trimmed == "...")
            break;
        if (!trimmed.starts_with("title:"))
            continue;
        std::string_view const value =
            text::trim(text::trim_chars(text::trim_chars(text::trim(trimmed.substr(6)), "\""), "'"));
        if (text::char_len(value) > 2)
            return std::string(value);
    }
    return std::nullopt;
}

Title title_in_heading(std::vector<std::string_view> const& lines)
{
    for (std::string_view const line : lines) {
        std::string_view const trimmed = text::trim(line);
        if (!trimmed.starts_with("# "))
            continue;
        std::string_view const value =
            text::trim(text::trim_chars(text::trim_chars(text::trim(trimmed.substr(2)), "*"), "`"));
        if (text::char_len(value) >= 3 && !value.starts_with('[') && !value.starts_with("!["))
            return std::string(value);
    }
    return std::nullopt;
}

Title title_in_markdown(ByteView content)
{
    if (!text::is_valid(text_of(content)))
        return std::nullopt;
    std::vector<std::string_view> const lines = text::lines(text_of(content));
    Title title = title_in_front_matter(lines);
    return title ? title : title_in_heading(lines);
}
} // namespace

std::string document_title(
    std::string_view path, ByteView content, Sections const&, std::optional<std::string> const& window_title)
{
    auto const name = resolver::file_name_of(path);
    std::string const stem = name ? text::lower(name->stem) : std::string();
    // Cover letters are told apart by whom they are for, which only their names say.
    if (stem.starts_with("cover letter") || text::contains(stem, "cover_letter"))
        return resolver::document_title_from_path(path);

    Title title;
    if (window_title)
        title = resolver::title_from_viewer_window(*window_title, name ? std::optional(name->stem) : std::nullopt);
    if (!title && name && (name->extension == "md" || name->extension == "markdown"))
        title = title_in_markdown(content);
    return title ? *title : resolver::document_title_from_path(path);
}

} // namespace vembra::ingestor
