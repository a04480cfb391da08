#pragma once

#include "llm/answer/citation_classes.h"

#include <string>

namespace vembra::llm {

// Those that are called so or have the sections of one.
Citations select_resumes(Citations const& documents);
// What the passages of a resume say about the person.
std::string describe_resume(Citations const& documents);

} // namespace vembra::llm
