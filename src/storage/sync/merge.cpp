#include "storage/sync/merge.h"

#include "base/log.h"
#include "base/text.h"
#include "protocol/hlc.h"

#include <fmt/format.h>

namespace vembra::storage::sync::crdt {

Version version_of(records::RecordTable const& table, void const* record)
{
    auto const text_of = [&](records::Field const& field) -> std::optional<std::string> {
        records::ColumnValue const value = field.type->to_column(static_cast<char const*>(record) + field.offset);
        auto const* const text = std::get_if<std::string_view>(&value);
        return text && !text->empty() ? std::optional<std::string>(*text) : std::nullopt;
    };
    auto const device = std::ranges::find(table.fields, "origin_device_id", &records::Field::column);
    return {text_of(table.fields[0]).value_or(""), table.stamp ? text_of(*table.stamp) : std::nullopt,
        device == table.fields.end() ? std::nullopt : text_of(*device)};
}

template <> Version version_of(records::KgEntity const& entity)
{
    return {entity.entity_id, protocol::format_hlc(uint64_t(std::max<int64_t>(entity.updated_at_ms, 0)), 0, ""),
        entity.canonical_name + '\n' + entity.entity_type + '\n' + entity.summary.value_or("")};
}

bool local_wins(Version const& local, Version const& remote, int64_t now_ms)
{
    if (!local.stamp || !remote.stamp)
        return local.stamp.has_value();
    if (protocol::is_far_future(*remote.stamp, now_ms) && !protocol::is_far_future(*local.stamp, now_ms)) {
        log::warn("vembra_core::sync::crdt",
            "Rejecting inbound CRDT record with excessive future HLC clock skew inbound_hlc={} local_hlc={}",
            *remote.stamp, *local.stamp);
        return true;
    }
    if (*remote.stamp != *local.stamp)
        return *remote.stamp < *local.stamp;
    return remote.device.value_or("") < local.device.value_or("");
}

Result<void> overwrite(Connection& db, records::RecordTable const& table, RecordRow const& row)
{
    std::vector<std::string> columns;
    std::vector<std::string> lookups;
    for (records::Field const& field : table.fields) {
        if (!field.column.empty())
            columns.push_back(field.column);
        if (!field.lookup_column.empty())
            lookups.push_back(field.lookup_column);
    }
    columns.insert(columns.end(), lookups.begin(), lookups.end());
    std::vector<std::string> changes;
    for (size_t i = 1; i < columns.size(); ++i)
        changes.push_back(fmt::format("{} = ?{}", columns[i], i + 1));
    TRY(db.run(
        fmt::format("UPDATE {} SET {} WHERE {} = ?1", table.table, text::join(changes, ", "), columns[0]), row.values));
    return {};
}

} // namespace vembra::storage::sync::crdt
