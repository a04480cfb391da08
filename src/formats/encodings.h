#pragma once

#include "formats/text_decoding.h"

#include <optional>

// The decoders under formats/text_decoding.h.
namespace vembra::formats {

struct Decoded {
    std::string text;
    bool had_errors = false; // a malformed sequence became U+FFFD
};
enum class Tail { Replace, Ignore }; // what happens to a sequence that the end of the bytes cuts off

// Takes the name at its word: no byte-order mark is looked for.
Decoded decode(ByteView, NamedEncoding const&, Tail = Tail::Replace);
std::string_view name_of(NamedEncoding const&); // a constant of the program

// Text that begins with a byte-order mark; nothing when there is none.
std::optional<DecodedText> decode_marked_text(ByteView);

} // namespace vembra::formats
