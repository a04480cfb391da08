#pragma once

#include "ingestor/extraction.h"

#include <ostream>
#include <string>

namespace vembra::ingestor {

// "[Costs < Plan > Money, page 3, recognised]"
inline std::string describe(ExtractedSection const& section)
{
    std::string result = "[" + section.heading.value_or("-");
    if (!section.outer_headings.empty())
        result += " < " + section.outer_headings;
    if (section.page)
        result += ", page " + std::to_string(*section.page);
    return result + (section.is_recognized ? ", recognised]\n" : "]\n");
}

inline bool operator==(ExtractedDocument const& document, Sections const& sections)
{
    return document.sections == sections;
}

// Lets a failed comparison show the sections.
inline void PrintTo(ExtractedSection const& section, std::ostream* out)
{
    *out << "\n  " << describe(section) << section.text;
}
inline void PrintTo(ExtractedDocument const& document, std::ostream* out)
{
    for (ExtractedSection const& section : document.sections)
        PrintTo(section, out);
}

} // namespace vembra::ingestor
