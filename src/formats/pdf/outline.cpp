#include "formats/pdf/outline.h"

#include "base/text.h"
#include "formats/pdf/text_string.h"

#include <fmt/format.h>
#include <set>

namespace vembra::formats::pdf {

// Trees are walked with a list of their own, for a hostile one is deeper than any stack; one text may also hang on
// every node of a large one.
static constexpr size_t MOST_LINES = 512;
static constexpr size_t LONGEST_TEXT = 16 * 1024;

static std::string readable(Object const& object)
{
    std::string_view const bytes = object.string().value_or("").substr(0, LONGEST_TEXT);
    return text::collapse_white_space(decode_text_string(bytes));
}

std::vector<std::string> outline_lines(Document& document)
{
    constexpr size_t DEEPEST = 16;
    struct Item {
        ObjectId id;
        size_t depth;
    };
    std::vector<std::string> lines;
    std::set<ObjectId> seen;
    std::vector<Item> waiting;
    auto wait = [&](Object const& item, char const* key, size_t depth) {
        if (auto const id = item.at(key).reference(); id && depth <= DEEPEST)
            waiting.push_back({*id, depth});
    };
    wait(document.get(document.catalog(), "Outlines"), "First", 0);
    while (!waiting.empty() && lines.size() < MOST_LINES) {
        auto const [id, depth] = waiting.back();
        waiting.pop_back();
        if (!seen.insert(id).second)
            continue;
        Object const& item = document.load(id);
        if (std::string const title = readable(document.get(item, "Title")); !title.empty())
            lines.push_back(std::string(2 * depth, ' ') + "- " + title);
        wait(item, "Next", depth);
        wait(item, "First", depth + 1);
    }
    return lines;
}

std::vector<std::string> form_field_lines(Document& document)
{
    std::vector<std::string> lines;
    std::set<ObjectId> seen;
    std::vector<ObjectId> waiting;
    auto wait = [&](Object const& fields) {
        for (auto field = fields.elements().rbegin(); field != fields.elements().rend(); ++field) {
            if (field->reference())
                waiting.push_back(*field->reference());
        }
    };
    wait(document.get(document.get(document.catalog(), "AcroForm"), "Fields"));
    while (!waiting.empty() && lines.size() < MOST_LINES) {
        ObjectId const id = waiting.back();
        waiting.pop_back();
        if (!seen.insert(id).second)
            continue;
        Object const& field = document.load(id);
        Object const& entry = document.get(field, "V");
        std::string const name = readable(document.get(field, "T"));
        std::string const value = entry.name().empty() ? readable(entry) : std::string(text::trim(entry.name()));
        if (!value.empty())
            lines.push_back(name.empty() ? value : name + ": " + value);
        wait(document.get(field, "Kids"));
    }
    return lines;
}

std::vector<std::string> annotation_lines(Document& document)
{
    constexpr size_t MOST_ANNOTATIONS = 10'000;
    std::vector<std::string> lines;
    size_t number = 0, seen = 0;
    for (Page const& page : document.pages()) {
        ++number;
        for (Object const& annotation : document.get(page.dictionary, "Annots").elements()) {
            if (++seen > MOST_ANNOTATIONS)
                return lines;
            if (std::string const comment = readable(document.get(document.resolve(annotation), "Contents"));
                !comment.empty())
                lines.push_back(fmt::format("Page {}: {}", number, comment));
        }
    }
    return lines;
}

} // namespace vembra::formats::pdf
