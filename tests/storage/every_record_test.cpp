#include "base/text.h"
#include "records/activity.h"
#include "records/chat.h"
#include "records/documents.h"
#include "records/graph.h"
#include "records/knowledge.h"
#include "records/meetings.h"
#include "records/projects.h"
#include "records/record.h"
#include "storage/databases/record_rows.h"
#include "storage/erasure/erasure.h"
#include "support/temporary_storage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::records;
using namespace vembra::storage;

// What each kind of record needs to be accepted; all identifiers are "r1". A new record gets a line here.
template <typename T> static T sample()
{
    return {};
}
template <> ActivitySession sample()
{
    return {.app_name = "Editor", .window_title = "Zanzibar", .file_path = "/Zanzibar", .browser_url = "Zanzibar"};
}
template <> FocusBlock sample()
{
    return {.window_titles = {"a", "\"b\""}, .session_ids = {"r1"}, .summary_text = "Zanzibar"};
}
template <> DocumentArtifact sample()
{
    return {.title = "Plan", .byte_len = 7};
}
template <> DocumentChunkV2 sample()
{
    return {.artifact_id = "r1", .raw_text = "Zanzibar", .embedding_int8 = {0, 255}};
}
template <> WorkAction sample()
{
    return {.session_id = "r1", .artifact_id = "r1", .summary = "Zanzibar", .diff_patch = "+Zanzibar"};
}
template <> ChatThread sample()
{
    return {.title = "Ferries", .model_tier = ModelTier::ByokCloud, .archived = true};
}
template <> ChatMessage sample()
{
    return {.thread_id = "r1",
        .role = "assistant",
        .content = "Zanzibar [1]",
        .citations = {{.title = "Zanzibar", .score = 0.5}},
        .retrieval_stats = ChatRetrievalStats {.tokens_generated = 3}};
}
template <> KgEntity sample()
{
    return {.canonical_name = "Zanzibar", .entity_type = "Place", .summary = "Zanzibar", .embedding_int8 = Bytes {1}};
}
template <> KgRelation sample()
{
    return {.source_id = "r1", .target_id = "r1", .relation_type = "NEAR", .weight = 0.8F, .valid_to = 5};
}
template <> DecisionOrNote sample()
{
    return {.title = "Zanzibar", .content = "Zanzibar", .summary = "Zanzibar", .context_json = R"({"to":"Zanzibar"})"};
}
template <> SemanticFactRecord sample()
{
    return {.subject = "Zanzibar",
        .predicate = "Zanzibar",
        .object_value = "Zanzibar",
        .fact_text = "Zanzibar",
        .source_ids = {"r1"}};
}
template <> ProceduralMemoryRecord sample()
{
    return {.trigger_pattern = "Zanzibar",
        .playbook_title = "Zanzibar",
        .steps = {"Zanzibar"},
        .commands = {"sail Zanzibar"}};
}
template <> ProjectIntelligenceRecord sample()
{
    return {.executive_summary = "Zanzibar", .active_focus_state = "Zanzibar", .raw_metadata_json = "Zanzibar"};
}
template <> MeetingRecord sample()
{
    return {.title = "Zanzibar",
        .capture_mode = "pipewire",
        .user_bullets_md = "- Zanzibar",
        .blended_summary_md = "Zanzibar"};
}
template <> MeetingUtteranceRecord sample()
{
    return {.meeting_id = "r1", .channel = "mic", .text = "Zanzibar", .confidence = 0.5};
}
template <> MeetingActionItemRecord sample()
{
    return {.meeting_id = "r1", .description = "Zanzibar", .owner_label = "Zanzibar", .status = "open"};
}

template <typename T> static void set(T& record, Field const& field, ColumnValue const& value)
{
    ASSERT_TRUE(field.type->from_column(value, reinterpret_cast<char*>(&record) + field.offset));
}

// The record as a list of its values, as it may also come from another device.
template <typename T> static std::string as_array(T const& record)
{
    std::vector<std::string> values;
    for (Field const& field : T::record().fields) {
        if (field.key.empty() || field.only_in_objects)
            continue;
        json::Writer writer(values.emplace_back());
        field.type->write_json(writer, reinterpret_cast<char const*>(&record) + field.offset);
    }
    return "[" + text::join(values, ",") + "]";
}

class EveryRecord : public testing::Test {
protected:
    template <typename T> T stored()
    {
        return storage
            ->read({},
                [&](Connection& db, ColumnCipher const& cipher) {
                    return load_by_ids<T>(db, cipher, std::vector<std::string> {"r1"});
                })
            .value()
            .at(0);
    }

    template <typename T> void write(T const& record, IfNewer if_newer)
    {
        auto const written = storage->write(
            {}, [&](Connection& db, ColumnCipher const& cipher) { return upsert(db, cipher, record, if_newer); });
        ASSERT_TRUE(written) << written.error().message;
    }

    template <typename T> void check()
    {
        RecordTable const& table = T::record();
        SCOPED_TRACE(table.name);
        T record = sample<T>();
        set(record, table.fields[0], std::string_view("r1"));
        record.vault_id = "personal";
        if (table.stamp)
            set(record, *table.stamp, std::string_view("2"));
        write(record, IfNewer::Replace);
        EXPECT_EQ(stored<T>(), record);
        check_seals(table);
        check_json(record);
        if (table.stamp) {
            check_stamps(record);
            check_paging(record);
        }
    }

