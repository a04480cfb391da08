#include "ingestor/extractors/mail/html_email.h"

#include "base/text.h"
#include "formats/html.h"
#include "formats/mime.h"
#include "formats/text_decoding.h"
#include "ingestor/extractors/writing/markdown.h"

namespace vembra::ingestor::extractors::html_email {

ExtractedDocument extract_html(ByteView bytes)
{
    // The text begins with the page's title, or with a heading that says it without the site's name.
    std::string const text = formats::clean_text(formats::html_to_text(formats::decode_text(bytes).text));
    return {markdown::extract_markdown(text), markdown::titles_in(text)};
}

ExtractedDocument extract_email(ByteView bytes)
{
    std::string_view raw = text_of(bytes);
    if (raw.starts_with("\ufeff")) // from a program that marks all text
        raw.remove_prefix(3);
    formats::MailParts const parts = formats::split_mail_headers(raw);
    ExtractedDocument result({}, {text::collapse_white_space(parts.decoded_header("subject"))});
    if (std::string headers = parts.main_header_lines(); !headers.empty())
        result.sections.push_back({"Email Headers", std::move(headers)});
    if (auto const body = formats::extract_mime_part(raw)) {
        for (ExtractedSection& section : markdown::extract_markdown(formats::clean_text(body->text)))
            result.sections.push_back(std::move(section));
    }
    return result;
}

} // namespace vembra::ingestor::extractors::html_email
