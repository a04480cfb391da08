#include "ingestor/extractors/html_email.h"

#include "formats/html.h"
#include "formats/mime.h"
#include "formats/text_decoding.h"
#include "ingestor/extractors/markdown.h"

namespace vembra::ingestor::extractors::html_email {

Sections extract_html(ByteView bytes)
{
    return markdown::extract_markdown(formats::clean_text(formats::html_to_text(formats::decode_text(bytes).text)));
}

Sections extract_email(ByteView bytes)
{
    std::string_view raw = text_of(bytes);
    if (raw.starts_with("\ufeff")) // from a program that marks all text
        raw.remove_prefix(3);
    Sections sections;
    if (std::string headers = formats::split_mail_headers(raw).main_header_lines(); !headers.empty())
        sections.push_back({"Email Headers", std::move(headers)});
    if (auto const body = formats::extract_mime_part(raw)) {
        for (ExtractedSection& section : markdown::extract_markdown(formats::clean_text(body->text)))
            sections.push_back(std::move(section));
    }
    return sections;
}

} // namespace vembra::ingestor::extractors::html_email
