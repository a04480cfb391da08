#pragma once

#include "ingestor/extraction.h"

#include <ostream>

// Lets a failed comparison show the sections.
namespace vembra::ingestor {

inline void PrintTo(ExtractedSection const& section, std::ostream* out)
{
    *out << "\n  [" << section.heading.value_or("-") << "] " << section.text;
}

} // namespace vembra::ingestor
