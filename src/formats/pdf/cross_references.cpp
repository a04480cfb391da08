#include "formats/pdf/cross_references.h"

#include "base/text.h"
#include "formats/pdf/syntax.h"

#include <algorithm>
#include <set>

namespace vembra::formats::pdf {

void CrossReferences::add(size_t number, Location location)
{
    constexpr size_t MOST_OBJECTS = 1 << 23; // the format's own limit
    if (number >= MOST_OBJECTS)
        return;
    if (number >= locations.size())
        locations.resize(number + 1);
    if (locations[number].kind == Location::Kind::Nowhere)
        locations[number] = location;
}

std::optional<ObjectId> read_object_header(std::string_view file, size_t& at)
{
    skip_space(file, at);
    auto const number = read_digits(file, at);
    skip_space(file, at);
    auto const generation = read_digits(file, at);
    skip_space(file, at);
    if (!number || !generation || *number > INT32_MAX || *generation > INT32_MAX || file.substr(at, 3) != "obj")
        return std::nullopt;
    at += 3;
    return ObjectId {int(*number), int(*generation)};
}

std::optional<std::string_view> stream_bytes(std::string_view file, size_t at, std::optional<int64_t> length)
{
    skip_space(file, at);
    if (file.substr(at, 6) != "stream")
        return std::nullopt;
    at += 6;
    if (file.substr(at, 2) == "\r\n")
        at += 2;
    else if (at < file.size() && (file[at] == '\n' || file[at] == '\r'))
        ++at;
    if (length && *length >= 0 && uint64_t(*length) <= file.size() - at) {
        size_t end = at + size_t(*length);
        while (end < file.size() && is_space(file[end]))
            ++end;
        if (file.substr(end, 9) == "endstream")
            return file.substr(at, size_t(*length));
    }
    size_t const end = std::min(file.find("endstream", at), file.size());
    return file.substr(at, end - at);
}

// "first count", then a line for each object: offset, generation, "n" or "f"
static void read_table(std::string_view file, size_t& at, CrossReferences& references)
{
    for (;;) {
        skip_space(file, at);
        auto const first = read_digits(file, at);
        skip_space(file, at);
        auto const count = read_digits(file, at);
        if (!first || !count)
            return;
        for (uint32_t i = 0; i < *count; ++i) {
            skip_space(file, at);
            size_t const start = at;
            auto const offset = read_digits(file, at);
            skip_space(file, at);
            read_digits(file, at);
            skip_space(file, at);
            if (!offset || at >= file.size() || (file[at] != 'n' && file[at] != 'f')) {
                at = start;
                break;
            }
            if (file[at++] == 'n')
                references.add(size_t(*first) + i, {Location::Kind::InFile, *offset});
        }
    }
}

// The same as rows of big-endian numbers, whose widths the dictionary tells.
static void read_stream_table(Object const& dictionary, std::string_view rows, CrossReferences& references)
{
    size_t widths[3] = {};
    Object::Array const& told = dictionary.at("W").elements();
    for (size_t i = 0; i < std::min<size_t>(told.size(), 3); ++i)
        widths[i] = size_t(std::clamp<int64_t>(told[i].integer().value_or(0), 0, 8));
    size_t const row_size = widths[0] + widths[1] + widths[2];
    if (row_size == 0)
        return;
    std::vector<int64_t> ranges;
    for (Object const& number : dictionary.at("Index").elements())
        ranges.push_back(number.integer().value_or(0));
    if (ranges.empty())
        ranges = {0, dictionary.at("Size").integer().value_or(0)};
    size_t at = 0;
    for (size_t range = 0; range + 1 < ranges.size(); range += 2) {
        for (int64_t i = 0; i < ranges[range + 1] && at + row_size <= rows.size(); ++i) {
            uint64_t fields[3] = {1, 0, 0};
            for (size_t field = 0; field < 3; ++field) {
                fields[field] = widths[field] ? 0 : fields[field];
                for (size_t byte = 0; byte < widths[field]; ++byte)
                    fields[field] = fields[field] << 8 | uint8_t(rows[at++]);
            }
            if ((fields[0] == 1 || fields[0] == 2) && fields[1] <= UINT32_MAX && ranges[range] >= 0)
                references.add(size_t(ranges[range] + i),
                    {fields[0] == 1 ? Location::Kind::InFile : Location::Kind::InStream, uint32_t(fields[1])});
        }
    }
}

// One table with its trailer; gives the dictionary that tells where the older ones are.
static Object read_section(
    std::string_view file, size_t at, Source const& source, Unfold const& unfold, CrossReferences& references)
{
    skip_space(file, at);
    if (file.substr(at, 4) == "xref") {
        at += 4;
        read_table(file, at, references);
        skip_space(file, at);
        if (file.substr(at, 7) != "trailer")
            return {};
        at += 7;
        return Object::parse(file, at, source);
    }
    if (!read_object_header(file, at))
        return {};
    Object dictionary = Object::parse(file, at, source);
    if (auto const bytes = stream_bytes(file, at, dictionary.at("Length").integer()))
        read_stream_table(dictionary, unfold(dictionary, *bytes), references);
    return dictionary;
}

CrossReferences read_cross_references(std::string_view file, Source const& source, Unfold const& unfold)
{
    CrossReferences references;
    size_t at = file.rfind("startxref");
    if (at == file.npos)
        return references;
    at += 9;
    skip_space(file, at);
    std::vector<int64_t> waiting {int64_t(read_digits(file, at).value_or(UINT32_MAX))};
    std::set<int64_t> seen;
    while (!waiting.empty()) {
        int64_t const offset = waiting.back();
        waiting.pop_back();
        if (offset < 0 || size_t(offset) >= file.size() || !seen.insert(offset).second)
            continue;
        Object trailer = read_section(file, size_t(offset), source, unfold, references);
        // A table may have a second part for newer readers, which holds over the older tables.
        for (char const* key : {"Prev", "XRefStm"}) {
            if (auto const next = trailer.at(key).integer())
                waiting.push_back(*next);
        }
        references.trailers.push_back(std::move(trailer));
    }
    return references;
}

CrossReferences find_objects(std::string_view file, Source const& source)
{
    CrossReferences references;
    int number = 0;
    size_t begin = 0;
    // What stands between two objects tells of what kind the first one is.
    auto look_at = [&](size_t end) {
        std::string_view const object = file.substr(begin, end - begin);
        std::string_view const head = object.substr(0, 4096);
        if (text::contains(head, "/ObjStm"))
            references.object_streams.push_back(number);
        if (text::contains(head, "/Catalog"))
            references.catalog = number;
        size_t trailer = object.rfind("trailer");
        if (text::contains(head, "/XRef"))
            trailer = 0;
        else if (trailer != object.npos)
            trailer += 7;
        if (trailer != object.npos)
            references.trailers.push_back(Object::parse(object, trailer, source));
    };
    for (size_t at = file.find("obj"); at != file.npos; at = file.find("obj", at + 3)) {
        // Backwards over the generation and the number.
        size_t start = at;
        for (int part = 0; part < 2; ++part) {
            size_t const behind = start;
            while (start > 0 && is_space(file[start - 1]))
                --start;
            size_t const digits = start;
            while (start > 0 && text::is_ascii_digit(file[start - 1]))
                --start;
            if (start == digits || (part == 1 && digits == behind))
                start = file.npos;
            if (start == file.npos)
                break;
        }
        size_t end = start;
        auto const id = start == file.npos ? std::nullopt : read_object_header(file, end);
        if (!id)
            continue;
        look_at(start);
        number = id->number;
        begin = end;
        if (start <= UINT32_MAX && size_t(number) < references.locations.size())
            references.locations[size_t(number)] = {}; // the last one of a number is the newest
        references.add(size_t(number), {Location::Kind::InFile, uint32_t(start)});
    }
    look_at(file.size());
    std::reverse(references.trailers.begin(), references.trailers.end());
    return references;
}

} // namespace vembra::formats::pdf
