#include "formats/zip.h"
#include "ingestor/format_detector.h"

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size)
{
    vembra::ByteView const bytes(data, size);
    (void)vembra::ingestor::format_detector::detect_format(bytes, "zip");
    if (auto archive = vembra::formats::ZipArchive::open(bytes)) {
        for (std::string const& name : archive->names())
            (void)archive->read_zip_entry(name);
    }
    return 0;
}
