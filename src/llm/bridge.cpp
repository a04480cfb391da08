#include "llm/bridge.h"

#include "llm/answer_turn.h"
#include "storage/conversations/chats.h"

namespace vembra::llm {

using records::ModelTier;

Result<void> store_chat_message(storage::Storage& storage, records::ChatMessage& message)
{
    return storage.write(
        VaultId(message.vault_id), [&](storage::Connection& db, storage::ColumnCipher const& cipher) -> Result<void> {
            message.hlc_timestamp = TRY(db.stamp());
            TRY(storage::write_chat_message(db, cipher, message));
            return {};
        });
}

LlmBridge::LlmBridge(
    std::shared_ptr<storage::Storage> storage, std::shared_ptr<net::HttpClient> client, net::Endpoints endpoints)
    : m_storage(std::move(storage))
    , m_client(client ? std::move(client) : net::make_http_client())
    , m_endpoints(std::move(endpoints))
    , m_own_server(m_storage->protector(), m_client, m_endpoints)
{
}

LlmBridge::~LlmBridge()
{
    stop();
}

void LlmBridge::stop()
{
    m_stop.request_stop();
    m_own_server.stop_for_good();
}

static Result<void> write_answer(AnswerTurn& turn)
{
    bool const needs_no_model = turn.finds_nothing_in_scope || turn.request.is_small_talk;
    if (needs_no_model || turn.tier() == ModelTier::OfflineExtractive) {
        turn.say(extractive_answer(turn));
        return {};
    }
    turn.is_written_by_model = true;
    return turn.tier() == ModelTier::Local ? answer_with_local_model(turn) : answer_with_cloud_model(turn);
}

Result<records::ChatMessage> LlmBridge::generate(
    rag::RagEngineContext const& engine, AnswerRequest request, AnswerEvents const& events, std::stop_token stop)
{
    std::stop_source either;
    std::stop_callback const by_caller(stop, [&] { either.request_stop(); });
    std::stop_callback const by_program(m_stop.get_token(), [&] { either.request_stop(); });
    AnswerTurn turn(*this, engine, std::move(request), events, either.get_token());
    prepare_answer(turn);
    TRY(write_answer(turn));
    return complete_answer(turn);
}

} // namespace vembra::llm
