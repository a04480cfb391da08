#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace vembra::rules {

// What the words say by which texts tell of a secret.
enum class SecretKind : uint8_t {
    Password,
    Pass, // words that mean other things as well
    Secret, // of programs
    Key, // mostly something else
    Signature, // of an address
    Codes, // that open an account again, in groups
    Phrase, // of words that open a wallet again
    Pin,
    Code, // and other words for what opens a door
    Login, // says who signs in, or where
    SignIn, // and what is done to get in again
    Account, // or a machine that asks who it is
    Lock, // and other things that are opened by a code
    Question, // which somebody answers to sign in again
    Answer, // what such questions ask for
};
// Where a word counts: also within others, also at their end, or only as a whole one, which "db_pw" and "dbPw" have,
// too.
enum class Within : uint8_t { Words, Ends, Names };

struct SecretName {
    std::string_view text; // in small letters
    SecretKind kind;
    Within within;
};
std::span<SecretName const> secret_names();

// Codes that everybody may know: of errors, towns, products.
constexpr std::string_view PUBLIC_CODES[] = {"exit", "error", "area", "zip", "postal", "post", "country", "order",
    "article", "artikel", "product", "produto", "producto", "promo", "discount", "status", "return", "fare", "stop",
    "bar", "qr", "sort", "source", "key", "gpio", "char", "color", "colour", "couleur", "colore", "kleur", "färg",
    "dress", "postleit", "vor", "länder", "fehler", "rabatt", "gutschein", "errore", "erreur", "buku", "type", "op",
    "http", "response", "result", "version", "farb", "tuote", "artikla", "barras", "barre", "erro", "reason", "scan",
    "machine", "branch", "language", "byte", "event", "สินค้า", "ไปรษณีย์", "المنتج", "البريدي", "المنطقة", "الخطأ"};

bool is_public_code(std::string_view word);

} // namespace vembra::rules