    void check_seals(RecordTable const& table)
    {
        auto const checked = storage->read({}, [&](Connection& db) {
            return db.each("SELECT * FROM " + table.table, [&](Row const& row) {
                for (size_t i = 0; i < table.fields.size(); ++i)
                    EXPECT_THAT(row.text(int(i)), testing::Not(testing::HasSubstr("Zanzibar"))) << i;
            });
        });
        EXPECT_TRUE(checked);
        for (Field const& field : table.fields) {
            if (field.lookup_column.empty())
                continue;
            auto const found = storage->read({}, [&](Connection& db, ColumnCipher const& cipher) {
                return db.one<int>("SELECT COUNT(*) FROM " + table.table + " WHERE " + field.lookup_column + " = ?1",
                    cipher.lookup_hmac(field.lookup_label, " zanzibar"));
            });
            EXPECT_EQ(found.value(), 1);
        }
    }

    template <typename T> void check_json(T const& record)
    {
        std::string const json = serialize(record);
        for (std::string const& form : {json, as_array(record)}) {
            auto const read = deserialize<T>(form);
            ASSERT_TRUE(read) << read.error().message << form;
            EXPECT_EQ(serialize(*read), json);
        }
    }

    // A late copy from another device changes nothing; a newer one does.
    template <typename T> void check_stamps(T record)
    {
        T const first = record;
        Field const& changed = *std::ranges::find_if(T::record().fields, [](Field const& field) {
            return field.update == Update::Replace
                && (field.type == member_type<int64_t>() || field.type == member_type<std::optional<int64_t>>());
        });
        set(record, changed, int64_t(7));
        set(record, *T::record().stamp, std::string_view("1"));
        write(record, IfNewer::Keep);
        EXPECT_EQ(stored<T>(), first);
        set(record, *T::record().stamp, std::string_view("3"));
        write(record, IfNewer::Keep);
        EXPECT_NE(stored<T>(), first);
    }

    // Whoever reads page by page gets each record once, also those that were written at one moment.
    template <typename T> void check_paging(T record)
    {
        set(record, *T::record().stamp, std::string_view("5"));
        for (std::string_view const id : {"r4", "r2", "r3"}) {
            set(record, T::record().fields[0], id);
            if constexpr (requires { record.canonical_name; })
                record.canonical_name = id;
            if constexpr (requires { record.trigger_pattern; })
                record.trigger_pattern = id;
            if constexpr (requires { record.project_name = ""; })
                record.project_name = id;
            write(record, IfNewer::Replace);
        }
        std::string ids;
        std::optional<ChangeCursor> cursor;
        for (int page = 0; page < 9; ++page) {
            auto const records = storage->read(
                {}, [&](Connection& db, ColumnCipher const& cipher) { return load_after<T>(db, cipher, cursor, 2); });
            ASSERT_TRUE(records) << records.error().message;
            for (T const& one : *records) {
                cursor = cursor_of(one);
                ids += cursor->id + " ";
            }
        }
        EXPECT_EQ(ids, "r1 r2 r3 r4 ");
    }

    // Other devices learn that it is gone.
    template <typename T> void erase(RecordKind kind)
    {
        SCOPED_TRACE(name_of(kind));
        auto const erased = storage->write({}, [&](Connection& db) -> Result<bool> {
            return erase_record(db, {}, kind, "r1", TRY(deletion_now(*storage, db, "test")));
        });
        EXPECT_TRUE(erased.value());
        auto const count = [&](std::string const& sql) {
            return storage->read({}, [&](Connection& db) { return db.one<int>(sql); }).value();
        };
        std::string const& key = T::record().fields[0].column;
        EXPECT_EQ(count("SELECT COUNT(*) FROM " + T::record().table + " WHERE " + key + " = 'r1'"), 0);
        EXPECT_EQ(count("SELECT COUNT(*) FROM sync_tombstones WHERE entity_id = id_in_tombstone(entity_kind, 'r1') "
                        "AND entity_kind = '"
                      + std::string(name_of(kind)) + "'"),
            1);
    }

    test::TemporaryStorage storage;
};

TEST_F(EveryRecord, is_stored_sealed_sent_never_replaced_by_an_older_one_and_erased_for_good)
{
    check<ActivitySession>();
    check<FocusBlock>();
    check<DocumentArtifact>();
    check<DocumentChunkV2>();
    check<WorkAction>();
    check<ChatThread>();
    check<ChatMessage>();
    check<KgEntity>();
    check<KgRelation>();
    check<DecisionOrNote>();
    check<SemanticFactRecord>();
    check<ProceduralMemoryRecord>();
    check<ProjectIntelligenceRecord>();
    check<MeetingRecord>();
    check<MeetingUtteranceRecord>();
    check<MeetingActionItemRecord>();

    erase<WorkAction>(RecordKind::WorkAction);
    erase<KgRelation>(RecordKind::KgRelation);
    erase<KgEntity>(RecordKind::KgEntity);
    erase<ChatMessage>(RecordKind::ChatMessage);
    erase<ChatThread>(RecordKind::ChatThread);
    erase<FocusBlock>(RecordKind::FocusBlock);
    erase<ActivitySession>(RecordKind::Session);
    erase<DocumentChunkV2>(RecordKind::Passage);
    erase<DocumentArtifact>(RecordKind::Document);
    erase<DecisionOrNote>(RecordKind::Decision);
    erase<SemanticFactRecord>(RecordKind::SemanticFact);
    erase<ProceduralMemoryRecord>(RecordKind::ProceduralMemory);
    erase<MeetingRecord>(RecordKind::Meeting);
}
