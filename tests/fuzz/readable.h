#pragma once

#include "base/text.h"
#include "ingestor/extraction.h"

#include <cstdlib>

// What isn't valid UTF-8 could be stored, but never be read again.
inline void expect_readable(vembra::ingestor::Extraction const& document)
{
    if (!document)
        return;
    for (auto const& section : document->sections) {
        if (!vembra::text::is_valid(section.text) || !vembra::text::is_valid(section.heading.value_or("")))
            abort();
    }
}
