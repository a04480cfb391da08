#pragma once

#include "llm/answer/citation_classes.h"

#include <string>

namespace vembra::llm {

// What the passages of a resume say about the person.
std::string describe_resume(Citations const& documents);

} // namespace vembra::llm
