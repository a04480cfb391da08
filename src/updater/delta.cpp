#include "updater/delta.h"

#include <fmt/format.h>
#include <memory>
#include <zstd.h>

namespace vembra::updater {

// Where the parts of a patch begin. Numbers have eight bytes, the lowest first.
constexpr std::string_view MAGIC = "VZBD1";
constexpr size_t TARGET_LENGTH_AT = 5;
constexpr size_t PREFIX_LENGTH_AT = 13;
constexpr size_t LITERAL_LENGTH_AT = 21;
constexpr size_t SUFFIX_BEGIN_AT = 29;
constexpr size_t SUFFIX_LENGTH_AT = 37;
constexpr size_t LITERALS_AT = 45;

static Failure refuse(std::string message)
{
    return fail(ErrorCode::Unreadable, std::move(message));
}

static uint64_t read_number(ByteView patch, size_t at)
{
    uint64_t value = 0;
    for (size_t index = 8; index-- > 0;)
        value = value << 8 | patch[at + index];
    return value;
}

static Result<Bytes> decompress(ByteView compressed)
{
    std::unique_ptr<ZSTD_DCtx, decltype(&ZSTD_freeDCtx)> const decoder(ZSTD_createDCtx(), ZSTD_freeDCtx);
    if (!decoder)
        return refuse("zstd delta decoder init failed: out of memory");
    Bytes result;
    Bytes piece(ZSTD_DStreamOutSize());
    ZSTD_inBuffer input {compressed.data(), compressed.size(), 0};
    size_t expected = 0; // what the decoder still waits for; 0 at the end of its stream
    while (true) {
        ZSTD_outBuffer output {piece.data(), piece.size(), 0};
        expected = ZSTD_decompressStream(decoder.get(), &output, &input);
        if (ZSTD_isError(expected))
            return refuse(fmt::format("zstd delta decompress failed: {}", ZSTD_getErrorName(expected)));
        if (result.size() + output.pos > MOST_UPDATE_BYTES)
            return refuse("Delta patch exceeds maximum allowed uncompressed size");
        result.insert(result.end(), piece.begin(), piece.begin() + ptrdiff_t(output.pos));
        if (input.pos == input.size && output.pos < output.size)
            break;
    }
    if (expected != 0)
        return refuse("zstd delta decompress failed: it ends early");
    return result;
}

Result<Bytes> apply_delta(ByteView program, ByteView compressed)
{
    Bytes const patch = TRY(decompress(compressed));
    if (patch.size() < LITERALS_AT || !text_of(patch).starts_with(MAGIC))
        return refuse("Invalid zstd-bsdiff-v1 delta header");
    uint64_t const target = read_number(patch, TARGET_LENGTH_AT);
    if (target > MOST_UPDATE_BYTES)
        return refuse("Target binary size in delta header exceeds safety bound");

    // Each length is compared with what is left, so that no sum overflows.
    auto const is_within = [](uint64_t begin, uint64_t length, uint64_t size) {
        return begin <= size && length <= size - begin;
    };
    uint64_t const prefix = read_number(patch, PREFIX_LENGTH_AT);
    uint64_t const literals = read_number(patch, LITERAL_LENGTH_AT);
    uint64_t const suffix_begin = read_number(patch, SUFFIX_BEGIN_AT);
    uint64_t const suffix = read_number(patch, SUFFIX_LENGTH_AT);
    if (!is_within(0, prefix, program.size()) || !is_within(suffix_begin, suffix, program.size())
        || !is_within(LITERALS_AT, literals, patch.size()))
        return refuse("Delta patch offsets exceed input bounds");
    if (prefix + literals + suffix != target)
        return refuse("Delta reconstructed length does not match header");

    Bytes result;
    result.reserve(target);
    for (ByteView const part :
        {program.first(prefix), ByteView(patch).subspan(LITERALS_AT, literals), program.subspan(suffix_begin, suffix)})
        result.insert(result.end(), part.begin(), part.end());
    return result;
}

} // namespace vembra::updater
