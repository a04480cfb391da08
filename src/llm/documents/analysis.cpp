#include "llm/documents/analysis.h"

#include "base/json/reader.h"
#include "base/log.h"
#include "base/text.h"
#include "llm/bridge.h"
#include "llm/cloud_request.h"
#include "llm/engines/cloud.h"
#include "llm/local/discovery.h"
#include "net/reachable.h"
#include "rules/text_quality.h"
#include "rules/text_repair.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::llm {

using records::NeuralDocumentIntelligence;

namespace {

constexpr std::string_view TARGET = "vembra_neural";

constexpr std::string_view SYSTEM_PROMPT = R"__(You are Vembra's Autonomous Peravinth Neural Intelligence.
Analyze the following document text and extract deep, comprehensive intelligence.
You MUST output ONLY a valid JSON object matching this exact schema:
{
  "document_title": "The exact, true canonical title of the document or paper",
  "authors_or_creators": ["Full Name 1", "Full Name 2"],
  "organization_or_source": "University, Company, Laboratory, or Publisher",
  "document_type": "academic_paper|source_code|spreadsheet|presentation|technical_spec|meeting_notes|financial_report|financial_invoice|legal_contract|resume_cv|medical_record|tax_or_government_form|email_thread|ebook_or_manual|notebook_or_dataset|crm_export|call_transcript|clinical_interchange|ediscovery_or_deposition|cad_or_bim_model|screenplay_or_manuscript|bibliography_refs|bank_statement_or_ledger|article|notes",
  "executive_summary": "Comprehensive 3-4 sentence overview explaining the problem, core proposal, and key findings.",
  "key_topics": ["Topic 1", "Topic 2", "Topic 3"],
  "technologies_and_tools": ["Tool/Framework 1", "Language/Dataset 2"],
  "methodologies": ["Algorithm/Technique 1", "Method 2"],
  "quantitative_results": ["Key Metric 1 (e.g. 22x compression, 1.8MW cap)", "Benchmark Result 2"],
  "key_takeaways": ["Takeaway 1", "Takeaway 2", "Takeaway 3"],
  "suggested_questions": ["Question 1", "Question 2", "Question 3"],
  "confidentiality": "public|internal|confidential"
})__";
static_assert(SYSTEM_PROMPT.size() == 1433);

std::string prompt_for(DocumentToAnalyze const& document, std::string_view excerpt)
{
    return fmt::format("Analyze this document excerpt and extract structured intelligence in JSON:\n\nFilename: {}\n"
                       "Source Kind: {}\n\nContent:\n{}\n",
        document.name, records::texts_of(document.kind).names[size_t(document.kind)], excerpt);
}

ModelRequest request_to(std::string endpoint, std::string model, std::string system, std::vector<ChatTurn> turns)
{
    ModelRequest request {std::move(endpoint), std::move(model), std::move(system), std::move(turns), 0.1f};
    request.wants_json = true;
    return request;
}

using Answer = std::optional<Result<std::string>>; // nothing when there is nobody to ask

Answer ask_own_server(Analyst const& analyst, JsonQuestion const& question, std::stop_token const& stop)
{
    LlamaServer& server = analyst.models.own_server();
    auto const status = server.status();
    if (!status.is_running)
        return std::nullopt;
    LlamaServer::Use const use(server);
    std::string const model = names_model_file(analyst.settings.active_model)
        ? analyst.settings.active_model
        : status.loaded_model.value_or(std::string(DEFAULT_MODEL_FILE));
    return complete_json_local(analyst.models.client(), status.endpoint, server.key(), model,
        std::string(question.system_prompt), question.prompt, stop);
}

Result<CloudRequest> approve(Analyst const& analyst, JsonQuestion const& question)
{
    return CloudRequest::approve(
        analyst.models.storage(), analyst.clock, analyst.vault, question.system_prompt, {{"user", question.prompt}});
}

Answer ask_service(Analyst const& analyst, JsonQuestion const& question, std::stop_token const& stop)
{
    constexpr std::chrono::milliseconds PATIENCE(800);
    LlmSettings const& settings = analyst.settings;
    net::HttpClient& client = analyst.models.client();
    bool const is_ollama = settings.active_provider == LlmProvider::Ollama;
    std::string endpoint(text::trim_end_chars(text::trim(settings.local_endpoint), "/"));
    if (endpoint.empty() || is_auto_endpoint(endpoint) || (is_ollama && text::contains(endpoint, ":8080")))
        endpoint = is_ollama ? analyst.models.endpoints().ollama : analyst.models.endpoints().lm_studio;
    bool const is_elsewhere = !net::is_this_machine(endpoint);
    if (is_elsewhere && !analyst.is_asked)
        return ask_own_server(analyst, question, stop);
    auto const served =
        is_ollama ? served_by_ollama(client, endpoint, PATIENCE) : served_by_lm_studio(client, endpoint, PATIENCE);
    if (!served || served->empty())
        return ask_own_server(analyst, question, stop);

    std::string_view const chosen = text::trim(settings.active_model);
    bool const is_theirs = !chosen.empty() && !is_cloud_model_name(chosen);
    ModelRequest request = request_to(endpoint, is_theirs ? std::string(chosen) : served->front().name,
        std::string(question.system_prompt), {{"user", question.prompt}});
    std::optional<CloudRequest> outside; // which gets no more than a cloud does
    if (is_elsewhere) {
        auto approved = approve(analyst, question);
        if (!approved)
            return fail(approved.error());
        outside.emplace(std::move(*approved));
        request.system_prompt = outside->system_prompt();
        request.turns = outside->turns();
    }
    LocalAnswer answer([](std::string_view) { return Result<void>(); }, {});
    auto const asked = is_ollama ? stream_ollama_chat(client, request, answer, stop)
                                 : stream_chat_completion(client, CompletionServer::Other, request, "", answer, stop);
    if (!asked)
        return fail(asked.error());
    return outside && question.restores_names ? outside->whole(answer.text()) : answer.text();
}

