// Prints the sections that each file named on the command line gives, to compare them with another program's.
#include "ingestor/extract_by_kind.h"
#include "ingestor/format_detector.h"
#include "platform/files.h"

#include <iostream>

using namespace vembra;
using namespace vembra::ingestor;

int main(int argc, char** argv)
{
    for (int i = 1; i < argc; ++i) {
        std::string const path = argv[i];
        Bytes const bytes = platform::read_file(path).value().value();
        auto const kind = format_detector::kind_of_document(bytes, path);
        std::cout << "=== " << path << " (" << records::name_of(kind) << ")\n";
        Extraction const sections = extract_by_kind(kind, bytes, path, false);
        if (!sections)
            std::cout << "error: " << sections.error().message << "\n";
        else
            for (ExtractedSection const& section : *sections)
                std::cout << "[" << section.heading.value_or("-") << "]\n" << section.text << "\n";
    }
}
