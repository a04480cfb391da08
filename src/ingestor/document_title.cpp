#include "ingestor/document_title.h"

#include "base/hex.h"
#include "base/lists.h"
#include "base/path_text.h"
#include "base/text.h"
#include "formats/text_decoding.h"
#include "resolver/document_title.h"

namespace vembra::ingestor {

std::string document_title(
    std::string_view path, std::vector<std::string> const& own_titles, std::optional<std::string> const& window_title)
{
    auto const name = resolver::file_name_of(path);
    std::string const stem = name ? text::lower(name->stem) : std::string();
    // Cover letters are told apart by whom they are for, which only their names say.
    if (!name || stem.starts_with("cover letter") || text::contains(stem, "cover_letter"))
        return resolver::document_title_from_path(path);

    if (window_title) {
        if (auto title = resolver::title_from_viewer_window(*window_title, name->stem))
            return *title;
    }
    // A heading in Markdown was written by hand, however short it is. Other programs fill in titles by themselves.
    bool const is_markdown = is_one_of(name->extension, {"md", "markdown"});
    for (std::string const& title : own_titles) {
        if (is_markdown || resolver::is_meaningful_title(title, name->stem))
            return title;
    }
    return resolver::document_title_from_path(path);
}

std::string readable_path(std::string_view stored)
{
    std::string const bytes = path_of_text(stored).native();
    return bytes == stored ? bytes : formats::decode_text(bytes_of(bytes)).text;
}

} // namespace vembra::ingestor
