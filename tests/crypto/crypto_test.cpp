#include "crypto/aead.h"
#include "crypto/hash.h"
#include "crypto/hpke.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::crypto;

// Published test vectors: a mistake here would only show when another program reads the data.
TEST(Hash, gives_the_published_digests)
{
    EXPECT_EQ(blake3_hex({}), "af1349b9f5f9a1a6a0404dea36dcc9499bcb25c9adc112b7cc9a93cae41f3262");
    uint8_t const zero = 0;
    EXPECT_EQ(
        hex_encode(Blake3::keyed(bytes_of("whats the Elvish word for friend")).update(ByteView(&zero, 1)).finish()),
        "6d7878dfff2f485635d39013278ae14f1454b8c0a3a2d34bc1ab38228a80c95b");
    EXPECT_EQ(hex_encode(derive_key("BLAKE3 2019-12-27 16:29:52 test vectors context", ByteView(&zero, 1)).view()),
        "b3e2e340a117a499c6cf2398a19ee0d29cca2bb7404c73063382693bf66cb06c");
    EXPECT_EQ(hex_encode(sha256(bytes_of("abc"))), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

// RFC 8439, 2.8.2
TEST(Aead, opens_the_published_frame)
{
    Bytes const key = *hex_decode("808182838485868788898a8b8c8d8e8f909192939495969798999a9b9c9d9e9f");
    Bytes const data = *hex_decode("50515253c0c1c2c3c4c5c6c7");
    Bytes const frame = *hex_decode("070000004041424344454647"
                                    "d31a8d34648e60db7b86afbc53ef7ec2a4aded51296e08fea9e2b5a736ee62d6"
                                    "3dbea45e8ca9671282fafb69da92728b1a71de0a9e060b2905d6a5b67ecd3b36"
                                    "92ddbd7f2d778b8c9803aee328091b58fab324e4fad675945585808b4831d7bc"
                                    "3ff4def08e4b7a9de576d26586cec64b6116"
                                    "1ae10b594f09e26a7e902ecbd0600691");
    Bytes const plain = decrypt_aead_frame(key, frame, data).value();
    EXPECT_EQ(text_of(plain).substr(0, 37), "Ladies and Gentlemen of the class of ");
}

TEST(Aead, opens_only_what_was_sealed_with_the_same_key_and_data)
{
    SecretBytes const key = SecretBytes::random(32);
    Bytes const frame = aead_seal_with_aad(key.view(), bytes_of("secret"), bytes_of("row")).value();
    EXPECT_EQ(text_of(decrypt_aead_frame(key.view(), frame, bytes_of("row")).value()), "secret");
    EXPECT_NE(aead_seal_with_aad(key.view(), bytes_of("secret"), bytes_of("row")).value(), frame);

    Bytes changed = frame;
    changed[13] ^= 1;
    std::string const mismatch =
        "ChaCha20-Poly1305 authentication tag or AAD mismatch (DEK rotated, shredded, or row tampered)";
    EXPECT_EQ(decrypt_aead_frame(key.view(), changed, bytes_of("row")).error().message, mismatch);
    EXPECT_EQ(decrypt_aead_frame(key.view(), frame, bytes_of("other")).error().message, mismatch);
    EXPECT_EQ(decrypt_aead_frame(SecretBytes::random(32).view(), frame, bytes_of("row")).error().message, mismatch);
    EXPECT_EQ(decrypt_aead_frame(key.view(), ByteView(frame).first(27), bytes_of("row")).error().message,
        "Ciphertext frame shorter than 28-byte minimum");
}

// RFC 9180, A.2.1
TEST(Hpke, opens_the_published_message)
{
    Bytes const key = *hex_decode("8057991eef8f1f1af18f4a9491d16a1ce333f695d4db8e38da75975c4478e0fb");
    Bytes const info = *hex_decode("4f6465206f6e2061204772656369616e2055726e");
    Bytes const message = *hex_decode("1afa08d3dec047a643885163f1180476fa7ddb54c6a8029ea33f95796bf2ac4a"
                                      "1c5250d8034ec2b784ba2cfd69dbdb8af406cfe3ff938e131f0def8c8b60b4db"
                                      "21993c62ce81883d2dd1b51a28");
    EXPECT_EQ(
        text_of(hpke_open(key, info, bytes_of("Count-0"), message).value().view()), "Beauty is truth, truth beauty");
}

TEST(Hpke, opens_for_its_recipient_and_purpose_only)
{
    SecretBytes const key = SecretBytes::random(X25519_KEY_SIZE);
    Bytes const message =
        hpke_seal(x25519_public_key(key.view()).value(), bytes_of("lease"), bytes_of("acme"), bytes_of("key")).value();
    EXPECT_EQ(text_of(hpke_open(key.view(), bytes_of("lease"), bytes_of("acme"), message).value().view()), "key");
    EXPECT_FALSE(hpke_open(SecretBytes::random(32).view(), bytes_of("lease"), bytes_of("acme"), message));
    EXPECT_FALSE(hpke_open(key.view(), bytes_of("other"), bytes_of("acme"), message));
    EXPECT_FALSE(hpke_open(key.view(), bytes_of("lease"), bytes_of("other"), message));
    EXPECT_EQ(hpke_open(key.view(), {}, {}, ByteView(message).first(47)).error().message, "HPKE payload too short");
    EXPECT_FALSE(hpke_open(key.view(), {}, {}, Bytes(60))) << "a key that everybody shares a secret with";
}
