#include "ingestor/extractors/mail/mailbox.h"

#include "base/text.h"
#include "formats/mime.h"
#include "formats/text_decoding.h"
#include "ingestor/format_detector.h"

#include <algorithm>
#include <deque>
#include <fmt/format.h>
#include <fstream>
#include <functional>

namespace vembra::ingestor::extractors::mailbox {

namespace {
constexpr std::string_view SEPARATOR = "From ";
constexpr size_t BLOCK_BYTES = 1'048'576;
constexpr size_t LONGEST_SEPARATOR = 1'024; // with the line behind it
constexpr size_t MOST_MESSAGES = 20'000;
constexpr size_t MOST_MESSAGE_BYTES = 1'048'576; // pictures and other files come behind the text
constexpr size_t MOST_READ_BYTES = 536'870'912; // in all
constexpr size_t MOST_TEXT_BYTES = 67'108'864;

using ReadAt = std::function<std::string(uint64_t at, size_t length)>;

// "From ann@example.com Tue Mar 5 10:00:00 2024" with a header in the next line. Without one it is a sentence that
// nobody marked as text.
bool is_separator(std::string_view text)
{
    if (!text.starts_with(SEPARATOR))
        return false;
    size_t const next = text.find_first_of("\r\n");
    if (next == text.npos)
        return false;
    text.remove_prefix(next);
    text.remove_prefix(text.starts_with("\r\n") ? 2 : 1);
    size_t const end = text.find_first_of(": \t\r\n");
    return end != text.npos && end > 0 && text[end] == ':';
}

// Where the messages begin. Only the newest are remembered, because there may be millions.
class Messages {
public:
    explicit Messages(ReadAt read)
        : m_read(std::move(read))
    {
        std::string block = m_read(0, BLOCK_BYTES);
        for (uint64_t start = 0; !block.empty(); start += BLOCK_BYTES) {
            std::string next = block.size() < BLOCK_BYTES ? "" : m_read(start + BLOCK_BYTES, BLOCK_BYTES);
            find_in(start, block + next.substr(0, LONGEST_SEPARATOR), block.size());
            m_end = start + block.size();
            m_last = block.back();
            block = std::move(next);
        }
    }

    size_t count() const { return m_count; }
    size_t remembered() const { return m_starts.size(); }

    // The newest is the last one.
    std::string read(size_t index) const
    {
        uint64_t const start = m_starts[index];
        uint64_t const end = index + 1 < m_starts.size() ? m_starts[index + 1] : m_end;
        std::string message = m_read(start, size_t(std::min<uint64_t>(end - start, MOST_MESSAGE_BYTES)));
        message.erase(0, message.find_first_of("\r\n"));
        return message.erase(0, message.starts_with("\r\n") ? 2 : 1);
    }

private:
    void find_in(uint64_t start, std::string_view text, size_t length)
    {
        for (size_t at = text.find(SEPARATOR); at < length; at = text.find(SEPARATOR, at + 1)) {
            char const before = at > 0 ? text[at - 1] : start > 0 ? m_last : '\n';
            if ((before != '\n' && before != '\r') || !is_separator(text.substr(at, LONGEST_SEPARATOR)))
                continue;
            m_starts.push_back(start + at);
            ++m_count;
            if (m_starts.size() > MOST_MESSAGES)
                m_starts.pop_front();
        }
    }

    ReadAt m_read;
    std::deque<uint64_t> m_starts;
    size_t m_count = 0;
    uint64_t m_end = 0;
    char m_last = '\n'; // of the block before
};

// Lines of text that look like a separator are marked with a ">", and those that look marked with another one.
std::string without_marks(std::string_view message)
{
    std::string result;
    result.reserve(message.size());
    for (size_t at = 0; at < message.size();) {
        size_t const end = std::min(message.find('\n', at), message.size() - 1) + 1;
        std::string_view line = message.substr(at, end - at);
        size_t const marks = std::min(line.find_first_not_of('>'), line.size());
        line.remove_prefix(marks > 0 && line.substr(marks).starts_with(SEPARATOR));
        result += line;
        at = end;
    }
    return result;
}

// Deleted messages stay in the file until the mail program tidies it up.
bool is_deleted(formats::MailParts const& parts)
{
    constexpr unsigned EXPUNGED = 8;
    return text::number<unsigned>(text::trim(parts.header("x-mozilla-status")), 16).value_or(0) & EXPUNGED;
}

std::optional<ExtractedSection> read_message(std::string const& raw)
{
    formats::MailParts const parts = formats::split_mail_headers(raw);
    if (is_deleted(parts))
        return std::nullopt;
    ExtractedSection section {
        .heading = text::collapse_white_space(parts.decoded_header("subject")), .text = parts.main_header_lines()};
    if (auto const body = formats::extract_mime_part(raw))
        (section.text += section.text.empty() ? "" : "\n\n") += text::trim(body->text);
    section.text = formats::clean_text(section.text);
    std::string const sender = text::collapse_white_space(parts.decoded_header("from"));
    std::string const date = text::collapse_white_space(parts.header("date"));
    section.outer_headings = sender + (sender.empty() || date.empty() ? "" : ", ") + date;
    return section.text.empty() ? std::nullopt : std::optional(std::move(section));
}

ExtractedDocument read_newest(Messages const& messages)
{
    ExtractedDocument result;
    size_t bytes_left = MOST_READ_BYTES;
    size_t text_left = MOST_TEXT_BYTES;
    size_t at = messages.remembered();
    for (; at > 0 && bytes_left > 0 && text_left > 0; --at) {
        std::string const raw = without_marks(messages.read(at - 1));
        bytes_left -= std::min(bytes_left, raw.size());
        auto section = read_message(raw);
        if (!section)
            continue;
        // Counted from the oldest message, so that the others keep their places when new ones come.
        size_t const number = messages.count() - messages.remembered() + at;
        section->index = uint32_t(number * PIECES_OF_INDEXED_SECTION);
        if (section->heading->empty())
            section->heading = fmt::format("Message {}", number);
        text_left -= std::min(text_left, section->text.size());
        result.sections.push_back(std::move(*section));
    }
    std::ranges::reverse(result.sections);
    if (size_t const left_out = messages.count() - messages.remembered() + at; left_out > 0)
        result.warnings.push_back(
            fmt::format("Only the newest {} of {} messages were read.", messages.count() - left_out, messages.count()));
    return result;
}
} // namespace

bool is_mailbox(ByteView beginning, std::string_view path)
{
    constexpr size_t LOOKED_AT = 512;
    if (format_detector::extension_of(path) == "mbox")
        return true;
    return text::trim_start(text_of(beginning).substr(0, LOOKED_AT)).starts_with(SEPARATOR);
}

ExtractedDocument extract_mailbox(ByteView file)
{
    return read_newest(Messages([&](uint64_t at, size_t length) {
        return at < file.size() ? std::string(text_of(file).substr(at, length)) : std::string();
    }));
}

Extraction extract_mailbox_file(std::filesystem::path const& path)
{
    std::ifstream file(path, std::ios::binary);
    if (!file)
        return fail(ErrorCode::Io, "Failed to open mailbox");
    return read_newest(Messages([&](uint64_t at, size_t length) {
        std::string bytes(length, '\0');
        file.clear();
        file.seekg(std::streamoff(at));
        file.read(bytes.data(), std::streamsize(length));
        bytes.resize(size_t(file.gcount()));
        return bytes;
    }));
}

} // namespace vembra::ingestor::extractors::mailbox