Answer ask_cloud(Analyst const& analyst, JsonQuestion const& question, std::stop_token const& stop)
{
    LlmProvider const provider = analyst.settings.active_provider;
    SecretBytes const from_environment = key_in_environment(provider);
    SecretBytes const& key = analyst.cloud_key.empty() ? from_environment : analyst.cloud_key;
    if (key.empty())
        return std::nullopt;
    auto const approved = approve(analyst, question);
    if (!approved)
        return fail(approved.error());
    auto answer = stream_cloud_chat(
        analyst.models.client(), analyst.models.endpoints(), provider, key,
        request_to("", analyst.settings.active_model, approved->system_prompt(), approved->turns()),
        [](std::string_view) { return Result<void>(); }, stop);
    if (answer && question.restores_names)
        return approved->whole(*answer);
    return answer;
}

} // namespace

Answer ask_for_json(Analyst const& analyst, JsonQuestion const& question, std::stop_token const& stop)
{
    LlmSettings const& settings = analyst.settings;
    if (settings.active_tier == records::ModelTier::OfflineExtractive
        || settings.active_provider == LlmProvider::Extractive)
        return std::nullopt;
    if (settings.active_tier == records::ModelTier::ByokCloud)
        return analyst.is_asked ? ask_cloud(analyst, question, stop) : ask_own_server(analyst, question, stop);
    bool const is_service =
        settings.active_provider == LlmProvider::Ollama || settings.active_provider == LlmProvider::LmStudio;
    return uses_own_server(settings) || !is_service ? ask_own_server(analyst, question, stop)
                                                    : ask_service(analyst, question, stop);
}

namespace {

// A text that went to a cloud without its names comes back without them.
bool has_placeholder(std::string_view text)
{
    return text::contains(text, "[[VB_");
}

void complete(NeuralDocumentIntelligence& record, NeuralDocumentIntelligence const& known)
{
    constexpr float WORST_TITLE = 0.55f;
    constexpr float WORST_SUMMARY = 0.65f;
    constexpr size_t SHORTEST_SUMMARY = 50;
    if (text::trim(record.document_title).empty() || has_placeholder(record.document_title)
        || rules::text_quality_score(record.document_title) < WORST_TITLE)
        record.document_title = known.document_title;
    record.executive_summary = rules::reflow_paragraphs(record.executive_summary, rules::Blanks::Known);
    if (text::char_len(text::trim(record.executive_summary)) < SHORTEST_SUMMARY
        || has_placeholder(record.executive_summary)
        || rules::text_quality_score(record.executive_summary) < WORST_SUMMARY)
        record.executive_summary = known.executive_summary;
    if (!record.organization_or_source || has_placeholder(*record.organization_or_source))
        record.organization_or_source = known.organization_or_source;

    using I = NeuralDocumentIntelligence;
    for (auto const list : {&I::authors_or_creators, &I::key_topics, &I::technologies_and_tools, &I::methodologies,
             &I::quantitative_results, &I::key_takeaways, &I::suggested_questions}) {
        std::erase_if(record.*list, has_placeholder);
        if ((record.*list).empty())
            record.*list = known.*list;
    }
    record.is_extractive_fallback = false;
}

} // namespace

std::optional<std::string> json_in_answer(std::string_view answer)
{
    auto const is_json = [](std::string_view text) {
        json::Reader reader(text);
        return reader.skip() && reader.finish();
    };
    answer = text::trim(answer);
    if (is_json(answer))
        return std::string(answer);
    size_t const begin = answer.find('{');
    size_t const end = answer.rfind('}');
    if (begin == answer.npos || end == answer.npos || end < begin || !is_json(answer.substr(begin, end - begin + 1)))
        return std::nullopt;
    return std::string(answer.substr(begin, end - begin + 1));
}

std::optional<NeuralDocumentIntelligence> analyze_document(
    Analyst const& analyst, DocumentToAnalyze const& document, std::stop_token stop)
{
    constexpr size_t LONGEST_EXCERPT = 6500;
    constexpr size_t MOST_CHARACTERS = 6000;
    constexpr size_t TOO_SHORT_TO_JUDGE = 32;
    constexpr float WORST_TEXT = 0.5f;
    std::string const whole = build_clean_excerpt(document.text, document.kind, LONGEST_EXCERPT);
    if (whole.empty() || (whole.size() > TOO_SHORT_TO_JUDGE && rules::text_quality_score(whole) < WORST_TEXT))
        return std::nullopt;
    auto const answer =
        ask_for_json(analyst, {SYSTEM_PROMPT, prompt_for(document, text::first_chars(whole, MOST_CHARACTERS))}, stop);
    if (!answer)
        return std::nullopt;
    if (!*answer) {
        log::debug(TARGET, "Structured JSON intelligence extraction failed: {}", cause_for_log(answer->error()));
        return std::nullopt;
    }
    auto record = records::read_document_intelligence(json_in_answer(**answer).value_or(""));
    if (!record)
        return std::nullopt;
    complete(*record, extract_metadata_heuristics(document.text, document.name, document.kind));
    log::info(TARGET, "Extracted Neural Intelligence with {} authors and {} topics", record->authors_or_creators.size(),
        record->key_topics.size());
    return *record;
}

} // namespace vembra::llm
