#pragma once

#include "rag/question.h"
#include "records/activity.h"

#include <optional>
#include <vector>

namespace vembra::rag {

// "How much time did I spend …": no passage tells, so the vault's figures are put in front, of what the question names
// and of its time. Nothing when it asks for none, or when they can't be read. "How many minutes does the rice take" is
// answered by a recipe.
std::optional<records::ChatCitation> count_up(Question const&, TimeZone const&, VaultReader&);

// For each of the words whether the window's title, project, address or program has it.
std::vector<bool> named_in(records::ActivitySession const&, storage::QuestionWords const&);

} // namespace vembra::rag
