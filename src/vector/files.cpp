#include "vector/files.h"

#include "crypto/hash.h"
#include "crypto/labels.h"

namespace vembra::vector {

std::string embedded_text_digest(std::string_view text)
{
    return hex_encode(crypto::Blake3().update(crypto::labels::EMBEDDED_TEXT).update(text).finish());
}

} // namespace vembra::vector
