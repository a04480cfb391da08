#include "formats/pdf_object.h"

namespace vembra::formats::pdf {

Object const& Object::null()
{
    static Object const none;
    return none;
}

std::optional<int64_t> Object::integer() const
{
    auto const* value = std::get_if<int64_t>(&m_value);
    return value ? std::optional(*value) : std::nullopt;
}

std::optional<double> Object::number() const
{
    if (auto const* whole = std::get_if<int64_t>(&m_value))
        return double(*whole);
    auto const* value = std::get_if<double>(&m_value);
    return value ? std::optional(*value) : std::nullopt;
}

std::string_view Object::name() const
{
    auto const* value = std::get_if<Name>(&m_value);
    return value ? std::string_view(value->text) : std::string_view();
}

std::optional<std::string_view> Object::string() const
{
    auto const* value = std::get_if<std::string>(&m_value);
    return value ? std::optional<std::string_view>(*value) : std::nullopt;
}

std::optional<ObjectId> Object::reference() const
{
    auto const* value = std::get_if<ObjectId>(&m_value);
    return value ? std::optional(*value) : std::nullopt;
}

Object::Array const& Object::elements() const
{
    static Array const none;
    auto const* value = std::get_if<std::shared_ptr<Array const>>(&m_value);
    return value ? **value : none;
}

Object::Dictionary const& Object::entries() const
{
    static Dictionary const none;
    if (auto const* value = std::get_if<std::shared_ptr<Dictionary const>>(&m_value))
        return **value;
    return stream() ? *stream()->dictionary : none;
}

Object const& Object::at(std::string_view key) const
{
    for (auto const& [name, value] : entries()) {
        if (name == key)
            return value;
    }
    return null();
}

} // namespace vembra::formats::pdf
