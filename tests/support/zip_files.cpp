#include "support/zip_files.h"

#include <cstdlib>
#include <zip.h>

namespace vembra::test {

Bytes make_zip(std::vector<std::pair<std::string, std::string>> const& entries)
{
    zip_error_t error;
    zip_error_init(&error);
    zip_source_t* target = zip_source_buffer_create(nullptr, 0, 0, &error);
    zip_source_keep(target);
    zip_t* archive = zip_open_from_source(target, ZIP_TRUNCATE, &error);
    for (auto const& [name, content] : entries) {
        zip_source_t* source = zip_source_buffer(archive, content.data(), content.size(), 0);
        if (zip_file_add(archive, name.c_str(), source, ZIP_FL_ENC_UTF_8) < 0)
            std::abort();
    }
    if (zip_close(archive) != 0)
        std::abort();
    zip_stat_t written;
    zip_source_stat(target, &written);
    Bytes bytes(written.size);
    zip_source_open(target);
    zip_source_read(target, bytes.data(), bytes.size());
    zip_source_close(target);
    zip_source_free(target);
    return bytes;
}

} // namespace vembra::test
