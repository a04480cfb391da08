#include "base/log.h"
#include "base/text.h"
#include "storage/documents/documents.h"

#include <algorithm>
#include <array>

namespace vembra::storage {

namespace {
struct Suggestion {
    std::string name;
    std::string lowered; // what may be meant by it
    int score = 0;
};

int score(std::string_view lowered, std::span<std::string const> terms)
{
    constexpr size_t SHORTEST_INFLECTED = 5; // "invoices" also means "invoice"
    int score = 0;
    for (std::string_view term : terms) {
        if (text::contains(lowered, term))
            score += 2;
        else if (term.size() >= SHORTEST_INFLECTED && text::contains(lowered, term.substr(0, term.size() - 1)))
            score += 1;
    }
    return score;
}

void add(std::vector<Suggestion>& suggestions, std::string_view name, std::string_view described)
{
    name = text::trim(name);
    if (!name.empty() && name != "-")
        suggestions.push_back({std::string(name), text::lower(described)});
}

Result<std::vector<Suggestion>> all_suggestions(Connection& db, VaultId const& vault)
{
    std::vector<Suggestion> suggestions;
    TRY(db.each(
        "SELECT title, file_path_or_url, COALESCE(project_name, '') FROM document_artifacts WHERE vault_id = ?1 "
        "AND file_path_or_url NOT LIKE 'vembra://%' ORDER BY last_accessed_ms DESC LIMIT 100",
        [&](Row const& row) {
            std::string_view const title = text::trim(row.text(0));
            std::string_view const project = text::trim(row.text(2));
            add(suggestions, title, text::join(std::array {title, row.text(1), project}, " "));
            add(suggestions, project, project);
        },
        vault.text()));
    TRY(db.each(
        "SELECT DISTINCT project_name FROM decisions_and_notes WHERE vault_id = ?1 AND project_name IS NOT NULL "
        "AND TRIM(project_name) != '' LIMIT 50",
        [&](Row const& row) { add(suggestions, row.text(0), text::trim(row.text(0))); }, vault.text()));
    return suggestions;
}
} // namespace

std::vector<std::string> list_recent_documents_and_projects(
    Storage& storage, VaultId const& vault, std::span<std::string const> terms, size_t limit)
{
    auto found = storage.read(vault, [&](Connection& db) { return all_suggestions(db, vault); });
    if (!found) {
        log::warn("vembra_core::storage", "No documents to suggest: {}", found.error().message);
        return {};
    }
    for (Suggestion& suggestion : *found)
        suggestion.score = score(suggestion.lowered, terms);
    std::erase_if(*found, [](Suggestion const& suggestion) { return suggestion.score == 0; });
    std::ranges::stable_sort(*found, [](Suggestion const& a, Suggestion const& b) {
        return a.score != b.score ? a.score > b.score : a.name.size() < b.name.size();
    });
    std::vector<std::string> names;
    for (Suggestion& suggestion : *found) {
        if (names.size() < limit && std::ranges::none_of(names, [&](std::string const& name) {
                return text::lower(name) == text::lower(suggestion.name);
            }))
            names.push_back(std::move(suggestion.name));
    }
    return names;
}

} // namespace vembra::storage
