// Prints the sections that each file named on the command line gives, to compare them with another program's.
#include "ingestor/extract_by_kind.h"
#include "ingestor/format_detector.h"
#include "platform/files.h"
#include "support/sections.h"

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
        Extraction const document = extract_by_kind(kind, bytes, path, false);
        if (!document) {
            std::cout << "error: " << document.error().message << "\n";
            continue;
        }
        for (std::string const& title : document->titles)
            std::cout << "title: " << title << "\n";
        for (ExtractedSection const& section : document->sections)
            std::cout << describe(section) << section.text << "\n";
        for (std::string const& warning : document->warnings)
            std::cout << "warning: " << warning << "\n";
    }
}
