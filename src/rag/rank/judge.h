#pragma once

#include "rag/question.h"

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::rag {

// What whoever writes an answer is told where the passages may not hold all of it.
inline constexpr char PARTIAL_EVIDENCE[] = "[CRAG Note: Partial evidence — state any gaps clearly]";

// Tells how far texts answer a question, each from 0 to 1. From a half on, one answers it.
class AnswerScorer {
public:
    virtual ~AnswerScorer() = default;
    virtual std::vector<double> score(Question const&, std::span<std::string const> texts) = 0;
    virtual bool has_read() const { return false; } // the texts, and not only compared their words
};

// What holds less of a question's words has nothing to do with it.
inline constexpr double NEAR = 0.2;

// By the share of what the question's words weigh together that a text holds.
class WordScorer : public AnswerScorer {
public:
    std::vector<double> score(Question const&, std::span<std::string const> texts) override;
};

// By a model that reads the question with the part of the text that fits it, or by words where the model fails.
class ModelScorer : public AnswerScorer {
public:
    explicit ModelScorer(vector::CrossEncoder& model)
        : m_model(model)
    {
    }
    std::vector<double> score(Question const&, std::span<std::string const> texts) override;
    bool has_read() const override { return m_has_read; }

private:
    vector::CrossEncoder& m_model;
    bool m_has_read = false;
};

// The model's when there is one.
std::unique_ptr<AnswerScorer> scorer_of(RagEngineContext const&);

// Manuals and program code share many words with questions about one's own life, and hardly ever answer one.
bool is_foreign(records::ChatCitation const&);

// What a passage says, with its title and place.
std::string text_of(records::ChatCitation const&);

// Whether one of the first passages answers. Refuses at once when the question tries to override the assistant's
// instructions or asks for keys that were cut out, and where it names a file, a date or another detail that no passage
// shows. The passages of a comparison count together.
CragEvaluation evaluate_crag(Question const&, std::span<records::ChatCitation const>, AnswerScorer&);

// The reply when the evidence is too weak for an answer. `related` are names of files or projects to offer instead.
std::string compose_low_evidence_reply(
    std::string_view question, CragEvaluation const&, std::span<std::string const> related);
// Whether a reply is one of those, and which names it offered.
bool says_that_nothing_answers(std::string_view reply);
std::vector<std::string> offered_names(std::string_view reply);

} // namespace vembra::rag
