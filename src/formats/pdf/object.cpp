#include "formats/pdf/object.h"

#include "formats/pdf/cipher.h"
#include "formats/pdf/syntax.h"

#include <algorithm>
#include <cmath>

namespace vembra::formats::pdf {

Object const& Object::null()
{
    static Object const none;
    return none;
}

std::optional<int64_t> Object::integer() const
{
    constexpr double LARGEST = 1e15;
    bool const fits = m_kind == Kind::Integer && std::fabs(m_number) < LARGEST;
    return fits ? std::optional(int64_t(m_number)) : std::nullopt;
}

std::optional<double> Object::number() const
{
    return m_kind == Kind::Integer || m_kind == Kind::Real ? std::optional(m_number) : std::nullopt;
}

std::string_view Object::name() const
{
    return m_kind == Kind::Name ? m_text : std::string_view();
}
std::optional<std::string_view> Object::string() const
{
    return m_kind == Kind::String ? std::optional(m_text) : std::nullopt;
}
std::optional<ObjectId> Object::reference() const
{
    return m_kind == Kind::Reference ? std::optional(m_reference) : std::nullopt;
}
std::optional<ObjectId> Object::stream() const
{
    return m_kind == Kind::Stream ? std::optional(m_source->id) : std::nullopt;
}

Object::Array const& Object::elements() const
{
    return parsed().elements;
}
Object::Dictionary const& Object::entries() const
{
    return parsed().entries;
}

Object const& Object::at(std::string_view key) const
{
    for (auto const& [name, value] : entries()) {
        if (name == key)
            return value;
    }
    return null();
}

// The end of an array or dictionary that begins at `at`. Nested ones are counted, not followed: a hostile file has more
// of them than any stack has room for.
static void skip_composite(std::string_view text, size_t& at)
{
    size_t open = 0;
    do {
        char const c = text[at];
        bool const is_double = text.substr(at, 2) == "<<" || text.substr(at, 2) == ">>";
        if (c == '(') {
            size_t strings = 1;
            for (++at; at < text.size() && strings > 0; ++at) {
                if (text[at] == '\\')
                    ++at;
                else if (text[at] == '(' || text[at] == ')')
                    strings += text[at] == '(' ? 1 : size_t(-1);
            }
        } else if (c == '%') {
            skip_space(text, at);
        } else if (c == '<' && !is_double) {
            at = std::min(text.find('>', at), text.size() - 1) + 1;
        } else if (c == 'e' && text.substr(at, 6) == "endobj") {
            return;
        } else {
            open += c == '[' || c == '<';
            open -= (c == ']' || (c == '>' && is_double)) && open > 0;
            at += is_double ? 2 : 1;
        }
    } while (open > 0 && at < text.size());
    at = std::min(at, text.size());
}

// "12 0 R" begins like a number.
Object Object::parse_number(std::string_view text, size_t& at)
{
    Object object;
    size_t end = at;
    auto const number = read_digits(text, end);
    if (number && *number <= INT32_MAX && end < text.size() && is_space(text[end])) {
        skip_space(text, end);
        auto const generation = read_digits(text, end);
        skip_space(text, end);
        if (generation && *generation <= UINT16_MAX && end < text.size() && text[end] == 'R'
            && (end + 1 == text.size() || !is_regular(text[end + 1]))) {
            object.m_kind = Kind::Reference;
            object.m_reference = {int(*number), int(*generation)};
            at = end + 1;
            return object;
        }
    }
    Number const read = read_number(text, at);
    object.m_kind = read.is_whole ? Kind::Integer : Kind::Real;
    object.m_number = read.value;
    return object;
}

// `text` looks into the file or into `owned`, which then has to be kept.
void Object::set_text(std::string_view text, std::string& owned)
{
    m_text = text;
    if (owned.empty())
        return;
    m_parsed = std::make_shared<Parsed>();
    m_parsed->text = std::move(owned);
    m_text = m_parsed->text;
}

Object Object::parse_string(std::string_view text, size_t& at, Source const& source)
{
    Object object;
    object.m_kind = Kind::String;
    std::string owned;
    std::string_view const string = text[at] == '(' ? read_string(text, at, owned) : read_hex_string(text, at, owned);
    if (source.reading->cipher && !source.is_plain && !string.empty()) {
        std::string decrypted = source.reading->cipher->decrypt_string(string, source.id);
        object.set_text(decrypted, decrypted);
    } else {
        object.set_text(string, owned);
    }
    return object;
}

Object Object::parse(std::string_view text, size_t& at, Source const& source)
{
    skip_space(text, at);
    Object object;
    if (at >= text.size() || source.reading->room == 0) {
        at = text.size();
        return object;
    }
    --source.reading->room;
    char const c = text[at];
    if (begins_number(c))
        return parse_number(text, at);
    if (c == '(' || (c == '<' && text.substr(at, 2) != "<<"))
        return parse_string(text, at, source);
    if (c == '/') {
        std::string owned;
        object.m_kind = Kind::Name;
        object.set_text(read_name(text, at, owned), owned);
    } else if (c == '[' || c == '<') {
        size_t const start = at;
        skip_composite(text, at);
        object.m_kind = c == '[' ? Kind::Array : Kind::Dictionary;
        object.m_text = text.substr(start, at - start);
        object.m_source = &source;
    } else if (is_regular(c)) {
        size_t const start = at;
        while (at < text.size() && is_regular(text[at]))
            ++at;
        std::string_view const word = text.substr(start, at - start);
        if (word == "true" || word == "false") {
            object.m_kind = Kind::Boolean;
            object.m_number = word == "true";
        }
    } else {
        ++at;
    }
    return object;
}

Object::Parsed const& Object::parsed() const
{
    static Parsed const none;
    bool const is_array = m_kind == Kind::Array;
    if (!is_array && m_kind != Kind::Dictionary && m_kind != Kind::Stream)
        return none;
    if (m_parsed)
        return *m_parsed;
    m_parsed = std::make_shared<Parsed>();
    std::string_view inside = m_text.substr(is_array ? 1 : 2);
    if (inside.ends_with(is_array ? "]" : ">>"))
        inside.remove_suffix(is_array ? 1 : 2);
    for (size_t at = 0; skip_space(inside, at), at < inside.size();) {
        if (is_array) {
            m_parsed->elements.push_back(parse(inside, at, *m_source));
            continue;
        }
        Object const key = parse(inside, at, *m_source);
        if (key.m_kind == Kind::Name)
            m_parsed->entries.emplace_back(key.m_text, parse(inside, at, *m_source));
    }
    return *m_parsed;
}

} // namespace vembra::formats::pdf
