#include "resolver/person_names.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>

namespace vembra::resolver {

namespace {
constexpr std::string_view NO_NAMES[] = {"standard", "report", "technical", "contract", "guideline", "guidelines",
    "specification", "specifications", "publication", "proceedings", "symposium", "conference", "laboratory",
    "institute", "university", "department", "foundation", "faculty", "school", "college", "figure", "table", "section",
    "appendix", "version", "volume", "issue", "pages", "overview", "introduction", "abstract", "summary", "keywords",
    "whitepaper", "stage", "stages", "architecture", "architectures", "framework", "frameworks", "system", "systems",
    "benchmark", "benchmarks", "pipeline", "pipelines", "resolution", "resolutions", "decomposition", "heterogeneous",
    "knowledge", "graph", "graphs", "composite", "ranking", "structured", "dimensions", "relational", "indexing",
    "model", "models", "approach", "approaches", "algorithm", "algorithms", "protocol", "protocols", "network",
    "networks", "learning", "intelligence", "execution", "simulation", "performance", "optimization", "data",
    "database", "record", "records", "schema", "harvesting", "context", "isolation", "bounding", "boxes", "encounter",
    "literature", "methodology", "methodologies", "results", "discussion", "identity", "identities", "bidirectional",
    "layout", "conclusion", "conclusions", "references", "acknowledgments", "email", "edu", "org", "com", "net", "gov",
    "io", "the", "a", "an", "this", "that", "these", "those", "and", "or", "but", "nor", "for", "yet", "so", "of", "in",
    "to", "with", "on", "at", "from", "by", "about", "as", "into", "like", "through", "after", "over", "between", "out",
    "against", "during", "without", "before", "under", "around", "among", "paper", "project", "description"};
} // namespace

bool is_non_name_word(std::string_view word)
{
    std::string const lowered = text::ascii_lower(text::trim_unless(word, text::is_letter_or_number));
    return is_one_of(lowered, NO_NAMES);
}

bool is_person_name_word(std::string_view word)
{
    for (auto const& [letter, at, length] : text::characters(word)) {
        bool const is_capital = text::is_letter(letter) && !text::is_lower(letter);
        if (at == 0 ? !is_capital : !text::is_lower(letter) && letter != '.')
            return false;
    }
    return text::char_len(word) >= 2 && !is_non_name_word(word);
}

} // namespace vembra::resolver
