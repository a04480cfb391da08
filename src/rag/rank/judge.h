#pragma once

#include "rag/question.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

// Who says whether what was found answers a question: a model that has read it, and nobody else. Questions that nothing
// answers share as many words with what is kept as all others.
namespace vembra::rag {

// How far each text answers, from 0 to 1. Nothing where no model reads them.
std::optional<std::vector<double>> read_texts(
    RagEngineContext const&, Question const&, std::span<std::string const> texts);

// What a passage says, with its title and place.
std::string text_of(records::ChatCitation const&);

// By the first passages. Those of a comparison count together.
CragEvaluation evaluate_crag(RagEngineContext const&, Question const&, std::span<records::ChatCitation const>);

} // namespace vembra::rag
