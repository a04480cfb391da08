#include "records/intelligence.h"

#include "base/text.h"
#include "records/record.h"

#include <set>

namespace vembra::records {

RecordTable const& NeuralDocumentIntelligence::record()
{
    using I = NeuralDocumentIntelligence;
    static RecordTable const table("NeuralDocumentIntelligence", "",
        {
            field(&I::document_title, "document_title"),
            field(&I::authors_or_creators, "authors_or_creators").or_default(),
            field(&I::organization_or_source, "organization_or_source").or_default(),
            field(&I::document_type, "document_type"),
            field(&I::executive_summary, "executive_summary"),
            field(&I::key_topics, "key_topics").or_default(),
            field(&I::technologies_and_tools, "technologies_and_tools").or_default(),
            field(&I::methodologies, "methodologies").or_default(),
            field(&I::quantitative_results, "quantitative_results").or_default(),
            field(&I::key_takeaways, "key_takeaways").or_default(),
            field(&I::suggested_questions, "suggested_questions").or_default(),
            field(&I::confidentiality, "confidentiality").or_default(),
            field(&I::is_extractive_fallback, "is_extractive_fallback").or_default(),
        });
    return table;
}

RecordTable const& NeuralWorkspaceIntelligence::record()
{
    using I = NeuralWorkspaceIntelligence;
    static RecordTable const table("NeuralWorkspaceIntelligence", "",
        {
            field(&I::project_name, "project_name"),
            field(&I::domain, "domain"),
            field(&I::primary_objective, "primary_objective"),
            field(&I::executive_summary, "executive_summary"),
            field(&I::active_focus_state, "active_focus_state"),
            field(&I::tech_stack_and_tools, "tech_stack_and_tools").or_default(),
            field(&I::components_or_artifacts, "components_or_artifacts").or_default(),
            field(&I::methodologies, "methodologies").or_default(),
            field(&I::recent_achievements, "recent_achievements").or_default(),
            field(&I::next_steps_and_todos, "next_steps_and_todos").or_default(),
            field(&I::suggested_questions, "suggested_questions").or_default(),
            field(&I::updated_at_ms, "updated_at_ms").or_default(),
        });
    return table;
}

// "document_title" is "documentTitle".
static std::string in_camel_case(std::string_view key)
{
    std::string result;
    bool begins_word = false;
    for (char c : key) {
        if (c != '_')
            result += begins_word ? text::ascii_upper(c) : c;
        begins_word = c == '_';
    }
    return result;
}

template <typename Record> static Result<Record> read_in_any_spelling(std::string_view json)
{
    json::Reader reader(json);
    if (reader.peek() != json::Reader::Kind::Object)
        return deserialize<Record>(json);
    std::string plain;
    json::Writer writer(plain);
    writer.begin_object();
    TRY(reader.object([&](std::string_view key) -> Result<void> {
        writer.key(in_camel_case(key)); // a field in both spellings is there twice, which the next reader refuses
        writer.raw(TRY(reader.raw()));
        return {};
    }));
    TRY(reader.finish());
    writer.end_object();
    return deserialize<Record>(plain);
}

Result<NeuralDocumentIntelligence> read_document_intelligence(std::string_view json)
{
    return read_in_any_spelling<NeuralDocumentIntelligence>(json);
}

Result<NeuralWorkspaceIntelligence> read_workspace_intelligence(std::string_view json)
{
    return read_in_any_spelling<NeuralWorkspaceIntelligence>(json);
}

} // namespace vembra::records
