#include "storage/activity/focus_blocks.h"

#include "base/lists.h"
#include "base/text.h"
#include "storage/activity/stored_times.h"
#include "storage/databases/save_records.h"

#include <algorithm>
#include <utility>

namespace vembra::storage {

static Result<int64_t> write_focus_block(Connection& db, ColumnCipher const& cipher, FocusBlock const& block)
{
    int64_t const row = TRY(upsert(db, cipher, block));
    for (std::string const& session : block.session_ids)
        TRY(db.run("UPDATE activity_sessions SET focus_block_id = ?2 WHERE id = ?1", session, block.id));
    return row;
}

Result<void> save_focus_blocks(
    Storage& storage, std::vector<FocusBlock> blocks, std::string_view origin_device_id, std::string_view hlc_timestamp)
{
    int64_t const now = now_ms();
    for (FocusBlock& block : blocks) {
        block.origin_device_id = origin_device_id;
        block.hlc_timestamp = hlc_timestamp;
        block.updated_at_ms = now;
    }
    return save_records(storage, std::span<FocusBlock const>(blocks), write_focus_block);
}

Result<std::vector<FocusBlock>> list_focus_blocks_since(Storage& storage, VaultId const& vault, int64_t since_ms)
{
    return storage.read(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<std::vector<FocusBlock>> {
        std::vector<FocusBlock> blocks = TRY(load<FocusBlock>(db, &cipher,
            "WHERE vault_id = ?1 AND (start_time >= ?2 OR end_time >= ?2) ORDER BY start_time DESC", vault.text(),
            since_ms));
        for (FocusBlock& block : blocks)
            block.embedded = TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM session_embeddings_int8 "
                                              "WHERE target_id = ?1 AND target_kind = 'focusBlock' AND +vault_id = ?2)",
                block.id, vault.text()));
        return blocks;
    });
}

Result<std::optional<FocusBlock>> get_focus_block(Connection& db, ColumnCipher const& cipher, std::string_view id)
{
    return load_first<FocusBlock>(db, &cipher, "WHERE id = ?1 AND vault_id = ?2", id, cipher.vault().text());
}

std::vector<std::string> focus_question_words(std::string_view lower_question)
{
    static constexpr std::string_view STOP_WORDS[] = {"what", "did", "work", "working", "worked", "today", "yesterday",
        "week", "morning", "afternoon", "focus", "session", "sessions", "activity", "the", "and", "for", "with",
        "about", "that", "this", "from", "was", "were", "have", "has", "had", "how", "when", "where", "who", "which",
        "into", "onto", "spent", "time", "episode", "episodes", "standup", "recap"};
    std::vector<std::string> words;
    for (std::string_view word : text::runs_of(lower_question,
             [](char32_t c) { return text::is_letter_or_number(c) || c == '-' || c == '.' || c == '_'; })) {
        if (word.size() >= 2 && !is_one_of(word, STOP_WORDS))
            words.emplace_back(word);
    }
    return words;
}

static std::vector<std::string> searchable_texts(FocusBlock const& block)
{
    std::vector<std::string> texts {
        block.summary_text, block.project_name.value_or(""), block.dominant_app, block.git_branch.value_or("")};
    texts.insert(texts.end(), block.window_titles.begin(), block.window_titles.end());
    texts.insert(texts.end(), block.touched_files.begin(), block.touched_files.end());
    return texts;
}

static int64_t ms(int64_t stored)
{
    constexpr int64_t GREATEST_SECONDS = 99'999'999'999;
    return stored_ms(stored, GREATEST_SECONDS);
}

Result<std::vector<FocusBlock>> load_focus_blocks(Connection& db, ColumnCipher const& cipher, std::string_view question,
    std::optional<int64_t> start_ms, std::optional<int64_t> end_ms, size_t wanted)
{
    std::vector<FocusBlock> blocks = TRY(
        load<FocusBlock>(db, &cipher, "WHERE vault_id = ?1 ORDER BY start_time DESC LIMIT 250", cipher.vault().text()));
    std::erase_if(blocks, [&](FocusBlock const& block) {
        return (start_ms && ms(block.start_time) < *start_ms && ms(block.end_time) < *start_ms)
            || (end_ms && ms(block.start_time) > *end_ms);
    });
    // Those that mention the most of the question's words, then the latest.
    auto const words = focus_question_words(text::ascii_lower(question));
    std::vector<std::pair<ptrdiff_t, FocusBlock>> found;
    for (FocusBlock& block : blocks) {
        std::string const text = text::ascii_lower(text::join(searchable_texts(block), " "));
        auto const mentioned =
            std::ranges::count_if(words, [&](std::string const& word) { return text::contains(text, word); });
        if (mentioned || words.empty() || start_ms)
            found.emplace_back(mentioned, std::move(block));
    }
    std::ranges::stable_sort(found, [](auto const& a, auto const& b) {
        return std::pair(a.first, ms(a.second.start_time)) > std::pair(b.first, ms(b.second.start_time));
    });
    found.resize(std::min(found.size(), std::clamp<size_t>(wanted, 1, 50)));
    std::vector<FocusBlock> best;
    for (auto& [mentioned, block] : found)
        best.push_back(std::move(block));
    return best;
}

} // namespace vembra::storage
