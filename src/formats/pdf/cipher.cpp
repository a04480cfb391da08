#include "formats/pdf/cipher.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <openssl/evp.h>

namespace vembra::formats::pdf {

using namespace std::string_view_literals;

static std::string digest(EVP_MD const* method, std::string_view bytes)
{
    std::string result(size_t(EVP_MD_get_size(method)), '\0');
    EVP_Digest(bytes.data(), bytes.size(), reinterpret_cast<uint8_t*>(result.data()), nullptr, method, nullptr);
    return result;
}

// OpenSSL keeps this outdated cipher in a module that may not be installed.
static std::string rc4(std::string_view key, std::string_view bytes)
{
    std::array<uint8_t, 256> state;
    std::iota(state.begin(), state.end(), 0);
    for (size_t i = 0, j = 0; i < 256; ++i) {
        j = (j + state[i] + uint8_t(key[i % key.size()])) & 255;
        std::swap(state[i], state[j]);
    }
    std::string result(bytes);
    uint8_t i = 0, j = 0;
    for (char& byte : result) {
        j = uint8_t(j + state[++i]);
        std::swap(state[i], state[j]);
        byte = char(uint8_t(byte) ^ state[uint8_t(state[i] + state[j])]);
    }
    return result;
}

// Cipher block chaining without padding, of whole blocks.
static std::string aes(std::string_view key, std::string_view start, std::string_view bytes, bool encrypt)
{
    std::string result(bytes.size() / 16 * 16 + 16, '\0');
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    auto const data = [](std::string_view text) { return reinterpret_cast<uint8_t const*>(text.data()); };
    int length = 0;
    EVP_CipherInit_ex(
        context, key.size() == 32 ? EVP_aes_256_cbc() : EVP_aes_128_cbc(), nullptr, data(key), data(start), encrypt);
    EVP_CIPHER_CTX_set_padding(context, 0);
    EVP_CipherUpdate(
        context, reinterpret_cast<uint8_t*>(result.data()), &length, data(bytes), int(bytes.size() / 16 * 16));
    EVP_CIPHER_CTX_free(context);
    result.resize(size_t(length));
    return result;
}

constexpr std::string_view NO_START("\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 16);

// The hash of revision 6: rounds of encryption whose number depends on what comes out.
static std::string hardened_hash(std::string_view salt)
{
    std::string key = digest(EVP_sha256(), salt);
    for (int round = 0;; ++round) {
        std::string repeated;
        for (int i = 0; i < 64; ++i)
            repeated += key;
        std::string const encrypted =
            aes(std::string_view(key).substr(0, 16), std::string_view(key).substr(16, 16), repeated, true);
        int const sum = std::accumulate(
            encrypted.begin(), encrypted.begin() + 16, 0, [](int all, char byte) { return all + uint8_t(byte); });
        key = digest(sum % 3 == 0 ? EVP_sha256() : sum % 3 == 1 ? EVP_sha384() : EVP_sha512(), encrypted);
        if (round >= 63 && uint8_t(encrypted.back()) <= round - 31)
            return key.substr(0, 32);
    }
}

static std::string entry(Object const& dictionary, std::string_view name)
{
    return std::string(dictionary.at(name).string().value_or(""));
}

// The key of the newer ways, which stands in the document, encrypted under the password.
static std::string open_new_key(Object const& encryption, int64_t revision)
{
    std::string const user = entry(encryption, "U");
    if (user.size() < 48)
        return {};
    auto hash = [&](std::string_view salt) { return revision >= 6 ? hardened_hash(salt) : digest(EVP_sha256(), salt); };
    if (hash(std::string_view(user).substr(32, 8)) != user.substr(0, 32))
        return {};
    return aes(hash(std::string_view(user).substr(40, 8)), NO_START, entry(encryption, "UE").substr(0, 32), false);
}

// The key of the older ways, which is made from the password.
static std::string make_old_key(Object const& encryption, int64_t revision, size_t size, std::string_view document_id)
{
    constexpr std::string_view PADDING = "\x28\xBF\x4E\x5E\x4E\x75\x8A\x41\x64\x00\x4E\x56\xFF\xFA\x01\x08"
                                         "\x2E\x2E\x00\xB6\xD0\x68\x3E\x80\x2F\x0C\xA9\xFE\x64\x53\x69\x7A"sv;
    auto const permissions = uint32_t(encryption.at("P").integer().value_or(0));
    std::string known = std::string(PADDING) + entry(encryption, "O").substr(0, 32);
    for (int shift = 0; shift < 32; shift += 8)
        known += char(permissions >> shift);
    known += document_id;
    if (revision >= 4 && encryption.at("EncryptMetadata").is_false())
        known += "\xff\xff\xff\xff";
    std::string key = digest(EVP_md5(), known).substr(0, size);
    for (int round = 0; revision >= 3 && round < 50; ++round)
        key = digest(EVP_md5(), key).substr(0, size);

    std::string check =
        revision >= 3 ? digest(EVP_md5(), std::string(PADDING) + std::string(document_id)) : std::string(PADDING);
    for (int round = 0; round < (revision >= 3 ? 20 : 1); ++round) {
        std::string changed = key;
        for (char& byte : changed)
            byte = char(byte ^ round);
        check = rc4(changed, check);
    }
    return entry(encryption, "U").starts_with(check) ? key : std::string();
}

std::unique_ptr<Cipher const> Cipher::open(Object const& encryption, std::string_view document_id)
{
    int64_t const version = encryption.at("V").integer().value_or(0);
    int64_t const revision = encryption.at("R").integer().value_or(2);
    if (encryption.at("Filter").name() != "Standard" || version < 1 || version > 5)
        return nullptr;
    std::unique_ptr<Cipher> cipher(new Cipher);
    cipher->m_has_one_key = version == 5;
    int64_t const bits = version == 1 ? 40 : version == 4 ? 128 : encryption.at("Length").integer().value_or(40);
    cipher->m_key = version == 5
        ? open_new_key(encryption, revision)
        : make_old_key(encryption, revision, size_t(std::clamp<int64_t>(bits / 8, 5, 16)), document_id);
    if (cipher->m_key.empty())
        return nullptr;
    if (version >= 4) {
        auto method = [&](std::string_view use) {
            std::string_view const name = encryption.at("CF").at(encryption.at(use).name()).at("CFM").name();
            return name == "V2" ? Method::Rc4 : name == "AESV2" || name == "AESV3" ? Method::Aes : Method::None;
        };
        cipher->m_strings = method("StrF");
        cipher->m_streams = method("StmF");
    }
    return cipher;
}

std::string Cipher::decrypt(std::string_view bytes, ObjectId id, Method method) const
{
    if (method == Method::None)
        return std::string(bytes);
    std::string key = m_key;
    if (!m_has_one_key) {
        for (int shift : {0, 8, 16})
            key += char(id.number >> shift);
        key += char(id.generation);
        key += char(id.generation >> 8);
        key += method == Method::Aes ? "sAlT" : "";
        key = digest(EVP_md5(), key).substr(0, std::min<size_t>(m_key.size() + 5, 16));
    }
    if (method == Method::Rc4)
        return rc4(key, bytes);
    if (bytes.size() < 32 || (key.size() != 16 && key.size() != 32))
        return {};
    std::string decrypted = aes(key, bytes.substr(0, 16), bytes.substr(16), false);
    // The last byte tells how many there are too many.
    size_t const padding = decrypted.empty() ? 0 : uint8_t(decrypted.back());
    if (padding <= 16 && padding <= decrypted.size())
        decrypted.resize(decrypted.size() - padding);
    return decrypted;
}

std::string Cipher::decrypt_string(std::string_view bytes, ObjectId id) const
{
    return decrypt(bytes, id, m_strings);
}
std::string Cipher::decrypt_stream(std::string_view bytes, ObjectId id) const
{
    return decrypt(bytes, id, m_streams);
}

} // namespace vembra::formats::pdf
