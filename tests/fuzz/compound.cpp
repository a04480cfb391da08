#include "formats/compound_file.h"

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size)
{
    if (auto const file = vembra::formats::CompoundFile::open({data, size})) {
        for (auto const& entry : file->entries())
            file->read_compound_stream(entry);
    }
    return 0;
}
