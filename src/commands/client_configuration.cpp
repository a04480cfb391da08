#include "commands/client_configuration.h"

#include "base/json/indented.h"
#include "base/json/reader.h"
#include "base/json/writer.h"
#include "base/text.h"

#include <algorithm>
#include <vector>

namespace vembra::commands {

namespace {

struct Member {
    std::string name;
    std::string_view value; // as it stands in the object's text
};

struct Object {
    std::string_view text;
    std::vector<Member> members;

    static Result<Object> read(std::string_view text)
    {
        Object object {text, {}};
        json::Reader reader(text);
        TRY(reader.object([&](std::string_view key) -> Result<void> {
            std::string name(key);
            object.members.push_back({std::move(name), TRY(reader.raw())});
            return {};
        }));
        TRY(reader.finish());
        return object;
    }

    // The last of several members of one name is the one that counts.
    Member const* find(std::string_view name) const
    {
        auto const found =
            std::find_if(members.rbegin(), members.rend(), [&](Member const& member) { return member.name == name; });
        return found == members.rend() ? nullptr : &*found;
    }

    size_t inside() const { return text.find('{') + 1; }
    size_t end_of(Member const& member) const
    {
        return size_t(member.value.data() - text.data()) + member.value.size();
    }

    // The line break and the blanks before a member, or nothing when all stands in one line.
    std::string margin(std::string_view if_empty) const
    {
        if (members.empty())
            return std::string(if_empty);
        std::string_view const blanks = text.substr(inside(), text.find('"', inside()) - inside());
        size_t const line = blanks.rfind('\n');
        if (line == std::string_view::npos)
            return "";
        return std::string(blanks.substr(line > 0 && blanks[line - 1] == '\r' ? line - 1 : line));
    }

    std::string replaced(size_t from, size_t to, std::string_view by) const
    {
        return std::string(text.substr(0, from)).append(by).append(text.substr(to));
    }

    std::string with(std::string_view name, std::string_view value, std::string const& margin) const
    {
        if (Member const* const old = find(name))
            return replaced(end_of(*old) - old->value.size(), end_of(*old), value);
        std::string member = margin;
        json::Writer(member).write(name);
        member.append(": ").append(value);
        if (!members.empty())
            return replaced(end_of(members.back()), end_of(members.back()), "," + member);
        std::string_view const before_end =
            std::string_view(margin).substr(0, margin.size() - std::min<size_t>(margin.size(), 2));
        return replaced(inside(), text.rfind('}'), member.append(before_end));
    }

    std::string without(Member const& member) const
    {
        if (&member != &members.front())
            return replaced(end_of(*(&member - 1)), end_of(member), "");
        size_t const end = end_of(member);
        return replaced(inside(), members.size() == 1 ? end : text.find(',', end) + 1, "");
    }
};

std::string laid_out(std::string_view compact, std::string_view margin)
{
    return margin.empty() ? std::string(compact) : text::replace_all(json::indented(compact), "\n", margin);
}

} // namespace

Result<bool> has_server(std::string_view document, ServerEntry entry)
{
    Object const whole = TRY(Object::read(document));
    Member const* const list = whole.find(entry.list);
    return list && TRY(Object::read(list->value)).find(entry.name);
}

Result<std::string> with_server(std::string_view document, ServerEntry entry, std::string_view server)
{
    Object const whole = TRY(Object::read(text::trim(document).empty() ? "{}\n" : document));
    std::string const margin = whole.margin("\n  ");
    Member const* const list = whole.find(entry.list);
    Object const servers = TRY(Object::read(list ? list->value : "{}"));
    std::string const inner_margin = servers.margin(margin.empty() ? "" : margin + "  ");
    return whole.with(entry.list, servers.with(entry.name, laid_out(server, inner_margin), inner_margin), margin);
}

Result<std::string> without_server(std::string_view document, ServerEntry entry)
{
    std::string result(document);
    while (TRY(has_server(result, entry))) { // a name may stand there twice
        Object const whole = TRY(Object::read(result));
        Object const servers = TRY(Object::read(whole.find(entry.list)->value));
        result = whole.with(entry.list, servers.without(*servers.find(entry.name)), "");
    }
    return result;
}

} // namespace vembra::commands
