#include "storage/erasure/marks.h"

#include "base/hex.h"
#include "crypto/hash.h"
#include "crypto/labels.h"
#include "storage/erasure/erasure.h"

#include <sqlite3.h>

namespace vembra::storage {

static constexpr std::string_view MARK = "gone:";
static constexpr size_t MARK_BYTES = 16;

std::string mark_of(std::string_view id)
{
    crypto::Digest const digest = crypto::Blake3().update(crypto::labels::DELETED_IDENTIFIER).update(id).finish();
    return std::string(MARK) + hex_encode(ByteView(digest).first(MARK_BYTES));
}

bool is_mark(std::string_view id)
{
    return id.starts_with(MARK) && id.size() == MARK.size() + 2 * MARK_BYTES;
}

std::string id_in_tombstone(std::string_view kind, std::string_view id)
{
    if (is_mark(id))
        return std::string(id);
    auto const of = record_kind_named(kind);
    bool const has_name = of == RecordKind::KgEntity || of == RecordKind::KgRelation || id.starts_with("project#");
    return has_name ? mark_of(id) : std::string(id);
}

static void answer(sqlite3_context* context, int, sqlite3_value** values)
{
    auto const text = [&](int number) {
        auto const* const bytes = reinterpret_cast<char const*>(sqlite3_value_text(values[number]));
        return std::string_view(bytes ? bytes : "", size_t(sqlite3_value_bytes(values[number])));
    };
    std::string const id = id_in_tombstone(text(0), text(1));
    sqlite3_result_text(context, id.data(), int(id.size()), SQLITE_TRANSIENT);
}

void add_id_in_tombstone(sqlite3* database)
{
    sqlite3_create_function_v2(database, "id_in_tombstone", 2, SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS,
        nullptr, answer, nullptr, nullptr, nullptr);
}

} // namespace vembra::storage
