#pragma once

#include "base/hex.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Mail messages as they lie on disk: headers and bodies are taken apart as raw bytes, and each piece is decoded by its
// own charset. Our own reader, because half of all old mail breaks some rule and must be read all the same.
namespace vembra::formats {

struct MailHeader {
    std::string name; // lower case
    std::string value; // raw, on one line
};
struct MailParts {
    std::vector<MailHeader> headers;
    std::string_view body;

    std::string_view header(std::string_view name) const; // the first with that name, or ""
    std::string decoded_header(std::string_view name) const;
    std::string main_header_lines() const; // "Subject: ...", then From, To and Date; without those that are missing
};
MailParts split_mail_headers(std::string_view raw);

// "utf-8" of the parameter "charset" in "text/plain; charset=utf-8".
std::optional<std::string_view> header_parameter(std::string_view value, std::string_view name);

struct MimeText {
    std::string text;
    bool is_html = false;
};
// The readable text of a message or part; attachments of other kinds are left out.
std::optional<MimeText> extract_mime_part(std::string_view raw, unsigned depth = 0);

Bytes decode_quoted_printable(std::string_view);
Bytes decode_base64_lenient(std::string_view);

} // namespace vembra::formats
