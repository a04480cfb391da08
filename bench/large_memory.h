#pragma once

#include "generated_documents.h"
#include "places.h"
#include "storage/activity/sessions.h"
#include "storage/activity/work_actions.h"
#include "storage/conversations/chats.h"
#include "storage/knowledge/decisions.h"
#include "support/temporary_home.h"

#include <cstdio>
#include <fstream>

// What one person's memory holds after years: a million passages, 100,000 sessions and 20,000 actions, with whatever
// else comes along. Making it takes many minutes, so that it is made once and kept in the build folder, with the keys
// that open it.
namespace vembra::bench {

class LargeMemory {
public:
    explicit LargeMemory(int64_t passages)
        : m_passages(passages)
        , m_folder(std::filesystem::path(VEMBRA_BIN_DIR).parent_path() / "memories")
    {
        std::filesystem::create_directories(m_folder);
        ::setenv("HOME", m_folder.c_str(), 1);
        std::filesystem::path const folder = m_folder / std::to_string(passages);
        m_options.database = folder / "vembra_workstream.db";
        if (std::filesystem::exists(folder / "complete")) {
            open();
            return;
        }
        std::filesystem::remove_all(folder);
        std::fprintf(stderr, "Making a memory of %ld passages, once\n", long(passages));
        open();
        fill();
        reopen(); // without a log that the first measurement would pay for
        std::ofstream(folder / "complete").close();
    }

    void reopen()
    {
        m_storage.reset();
        open();
    }
    storage::Storage& operator*() const { return *m_storage; }
    int64_t passages() const { return m_passages; }

    static records::ActivitySession session(std::mt19937& random, int64_t number, int64_t start_ms)
    {
        return {.id = "session_" + std::to_string(number),
            .vault_id = "personal",
            .app_name = word(random, 30'000),
            .window_title = text(random, 5),
            .project_name = "project " + std::to_string(number % 50),
            .file_path = "/home/ann/documents/" + word(random) + ".txt",
            .start_time = start_ms,
            .end_time = start_ms + 4 * MINUTE_MS,
            .duration_seconds = 240};
    }

private:
    void open() { m_storage = storage::Storage::open(m_options).value(); }

    // Many rows to one transaction, all within the years before now.
    template <typename Write> void write(int64_t count, Write&& write_one)
    {
        constexpr int64_t IN_ONE_TRANSACTION = 500;
        for (int64_t done = 0; done < count;) {
            int64_t const end = std::min(count, done + IN_ONE_TRANSACTION);
            auto const written =
                m_storage->write({}, [&](storage::Connection&, storage::ColumnCipher const&) -> Result<void> {
                    for (; done < end; ++done)
                        TRY(write_one(done, now_ms() - (count - done) * (THREE_YEARS_MS / count)));
                    return {};
                });
            if (!written)
                throw std::runtime_error(written.error().message);
        }
    }

    void fill()
    {
        constexpr uint32_t IN_A_DOCUMENT = 20;
        std::mt19937 random(1);
        auto& storage = *m_storage;
        write(m_passages / IN_A_DOCUMENT, [&](int64_t number, int64_t) -> Result<void> {
            store_document(storage, random, int(number), IN_A_DOCUMENT, 40);
            return {};
        });
        write(m_passages / 10, [&](int64_t number, int64_t time) {
            return storage::save_activity_session(storage, session(random, number, time));
        });
        write(m_passages / 50, [&](int64_t number, int64_t time) {
            return storage::insert_work_action(storage,
                {.action_id = "act_" + std::to_string(number),
                    .session_id = "session_" + std::to_string(number),
                    .artifact_id = "doc_" + std::to_string(number),
                    .vault_id = "personal",
                    .summary = text(random, 8),
                    .timestamp_ms = time});
        });
        write(m_passages / 500, [&](int64_t number, int64_t time) -> Result<void> {
            std::string const id = std::to_string(number);
            TRY(storage::save_chat_thread(storage,
                {.id = id,
                    .vault_id = "personal",
                    .title = text(random, 4),
                    .created_at_ms = time,
                    .updated_at_ms = time}));
            for (char const* role : {"user", "assistant", "user", "assistant"}) {
                TRY(storage::append_chat_message(storage,
                    {.id = id + "/" + std::to_string(random()),
                        .thread_id = id,
                        .vault_id = "personal",
                        .role = role,
                        .content = text(random, 40),
                        .created_at_ms = time}));
            }
            return {};
        });
        for (int64_t i = 0; i < m_passages / 500; ++i) {
            auto const decision = storage::new_decision_or_note(
                "personal", "project " + std::to_string(i % 50), text(random, 4), text(random, 30), "", {});
            if (!storage::save_decision_or_note(storage, decision))
                std::abort();
        }
    }

    static constexpr int64_t THREE_YEARS_MS = 3 * 365 * 24 * 60 * MINUTE_MS;
    int64_t const m_passages;
    test::TemporaryHome m_home; // the real user's settings stay out of it
    std::filesystem::path m_folder;
    storage::StorageOptions m_options;
    std::shared_ptr<storage::Storage> m_storage;
};

} // namespace vembra::bench
