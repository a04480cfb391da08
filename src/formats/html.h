#pragma once

#include <optional>
#include <string>
#include <string_view>

// HTML as people read it: text with light Markdown marks for headings, lists and tables. Our own renderer, because
// fragments, mail and broken pages must all give their text, and what it writes is what passages are cut from.
namespace vembra::formats {

// The main content when the page marks it and it is long enough, else the whole page; under the page's title.
std::string html_to_text(std::string_view html);

// Without navigation, scripts and footers; with main_content_only also without headers and asides.
std::string render_html_text(std::string_view html, bool main_content_only);

std::optional<std::string_view> find_element_inner(std::string_view html, std::string_view tag);
std::string decode_html_entities(std::string_view);
std::string prepend_page_title(std::string text, std::string_view title);

} // namespace vembra::formats
