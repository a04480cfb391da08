#include "formats/mime.h"

#include "base/text.h"
#include "formats/html.h"
#include "formats/text_decoding.h"

#include <algorithm>
#include <charconv>

namespace vembra::formats {

namespace {

constexpr unsigned MAX_DEPTH = 8;
constexpr size_t MAX_HEADER_BYTES = 1'048'576; // what comes after them is no header that anybody reads
constexpr std::string_view LINE_ENDS = "\r\n";

// A name of printable characters and a colon.
bool begins_with_header(std::string_view text)
{
    size_t const end = text.find_first_of(": \t\r\n");
    return end != text.npos && end > 0 && text[end] == ':';
}

std::string decode_characters(ByteView bytes, std::string_view charset)
{
    // "us-ascii" is what many programs say of any text.
    bool const is_believed = !text::equals_ignoring_ascii_case(text::trim(charset), "us-ascii");
    NamedEncoding const* encoding = is_believed ? encoding_named(charset) : nullptr;
    return encoding ? decode_text(bytes, *encoding) : decode_text(bytes).text;
}

// "=?utf-8?Q?caf=C3=A9?=" at the start of a text, and how long it is.
struct EncodedWord {
    Bytes bytes;
    std::string_view charset;
    size_t length;
};
std::optional<EncodedWord> read_encoded_word(std::string_view text)
{
    size_t const charset_end = text.find('?', 2);
    size_t const encoding_end = charset_end == text.npos ? text.npos : text.find('?', charset_end + 1);
    size_t const end = encoding_end == text.npos ? text.npos : text.find("?=", encoding_end + 1);
    if (end == text.npos)
        return std::nullopt;
    std::string_view const charset = text.substr(2, charset_end - 2);
    std::string const encoding = text::ascii_upper(text.substr(charset_end + 1, encoding_end - charset_end - 1));
    std::string_view const content = text.substr(encoding_end + 1, end - encoding_end - 1);
    EncodedWord word {{}, charset.substr(0, charset.find('*')), end + 2}; // behind the star: the language
    if (encoding == "B")
        word.bytes = decode_base64_lenient(content);
    else if (encoding == "Q")
        word.bytes = decode_quoted_printable(text::replace_all(content, "_", " "));
    else
        word.bytes.assign(content.begin(), content.end());
    return word;
}

// Long words are encoded in pieces with white space between them, which may even part the bytes of one character.
std::string decode_encoded_words(std::string_view value)
{
    std::string result;
    std::optional<EncodedWord> open; // with the bytes of all its pieces so far
    auto const end_open = [&] {
        if (!open)
            return;
        NamedEncoding const* known = encoding_named(open->charset);
        result += known ? decode_text(open->bytes, *known) : text::repaired(text_of(open->bytes));
        open.reset();
    };
    while (true) {
        size_t const start = std::min(value.find("=?"), value.size());
        std::string_view const between = value.substr(0, start);
        value.remove_prefix(start);
        auto word = value.empty() ? std::nullopt : read_encoded_word(value);
        value.remove_prefix(word ? word->length : 0);
        bool const is_next_piece = word && open && text::trim(between).empty();
        if (is_next_piece && text::equals_ignoring_ascii_case(word->charset, open->charset)) {
            open->bytes.insert(open->bytes.end(), word->bytes.begin(), word->bytes.end());
        } else {
            end_open();
            result += is_next_piece ? "" : between;
            if (!word) // what is incomplete has no complete word behind it, either
                return result.append(value);
            open = std::move(word);
        }
    }
}

// The pieces between the lines that consist of "--" and the boundary.
std::vector<std::string_view> split_at_boundary(std::string_view body, std::string_view boundary)
{
    std::string const delimiter = "--" + std::string(boundary);
    std::vector<std::string_view> pieces;
    size_t piece = body.npos; // the preamble is no piece
    for (size_t at = body.find(delimiter); at != body.npos; at = body.find(delimiter, at + 1)) {
        std::string_view const after = body.substr(at + delimiter.size());
        bool const is_line = (at == 0 || body[at - 1] == '\n' || body[at - 1] == '\r')
            && (after.empty() || text::contains(" \t\r\n-", after.front()));
        if (!is_line)
            continue;
        if (piece != body.npos)
            pieces.push_back(body.substr(piece, at - piece));
        if (after.starts_with("--"))
            return pieces;
        piece = at + delimiter.size() + std::min(after.find('\n'), after.size());
    }
    if (piece != body.npos)
        pieces.push_back(body.substr(piece));
    return pieces;
}

// An attached message reads like one: who wrote to whom about what, and then the text.
std::optional<MimeText> extract_attached_message(std::string_view raw, unsigned depth)
{
    MailParts const message = split_mail_headers(raw);
    MimeText result {message.main_header_lines()};
    if (auto const body = extract_mime_part(raw, depth + 1))
        (result.text += result.text.empty() ? "" : "\n\n") += body->text;
    return result.text.empty() ? std::nullopt : std::optional(std::move(result));
}

std::optional<MimeText> extract_multipart(std::string_view body, std::string_view type, unsigned depth)
{
    auto const boundary = header_parameter(type, "boundary");
    if (!boundary)
        return std::nullopt;
    bool const is_digest = text::contains_ignoring_ascii_case(type, "multipart/digest");
    std::vector<MimeText> found;
    for (std::string_view piece : split_at_boundary(body, *boundary)) {
        piece.remove_prefix(std::min(piece.find_first_not_of(LINE_ENDS), piece.size()));
        if (auto text = is_digest ? extract_attached_message(piece, depth) : extract_mime_part(piece, depth + 1))
            found.push_back(std::move(*text));
    }
    if (found.empty())
        return std::nullopt;
    if (text::contains_ignoring_ascii_case(type, "multipart/alternative")) {
        auto const html = std::find_if(found.rbegin(), found.rend(), [](MimeText const& text) { return text.is_html; });
        return html != found.rend() ? *html : found.front();
    }
    MimeText all;
    for (MimeText const& part : found) {
        (all.text += all.text.empty() ? "" : "\n\n") += part.text;
        all.is_html |= part.is_html; // a page with its pictures is still one, and beats the plain text beside it
    }
    return all;
}

int base64_value(char c)
{
    if (text::is_ascii_upper(c))
        return c - 'A';
    if (text::is_ascii_lower(c))
        return c - 'a' + 26;
    if (text::is_ascii_digit(c))
        return c - '0' + 52;
    return c == '+' ? 62 : c == '/' ? 63 : -1;
}

} // namespace

MailParts split_mail_headers(std::string_view raw)
{
    MailParts parts;
    size_t const crlf = raw.find("\r\n\r\n");
    size_t const lf = raw.substr(0, crlf).find("\n\n");
    std::string_view const block = raw.substr(0, std::min(crlf, lf));
    if (block.size() < raw.size())
        parts.body = raw.substr(block.size() + (lf < crlf ? 2 : 4));

    for (std::string_view line : text::split(block.substr(0, MAX_HEADER_BYTES), "\n")) {
        line = line.substr(0, line.find_last_not_of('\r') + 1);
        if ((line.starts_with(' ') || line.starts_with('\t')) && !parts.headers.empty()) {
            std::string& value = parts.headers.back().value;
            (value += ' ') += text::trim(line);
        } else if (size_t const colon = line.find(':'); colon != line.npos) {
            parts.headers.push_back({text::ascii_lower(text::trim(line.substr(0, colon))),
                std::string(text::trim(line.substr(colon + 1)))});
        }
    }
    return parts;
}

std::string_view MailParts::header(std::string_view name) const
{
    for (MailHeader const& header : headers) {
        if (header.name == name)
            return header.value;
    }
    return "";
}

std::string MailParts::decoded_header(std::string_view name) const
{
    std::string const value = decode_encoded_words(decode_text(bytes_of(header(name))).text);
    return std::string(text::trim(value));
}

std::string MailParts::main_header_lines() const
{
    std::vector<std::string> lines;
    for (std::string_view name : {"Subject", "From", "To", "Date"}) {
        if (std::string const value = decoded_header(text::ascii_lower(name)); !value.empty())
            lines.push_back(std::string(name) + ": " + value);
    }
    return text::join(lines, "\n");
}

std::optional<std::string_view> header_parameter(std::string_view value, std::string_view name)
{
    size_t const at = text::find_ignoring_ascii_case(value, std::string(name) + "=");
    if (at == value.npos)
        return std::nullopt;
    value = text::trim_start(value.substr(at + name.size() + 1));
    if (value.starts_with('"')) {
        size_t const end = value.find('"', 1);
        return end == value.npos ? std::nullopt : std::optional(value.substr(1, end - 1));
    }
    return text::trim(value.substr(0, value.find(';')));
}

std::optional<MimeText> extract_mime_part(std::string_view raw, unsigned depth)
{
    if (depth > MAX_DEPTH)
        return std::nullopt;
    // A part may have no headers at all; its text begins at once. A mailbox has a line of its own before them.
    bool const has_headers = begins_with_header(raw) || (depth == 0 && raw.starts_with("From "));
    MailParts const part = has_headers ? split_mail_headers(raw) : MailParts {{}, raw};
    std::string_view const written_type = part.header("content-type");
    // "text" alone is no type, and means plain text.
    std::string const type = text::contains(written_type, '/') ? text::ascii_lower(written_type) : "text/plain";
    if (text::contains(type, "multipart/"))
        return extract_multipart(part.body, written_type, depth);

    bool const is_html = text::contains(type, "text/html");
    bool const is_message = text::contains(type, "message/rfc822");
    if (!is_html && !is_message && !text::contains(type, "text/plain"))
        return std::nullopt;

    std::string const encoding = text::ascii_lower(part.header("content-transfer-encoding"));
    Bytes decoded;
    ByteView bytes = bytes_of(part.body);
    if (text::contains(encoding, "base64"))
        bytes = decoded = decode_base64_lenient(part.body);
    else if (text::contains(encoding, "quoted-printable"))
        bytes = decoded = decode_quoted_printable(part.body);
    if (is_message)
        return extract_attached_message(text_of(bytes), depth);

    std::string text = decode_characters(bytes, header_parameter(written_type, "charset").value_or(""));
    if (is_html)
        text = html_to_text(text);
    std::string_view const trimmed = text::trim(text);
    return trimmed.empty() ? std::nullopt : std::optional(MimeText {std::string(trimmed), is_html});
}

Bytes decode_quoted_printable(std::string_view text)
{
    Bytes result;
    result.reserve(text.size());
    while (!text.empty()) {
        size_t taken = 1;
        if (text.front() != '=') {
            result.push_back(uint8_t(text.front()));
        } else if (size_t const line_end = text.find_first_not_of(" \t", 1);
                   line_end != text.npos && text::contains(LINE_ENDS, text[line_end])) {
            taken = line_end + (text.substr(line_end).starts_with(LINE_ENDS) ? 2 : 1); // the line goes on
        } else if (uint8_t byte = 0; text.size() >= 3
                   && std::from_chars(text.data() + 1, text.data() + 3, byte, 16).ptr == text.data() + 3) {
            result.push_back(byte);
            taken = 3;
        } else {
            result.push_back('=');
        }
        text.remove_prefix(taken);
    }
    return result;
}

Bytes decode_base64_lenient(std::string_view text)
{
    Bytes result;
    result.reserve(text.size() / 4 * 3);
    uint32_t bits = 0;
    int pending = 0;
    for (char c : text) {
        if (c == '=') {
            if (pending >= 2)
                result.push_back(uint8_t(bits >> (pending == 2 ? 4 : 10)));
            if (pending == 3)
                result.push_back(uint8_t(bits >> 2));
            break;
        }
        int const value = base64_value(c);
        if (value < 0)
            continue;
        bits = bits << 6 | uint32_t(value);
        if (++pending == 4) {
            for (int shift = 16; shift >= 0; shift -= 8)
                result.push_back(uint8_t(bits >> shift));
            pending = 0;
        }
    }
    return result;
}

} // namespace vembra::formats
