#include "formats/pdf/filters.h"

#include "formats/inflate.h"
#include "formats/pdf/syntax.h"

#include <algorithm>
#include <cstdlib>
#include <fmt/format.h>
#include <zlib.h>

namespace vembra::formats::pdf {

static Failure over_cap(std::string_view filter, size_t cap)
{
    return fail(
        ErrorCode::TooLarge, fmt::format("PDF {} stream exceeded decompressed byte cap ({} bytes)", filter, cap));
}

// Some writers leave the zlib header away. Of a damaged stream, what came before the damage is still good.
static Result<std::string> decode_flate(ByteView raw, size_t cap)
{
    Inflated inflated = inflate_some(raw, Deflate::WithHeader, cap);
    if (inflated.result == Z_DATA_ERROR && inflated.bytes.empty())
        inflated = inflate_some(raw, Deflate::Raw, cap);
    if (inflated.bytes.size() > cap)
        return over_cap("FlateDecode", cap);
    if (inflated.result < 0 && inflated.bytes.empty() && !raw.empty())
        return fail(fmt::format("PDF FlateDecode decompression failed: {}", zError(inflated.result)));
    return std::move(inflated.bytes);
}

static Result<std::string> decode_lzw(ByteView raw, bool early_change, size_t cap)
{
    constexpr int CLEAR = 256, END = 257, MOST = 4096;
    // Each entry is the text at `start` of what was written so far, so the table needs no texts of its own.
    struct Entry {
        uint32_t start;
        uint32_t length;
    };
    std::vector<Entry> entries(MOST);
    std::string bytes;
    int next = 258, width = 9;
    Entry previous {};
    uint32_t window = 0;
    int held = 0;
    for (size_t at = 0; at < raw.size();) {
        while (held < width && at < raw.size()) {
            window = window << 8 | raw[at++];
            held += 8;
        }
        if (held < width)
            break;
        int const code = int(window >> (held - width)) & ((1 << width) - 1);
        held -= width;
        if (code == END)
            break;
        if (code == CLEAR) {
            next = 258;
            width = 9;
            previous = {};
            continue;
        }
        // A new entry is the text before and the first byte of this one, which will stand next to each other.
        if (previous.length && next < MOST)
            entries[size_t(next++)] = {previous.start, previous.length + 1};
        auto const start = uint32_t(bytes.size());
        if (code < 256) {
            bytes += char(code);
        } else if (code < next) {
            Entry const entry = entries[size_t(code)];
            for (uint32_t i = 0; i < entry.length; ++i)
                bytes += bytes[entry.start + i];
        } else {
            break;
        }
        if (bytes.size() > cap)
            return over_cap("LZWDecode", cap);
        previous = {start, uint32_t(bytes.size()) - start};
        int const reached = next + (early_change ? 1 : 0);
        width = reached >= 2048 ? 12 : reached >= 1024 ? 11 : reached >= 512 ? 10 : 9;
    }
    return bytes;
}

static Result<std::string> decode_run_length(ByteView raw, size_t cap)
{
    std::string bytes;
    for (size_t at = 0; at < raw.size() && raw[at] != 128;) {
        size_t const length = raw[at++];
        if (length < 128) {
            size_t const count = std::min(length + 1, raw.size() - at);
            bytes.append(text_of(raw.subspan(at, count)));
            at += count;
        } else if (at < raw.size()) {
            bytes.append(257 - length, char(raw[at++]));
        }
        if (bytes.size() > cap)
            return over_cap("RunLengthDecode", cap);
    }
    return bytes;
}

static std::string decode_ascii_hex(ByteView raw)
{
    std::string bytes;
    append_hex(text_of(raw), bytes);
    return bytes;
}

static std::string decode_ascii85(ByteView raw)
{
    std::string bytes;
    uint32_t group = 0;
    int count = 0;
    auto flush = [&](int digits) {
        for (int i = 0; i < digits - 1; ++i)
            bytes += char(group >> (24 - 8 * i));
        group = 0;
        count = 0;
    };
    for (uint8_t byte : raw) {
        if (byte == '~')
            break;
        if (byte == 'z' && count == 0)
            bytes.append(4, '\0');
        if (byte < '!' || byte > 'u')
            continue;
        group = group * 85 + (byte - '!');
        if (++count == 5)
            flush(5);
    }
    if (count > 1) {
        int const digits = count;
        for (; count < 5; ++count)
            group = group * 85 + 84;
        flush(digits);
    }
    return bytes;
}

static uint8_t paeth(int left, int above, int corner)
{
    int const guess = left + above - corner;
    int const to_left = std::abs(guess - left), to_above = std::abs(guess - above),
              to_corner = std::abs(guess - corner);
    return uint8_t(to_left <= to_above && to_left <= to_corner ? left : to_above <= to_corner ? above : corner);
}

// PNG's row filters: each row starts with the number of the one that it uses.
static std::string undo_png_rows(std::string_view rows, size_t row_size, size_t pixel_size)
{
    std::string bytes;
    bytes.reserve(rows.size());
    std::vector<uint8_t> above(row_size), row(row_size);
    for (size_t at = 0; at + 1 < rows.size(); at += row_size + 1) {
        char const filter = rows[at];
        size_t const count = std::min(row_size, rows.size() - at - 1);
        for (size_t i = 0; i < count; ++i) {
            auto const value = uint8_t(rows[at + 1 + i]);
            uint8_t const left = i >= pixel_size ? row[i - pixel_size] : 0;
            uint8_t const corner = i >= pixel_size ? above[i - pixel_size] : 0;
            uint8_t const guess = filter == 1 ? left
                : filter == 2                 ? above[i]
                : filter == 3                 ? uint8_t((left + above[i]) / 2)
                : filter == 4                 ? paeth(left, above[i], corner)
                                              : 0;
            row[i] = uint8_t(value + guess);
        }
        bytes.append(reinterpret_cast<char const*>(row.data()), count);
        std::swap(row, above);
    }
    return bytes;
}

static Result<std::string> undo_predictor(std::string bytes, Filter const& filter)
{
    if (filter.predictor <= 1)
        return bytes;
    constexpr int MOST_COLUMNS = 1 << 24;
    if (filter.colors < 1 || filter.colors > 64 || filter.bits < 1 || filter.bits > 16 || filter.columns < 1
        || filter.columns > MOST_COLUMNS)
        return fail("PDF stream decompression failed: unusable predictor");
    size_t const pixel_bits = size_t(filter.colors) * size_t(filter.bits);
    size_t const row_size = (pixel_bits * size_t(filter.columns) + 7) / 8;
    if (filter.predictor >= 10)
        return undo_png_rows(bytes, row_size, std::max<size_t>(1, pixel_bits / 8));
    if (filter.bits != 8)
        return fail("PDF stream decompression failed: unusable predictor");
    for (size_t row = 0; row < bytes.size(); row += row_size) {
        for (size_t i = row + size_t(filter.colors); i < std::min(bytes.size(), row + row_size); ++i)
            bytes[i] = char(bytes[i] + bytes[i - size_t(filter.colors)]);
    }
    return bytes;
}

static Result<std::string> decode_filter(ByteView raw, Filter const& filter, size_t cap)
{
    std::string_view const name = filter.name;
    if (name == "FlateDecode" || name == "Fl")
        return undo_predictor(TRY(decode_flate(raw, cap)), filter);
    if (name == "LZWDecode" || name == "LZW")
        return undo_predictor(TRY(decode_lzw(raw, filter.early_change, cap)), filter);
    if (name == "RunLengthDecode" || name == "RL")
        return decode_run_length(raw, cap);
    if (name == "ASCIIHexDecode" || name == "AHx")
        return decode_ascii_hex(raw);
    if (name == "ASCII85Decode" || name == "A85")
        return decode_ascii85(raw);
    if (name == "Crypt") // the object reader has decrypted it already
        return std::string(text_of(raw));
    return fail(fmt::format("PDF stream decompression failed: no text behind the filter {}", name));
}

Result<std::string> decode_filters(ByteView raw, std::vector<Filter> const& filters, size_t cap)
{
    if (raw.size() > cap)
        return fail(
            ErrorCode::TooLarge, fmt::format("PDF stream length ({} bytes) exceeds cap ({} bytes)", raw.size(), cap));
    if (filters.empty())
        return std::string(text_of(raw));
    std::string bytes = TRY(decode_filter(raw, filters[0], cap));
    for (size_t i = 1; i < filters.size(); ++i)
        bytes = TRY(decode_filter(bytes_of(bytes), filters[i], cap));
    return bytes;
}

} // namespace vembra::formats::pdf
