#include "storage/knowledge/decisions.h"

#include "base/identifiers.h"
#include "base/text.h"
#include "base/time.h"
#include "records/compliance_mode.h"
#include "rules/personal_data.h"
#include "storage/databases/save_records.h"
#include "storage/vaults/vault_profiles.h"

#include <fmt/format.h>

namespace vembra::storage {

static std::string summary_of(std::string_view title, std::string_view content)
{
    if (title.empty() || content.empty())
        return std::string(title.empty() ? content : title);
    return fmt::format("{}: {}", title, content);
}

// Lists show titles, so one without is called by how it begins.
static std::string title_of(std::string_view title, std::string_view content)
{
    constexpr size_t MOST_CHARACTERS = 80;
    if (!text::trim(title).empty())
        return std::string(title);
    std::string_view const beginning = text::trim(content);
    return std::string(text::trim(text::first_chars(beginning.substr(0, beginning.find('\n')), MOST_CHARACTERS)));
}

DecisionOrNote new_decision_or_note(std::string_view vault_id, std::optional<std::string> project_name,
    std::string_view title, std::string_view content, std::string_view category, std::vector<std::string> const& tags)
{
    DecisionOrNote record;
    record.id = random_uuid();
    record.vault_id = vault_id;
    record.project_name = std::move(project_name);
    record.title = title_of(title, content);
    record.content = content;
    if (!text::trim(category).empty())
        record.category = category;
    record.tags_json = records::serialize(tags);
    record.summary = summary_of(title, content);
    record.created_at = record.updated_at = now_ms();
    return record;
}

Result<void> save_decision_or_note(Storage& storage, DecisionOrNote record)
{
    bool const strict =
        keeps_personal_data_strictly(vault_profile_in_force(storage, VaultId(record.vault_id)).compliance_mode);
    for (std::string* text : {&record.title, &record.content, &record.context_json})
        *text = rules::redact_own_text(*text, strict);
    record.summary = record.summary && !text::trim(*record.summary).empty()
        ? rules::redact_own_text(*record.summary, strict)
        : summary_of(record.title, record.content);
    if (record.updated_at == 0)
        record.updated_at = record.created_at;
    return save_records(storage, std::span<DecisionOrNote const>(&record, 1));
}

Result<std::vector<DecisionOrNote>> list_decisions(
    Storage& storage, VaultId const& vault, std::optional<std::string> const& project_name, size_t limit)
{
    size_t const most = limit == 0 ? 50 : std::min<size_t>(limit, 500);
    std::string_view const project = project_name ? text::trim(*project_name) : std::string_view();
    return storage.read(vault, [&](Connection& db, ColumnCipher const& cipher) {
        if (project.empty())
            return load<DecisionOrNote>(
                db, &cipher, "WHERE vault_id = ?1 ORDER BY created_at DESC LIMIT ?2", vault.text(), most);
        return load<DecisionOrNote>(db, &cipher,
            "WHERE vault_id = ?1 AND LOWER(TRIM(COALESCE(project_name, ''))) = LOWER(?2) "
            "ORDER BY created_at DESC LIMIT ?3",
            vault.text(), project, most);
    });
}

} // namespace vembra::storage
