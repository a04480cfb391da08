#include "commands/typed_record.h"

#include "base/text.h"

namespace vembra::commands {

// Longer ones first where one begins like another.
static constexpr std::string_view BEGINNINGS[] = {"record decision:", "record decision -", "record decision",
    "record architectural decision:", "record architectural decision",
    "record architecture decision:", "record architecture decision", "record note:", "record note -", "record note",
    "remember decision:", "remember decision", "save decision:", "save decision", "save note:", "save note",
    "add decision:", "add decision", "add note:", "add note", "new decision:", "decision:", "note:"};

// "save notes from the meeting" is a question, not a note.
static bool goes_on_as_word(std::string_view beginning, std::string_view rest)
{
    return text::is_ascii_letter(beginning.back()) && !rest.empty()
        && text::is_letter_or_number(text::character_at(rest, 0).value);
}

static std::pair<std::string, std::string> title_and_body(std::string_view record)
{
    constexpr size_t LONGEST_TITLE = 10; // words
    for (std::string_view const separator : {"\n", " - ", ": "}) {
        size_t const at = record.find(separator);
        if (at != record.npos)
            return {std::string(text::trim(record.substr(0, at))),
                std::string(text::trim(record.substr(at + separator.size())))};
    }
    auto words = text::words(record);
    if (words.size() <= LONGEST_TITLE)
        return {std::string(record), std::string(record)};
    words.resize(LONGEST_TITLE);
    return {text::join(words, " "), std::string(record)};
}

std::optional<TypedRecord> parse_typed_record(std::string_view message)
{
    message = text::trim(message);
    for (std::string_view const beginning : BEGINNINGS) {
        if (!text::starts_with_ignoring_ascii_case(message, beginning))
            continue;
        std::string_view const rest = message.substr(beginning.size());
        std::string_view const record = text::trim(text::trim_start_chars(text::trim(rest), ":- "));
        if (record.empty() || goes_on_as_word(beginning, rest))
            continue;
        auto [title, body] = title_and_body(record);
        char const* const category = text::contains(beginning, "note") ? "note"
            : text::contains(beginning, "arch")                        ? "architecture"
                                                                       : "decision";
        return TypedRecord {category, std::move(title), std::move(body)};
    }
    return std::nullopt;
}

} // namespace vembra::commands
