#pragma once

#include "records/chat.h"

#include <span>
#include <string>
#include <string_view>

namespace vembra::rag {

// "What about its risks?" names nothing that could be looked for. Such a question gets the directives of the user's
// recent turn in front, or behind it the title of what the recent answer cited. A name that the recent answer offered
// puts the question before it again, to that document, and another time asks again what the user did. Others stay as
// they are.
std::string resolve_coreference(std::string_view question, std::span<records::ChatMessage const> earlier);

} // namespace vembra::rag
