#include "records/chat.h"

#include "base/lists.h"
#include "base/text.h"
#include "records/record.h"

namespace vembra::records {

RecordTable const& ChatCitation::record()
{
    using C = ChatCitation;
    static RecordTable const table("ChatCitation", "",
        {
            field(&C::citation_index, "citation_index"),
            field(&C::source_kind, "source_kind"),
            field(&C::title, "title"),
            field(&C::locator_label, "locator_label"),
            field(&C::file_path_or_url, "file_path_or_url"),
            field(&C::project_name, "project_name"),
            field(&C::snippet, "snippet"),
            field(&C::timestamp_ms, "timestamp_ms"),
            field(&C::score, "score"),
            field(&C::byte_start, "byte_start"),
            field(&C::byte_end, "byte_end"),
            field(&C::chunk_id, "chunk_id"),
            field(&C::artifact_id, "artifact_id"),
            field(&C::diff_text, "diff_text"),
            field(&C::lines_added, "lines_added"),
            field(&C::lines_removed, "lines_removed"),
        });
    return table;
}

RecordTable const& ChatRetrievalStats::record()
{
    using S = ChatRetrievalStats;
    static RecordTable const table("ChatRetrievalStats", "",
        {
            field(&S::passages_searched, "passages_searched"),
            field(&S::passages_selected, "passages_selected"),
            field(&S::retrieval_duration_ms, "retrieval_duration_ms"),
            field(&S::llm_first_token_ms, "llm_first_token_ms"),
            field(&S::llm_total_ms, "llm_total_ms"),
            field(&S::tokens_generated, "tokens_generated"),
            field(&S::diagnostic_message, "diagnostic_message").or_left_out(),
            field(&S::confidence_percent, "confidence_percent").or_left_out(),
            field(&S::crag_verdict, "crag_verdict").or_left_out(),
            field(&S::grounded_claims, "grounded_claims").or_left_out(),
            field(&S::total_claims, "total_claims").or_left_out(),
            field(&S::grounding_mode, "grounding_mode").or_left_out(),
            field(&S::task_archetype, "task_archetype").or_left_out(),
        });
    return table;
}

ModelTier parse_model_tier(std::string_view stored)
{
    std::string const text = text::lower(text::trim(stored));
    if (text == "local")
        return ModelTier::Local;
    return is_one_of(text, {"byokcloud", "byok_cloud", "cloud"}) ? ModelTier::ByokCloud : ModelTier::OfflineExtractive;
}

EnumTexts const& texts_of(ModelTier)
{
    constexpr int LOCAL = int(ModelTier::Local);
    constexpr int CLOUD = int(ModelTier::ByokCloud);
    constexpr int OFFLINE = int(ModelTier::OfflineExtractive);
    static EnumTexts const texts {
        .names = {"local", "byokCloud", "offlineExtractive"},
        .spellings = {{"Local", LOCAL}, {"local", LOCAL}, {"ByokCloud", CLOUD}, {"byokCloud", CLOUD},
            {"byok_cloud", CLOUD}, {"cloud", CLOUD}, {"OfflineExtractive", OFFLINE}, {"extractive", OFFLINE},
            {"offlineExtractive", OFFLINE}, {"offline_extractive", OFFLINE}},
        .from_column = [](std::string_view text) { return int(parse_model_tier(text)); },
    };
    return texts;
}

RecordTable const& ChatThread::record()
{
    using T = ChatThread;
    static RecordTable const table("ChatThreadDe", "chat_threads",
        {
            field(&T::id, "id"),
            field(&T::vault_id, "vault_id").on_update(Update::Keep),
            field(&T::title, "title"),
            field(&T::model_tier, "model_tier"),
            field(&T::model_name, "model_name"),
            field(&T::active_scope_json, "active_scope_json"),
            field(&T::created_at_ms, "created_at_ms").on_update(Update::Keep),
            field(&T::updated_at_ms, "updated_at_ms"),
            field(&T::hlc_timestamp, "hlc_timestamp").as_stamp(),
            field(&T::pinned, "pinned"),
            field(&T::archived, "archived").or_default(),
            field(&T::archived, "is_archived").as_second_spelling(),
        });
    return table;
}

RecordTable const& ChatMessage::record()
{
    using M = ChatMessage;
    static RecordTable const table("ChatMessage", "chat_messages",
        {
            field(&M::id, "id"),
            field(&M::thread_id, "thread_id"),
            field(&M::vault_id, "vault_id"),
            field(&M::role, "role"),
            field(&M::content, "content").encrypted(),
            field(&M::citations, "citations").as_json_text().encrypted(),
            field(&M::retrieval_stats, "retrieval_stats").as_json_text(),
            field(&M::created_at_ms, "created_at_ms"),
            field(&M::hlc_timestamp, "hlc_timestamp").as_stamp(),
        });
    return table;
}

} // namespace vembra::records
