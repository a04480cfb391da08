#pragma once

#include "formats/pdf/object.h"

#include <memory>
#include <string>
#include <string_view>

namespace vembra::formats::pdf {

// Opens what an encrypted document holds, with the empty password that nearly all of them have that need none.
class Cipher {
public:
    // Nothing when the document needs a password or another way of decryption. `document_id` is the first identifier in
    // the file's trailer.
    static std::unique_ptr<Cipher const> open(Object const& encryption, std::string_view document_id);

    std::string decrypt_string(std::string_view, ObjectId) const;
    std::string decrypt_stream(std::string_view, ObjectId) const;

private:
    enum class Method { None, Rc4, Aes };
    Cipher() = default;
    std::string decrypt(std::string_view, ObjectId, Method) const;

    std::string m_key;
    bool m_has_one_key = false; // for all objects; older ways make one for each
    Method m_strings = Method::Rc4;
    Method m_streams = Method::Rc4;
};

} // namespace vembra::formats::pdf
