#include "formats/inflate.h"

#include <algorithm>
#include <zlib.h>

namespace vembra::formats {

Inflated inflate_some(ByteView raw, Deflate form, size_t cap)
{
    z_stream stream {};
    if (inflateInit2(&stream, form == Deflate::Raw ? -MAX_WBITS : MAX_WBITS) != Z_OK)
        return {"", Z_MEM_ERROR};
    stream.next_in = const_cast<Bytef*>(raw.data());
    stream.avail_in = uInt(std::min<size_t>(raw.size(), UINT32_MAX));
    Inflated inflated;
    size_t filled = 0;
    while (inflated.result == Z_OK && filled <= cap) {
        size_t const room = std::min(cap + 1, std::max<size_t>({4096, raw.size() * 4, filled * 2}));
        inflated.bytes.resize(room);
        stream.next_out = reinterpret_cast<Bytef*>(inflated.bytes.data()) + filled;
        stream.avail_out = uInt(room - filled);
        inflated.result = inflate(&stream, Z_NO_FLUSH);
        filled = room - stream.avail_out;
    }
    inflateEnd(&stream);
    inflated.bytes.resize(filled);
    return inflated;
}

} // namespace vembra::formats
