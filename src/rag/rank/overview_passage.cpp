#include "rag/rank/overview_passage.h"

#include "base/text.h"

#include <algorithm>
#include <tuple>

namespace vembra::rag {

namespace {
constexpr std::string_view OVERVIEW_HEADINGS[] = {"overview", "executive summary", "abstract"};
constexpr std::string_view CLASSIFIED_HEADINGS[] = {"overview", "executive summary"};
constexpr std::string_view OVERVIEW_OPENINGS[] = {
    "vivade duvavada daviverovode overview", "document intelligence overview", "executive summary"};
constexpr size_t OPENING_CHARACTERS = 160;

bool opens_document(PassagePlace const& passage)
{
    return passage.chunk_index == 0 || passage.page_number == 1;
}
} // namespace

bool is_overview_passage(PassagePlace const& passage)
{
    std::string const heading = text::ascii_lower(passage.heading);
    return opens_document(passage) || heading == "page 1" || text::contains_any(heading, OVERVIEW_HEADINGS)
        || text::contains_any(
            text::ascii_lower(text::first_chars(passage.text, OPENING_CHARACTERS)), OVERVIEW_OPENINGS);
}

PassageClass classify_passage(std::span<std::string const> lowered_terms, PassagePlace const& passage)
{
    std::string const lowered = text::ascii_lower(passage.text);
    auto const matched = std::count_if(lowered_terms.begin(), lowered_terms.end(),
        [&](std::string const& term) { return text::contains(lowered, term); });
    PassageClass result {.matched = size_t(matched), .chunk_index = passage.chunk_index};
    if (opens_document(passage))
        result.rank = 0;
    else if (is_overview_passage(passage) || text::contains_any(text::ascii_lower(passage.heading), CLASSIFIED_HEADINGS)
        || text::contains(passage.text, WRITTEN_OVERVIEW_TITLE))
        result.rank = 1;
    else if (matched > 0)
        result.rank = 2;
    return result;
}

bool PassageClass::operator<(PassageClass const& other) const
{
    return std::tuple(rank, other.matched, chunk_index) < std::tuple(other.rank, matched, other.chunk_index);
}

} // namespace vembra::rag
