#include "formats/pdf/document.h"

#include "base/text.h"
#include "formats/pdf/cipher.h"
#include "formats/pdf/cross_references.h"
#include "formats/pdf/filters.h"
#include "formats/pdf/syntax.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <unordered_set>

namespace vembra::formats::pdf {

// The read objects stay where they are: others look into them.
struct Document::State {
    struct Loaded {
        Source source;
        Object value;
        std::string_view bytes; // of a stream
    };
    struct ObjectStream {
        std::string content;
        std::unordered_map<int, size_t> offsets; // by object number
    };

    std::string_view file;
    Reading reading;
    Source trailer_source {&reading, {}, true};
    CrossReferences references;
    Object trailer;
    bool is_searched = false;
    std::unordered_map<int, std::unique_ptr<Loaded>> loaded;
    std::vector<std::unique_ptr<Loaded>> missing_before; // found since; somebody may still look at the old ones
    std::unordered_map<int, std::unique_ptr<ObjectStream>> object_streams;
    int depth = 0; // of objects whose length another one tells
    std::vector<Page> pages;
    // What may still be unfolded: a small file can point at a large stream from thousands of places.
    size_t room = size_t(1) << 30;
    // What may still be looked through, for wrong lengths and tables.
    size_t patience = 0;
};

Document::Document(std::unique_ptr<State> state)
    : m_state(std::move(state))
{
}
Document::Document(Document&&) noexcept = default;
Document::~Document() = default;

static std::vector<Filter> filters_of(Object const& stream, std::function<Object const&(Object const&)> const& resolve)
{
    constexpr size_t MOST_FILTERS = 8;
    auto get = [&](Object const& dictionary, char const* key) -> Object const& { return resolve(dictionary.at(key)); };
    Object const& names = get(stream, "Filter");
    Object const& parameters = get(stream, "DecodeParms");
    std::vector<Filter> filters;
    auto add = [&](Object const& name, Object const& with) {
        auto read = [&](char const* key, int otherwise) {
            auto const value = get(with, key).integer();
            return value ? int(std::clamp<int64_t>(*value, 0, INT32_MAX)) : otherwise;
        };
        filters.push_back({.name = std::string(name.name()),
            .predictor = read("Predictor", 1),
            .colors = read("Colors", 1),
            .bits = read("BitsPerComponent", 8),
            .columns = read("Columns", 1),
            .early_change = read("EarlyChange", 1) != 0});
    };
    auto parameters_at = [&](size_t i) -> Object const& {
        return i < parameters.elements().size() ? resolve(parameters.elements()[i]) : Object::null();
    };
    if (!names.name().empty())
        add(names, parameters.is_array() ? parameters_at(0) : parameters);
    for (size_t i = 0; i < std::min(names.elements().size(), MOST_FILTERS); ++i)
        add(resolve(names.elements()[i]), parameters_at(i));
    return filters;
}

static std::string unfold_directly(Object const& dictionary, std::string_view bytes)
{
    return decode_filters(bytes_of(bytes),
        filters_of(dictionary, [](Object const& object) -> Object const& { return object; }), STREAM_CAP)
        .value_or("");
}

Result<Document> Document::open(ByteView bytes)
{
    auto state = std::make_unique<State>();
    std::string_view const file = text_of(bytes);
    // Offsets count from the mark of the format, before which some writers leave other bytes.
    size_t const mark = file.substr(0, 1024).find("%PDF-");
    state->file = mark == file.npos ? file : file.substr(mark);
    state->patience = 16 * file.size() + 256 * 1024 * 1024;
    state->references = read_cross_references(state->file, state->trailer_source, unfold_directly);
    Document document(std::move(state));
    TRY(document.start());
    if (document.m_state->pages.empty() && !document.m_state->is_searched) {
        document.search();
        TRY(document.start());
    }
    if (document.m_state->pages.empty() && !document.catalog().is_dictionary())
        return fail("no catalog and no pages");
    return document;
}

// The newest trailer that leads anywhere. Looking may show that the tables are wrong, and then there are others.
void Document::choose_trailer()
{
    bool const was_searched = m_state->is_searched;
    std::vector<Object> const trailers = m_state->references.trailers;
    for (Object const& trailer : trailers) {
        if (get(trailer, "Root").is_dictionary()) {
            m_state->trailer = trailer;
            return;
        }
    }
    if (m_state->is_searched && !was_searched)
        choose_trailer();
}

// Opens the cipher and lists the pages.
Result<void> Document::start()
{
    choose_trailer();
    if (Object const& entry = m_state->trailer.at("Encrypt"); !entry.is_null() && !m_state->reading.cipher) {
        Object const& encryption = resolve(entry);
        Object::Array const& identifiers = get(m_state->trailer, "ID").elements();
        m_state->reading.cipher =
            Cipher::open(encryption, identifiers.empty() ? "" : resolve(identifiers[0]).string().value_or(""));
        if (!m_state->reading.cipher)
            return fail(ErrorCode::Locked, "a password is needed");
    }
    for (int stream : m_state->references.object_streams)
        read_object_stream(stream);
    read_pages();
    return {};
}

bool Document::is_encrypted() const
{
    return m_state->reading.cipher != nullptr;
}
Object const& Document::trailer() const
{
    return m_state->trailer;
}
std::vector<Page> const& Document::pages() const
{
    return m_state->pages;
}

Object const& Document::catalog()
{
    Object const& root = get(m_state->trailer, "Root");
    return root.is_dictionary() ? root : load({m_state->references.catalog, 0});
}

// The file's tables are wrong: its objects are looked for, and those that the tables place rightly stay there.
void Document::search()
{
    State& state = *m_state;
    state.is_searched = true;
    CrossReferences found = find_objects(state.file, state.trailer_source);
    for (size_t number = 0; number < state.references.locations.size(); ++number) {
        Location const& location = state.references.locations[number];
        size_t at = location.place;
        auto const id = location.kind == Location::Kind::InFile ? read_object_header(state.file, at) : std::nullopt;
        if (location.kind == Location::Kind::InStream
            || (id && size_t(id->number) == number && number >= found.locations.size()))
            found.add(number, location);
    }
    for (Object& trailer : state.references.trailers)
        found.trailers.push_back(std::move(trailer));
    state.references = std::move(found);
    for (auto entry = state.loaded.begin(); entry != state.loaded.end();) {
        bool const is_null = entry->second->value.is_null();
        if (is_null)
            state.missing_before.push_back(std::move(entry->second));
        entry = is_null ? state.loaded.erase(entry) : std::next(entry);
    }
}

Object const& Document::load(ObjectId id)
{
    State& state = *m_state;
    if (auto const found = state.loaded.find(id.number); found != state.loaded.end())
        return found->second->value;
    size_t const number = size_t(std::max(id.number, 0));
    Location const location =
        number < state.references.locations.size() ? state.references.locations[number] : Location();
    if (location.kind == Location::Kind::InStream)
        return load_from_stream(id.number, int(location.place));

    auto loaded = std::make_unique<State::Loaded>();
    loaded->source = {&state.reading, id, false};
    size_t at = location.place;
    if (location.kind == Location::Kind::InFile && state.patience > 0) {
        auto const header = read_object_header(state.file, at);
        if (!header || header->number != id.number) {
            if (!state.is_searched) {
                search();
                return load(id);
            }
        } else {
            size_t const start = at;
            loaded->source.id = *header;
            // The strings of the dictionary that tells how to decrypt the others are plain.
            loaded->source.is_plain =
                state.trailer.at("Encrypt").reference() == std::optional(*header) && !state.reading.cipher;
            loaded->value = Object::parse(state.file, at, loaded->source);
            state.patience -= std::min(state.patience, at - start);
        }
    }
    State::Loaded& kept = *(state.loaded[id.number] = std::move(loaded));
    constexpr int DEEPEST = 8;
    if (kept.value.is_dictionary() && state.depth < DEEPEST) {
        ++state.depth;
        auto const length = get(kept.value, "Length").integer();
        --state.depth;
        if (auto const bytes = stream_bytes(state.file, at, length)) {
            kept.bytes = *bytes;
            kept.value.become_stream();
            state.patience -= std::min(state.patience, length == int64_t(bytes->size()) ? 0 : bytes->size());
        }
    }
    return kept.value;
}

// Objects that share a stream: their numbers and places come first, then they themselves.
void Document::read_object_stream(int number)
{
    State& state = *m_state;
    auto& stream = state.object_streams[number];
    if (stream)
        return;
    stream = std::make_unique<State::ObjectStream>();
    State::ObjectStream& read = *stream;
    // Such a stream can't stand in another one.
    if (number < 0 || size_t(number) >= state.references.locations.size()
        || state.references.locations[size_t(number)].kind != Location::Kind::InFile)
        return;
    Object const& dictionary = load({number, 0});
    if (get(dictionary, "Type").name() != "ObjStm")
        return;
    read.content = decode(dictionary).value_or("");
    auto const first =
        size_t(std::clamp<int64_t>(get(dictionary, "First").integer().value_or(0), 0, int64_t(read.content.size())));
    std::string_view const head = std::string_view(read.content).substr(0, first);
    for (size_t at = 0; at < head.size();) {
        skip_space(head, at);
        auto const inner = read_digits(head, at);
        skip_space(head, at);
        auto const offset = read_digits(head, at);
        if (!inner || !offset || *inner > INT32_MAX)
            break;
        read.offsets.emplace(int(*inner), first + *offset);
        if (state.is_searched)
            state.references.add(*inner, {Location::Kind::InStream, uint32_t(number)});
    }
}

Object const& Document::load_from_stream(int number, int stream)
{
    State& state = *m_state;
    read_object_stream(stream);
    State::ObjectStream const& read = *state.object_streams[stream];
    auto loaded = std::make_unique<State::Loaded>();
    loaded->source = {&state.reading, {number, 0}, true};
    if (auto const offset = read.offsets.find(number); offset != read.offsets.end()) {
        size_t at = offset->second;
        loaded->value = Object::parse(read.content, at, loaded->source);
    }
    return (state.loaded[number] = std::move(loaded))->value;
}

Object const& Document::resolve(Object const& object)
{
    Object const* now = &object;
    for (int steps = 0; now->reference(); ++steps) {
        if (steps == 16)
            return Object::null();
        now = &load(*now->reference());
    }
    return *now;
}

std::vector<ObjectId> Document::object_ids() const
{
    std::vector<ObjectId> ids;
    for (size_t number = 0; number < m_state->references.locations.size(); ++number) {
        if (m_state->references.locations[number].kind != Location::Kind::Nowhere)
            ids.push_back({int(number), 0});
    }
    return ids;
}

Result<std::string> Document::decode(Object const& stream, size_t cap)
{
    State& state = *m_state;
    auto const id = stream.stream();
    auto const loaded = id ? state.loaded.find(id->number) : state.loaded.end();
    if (loaded == state.loaded.end())
        return fail("PDF stream decompression failed: no stream");
    std::vector<Filter> const filters =
        filters_of(stream, [this](Object const& object) -> Object const& { return resolve(object); });
    std::string_view bytes = loaded->second->bytes;
    std::string decrypted;
    bool const is_plain = !filters.empty() && filters[0].name == "Crypt";
    if (state.reading.cipher && !is_plain)
        bytes = decrypted = state.reading.cipher->decrypt_stream(bytes, *id);
    std::string decoded = TRY(decode_filters(bytes_of(bytes), filters, std::min(cap, state.room)));
    state.room -= std::min(state.room, std::max(decoded.size(), bytes.size()));
    return decoded;
}

static void read_size(Document& document, Object const& box, Page& page)
{
    Object::Array const& corners = box.elements();
    if (corners.size() < 4)
        return;
    double values[4] = {0, 0, 612, 792};
    for (size_t i = 0; i < 4; ++i)
        values[i] = document.resolve(corners[i]).number().value_or(values[i]);
    page.left = std::min(values[0], values[2]);
    page.bottom = std::min(values[1], values[3]);
    page.width = std::max(std::fabs(values[2] - values[0]), 100.0);
    page.height = std::max(std::fabs(values[3] - values[1]), 100.0);
}

// The tree is walked with a list of its own: a hostile one is deeper than any stack.
void Document::read_pages()
{
    struct Node {
        ObjectId id;
        Object const* resources;
        Object const* box;
    };
    std::vector<Node> waiting;
    std::unordered_set<int> seen;
    m_state->pages.clear();
    auto add_kids = [&](Object const& kids, Object const* resources, Object const* box) {
        for (auto kid = kids.elements().rbegin(); kid != kids.elements().rend(); ++kid) {
            if (kid->reference())
                waiting.push_back({*kid->reference(), resources, box});
        }
    };
    auto visit = [&](Node node) {
        if (!seen.insert(node.id.number).second)
            return;
        Object const& dictionary = load(node.id);
        if (Object const& own = get(dictionary, "Resources"); own.is_dictionary())
            node.resources = &own;
        if (Object const& own = get(dictionary, "MediaBox"); own.is_array())
            node.box = &own;
        if (Object const& kids = get(dictionary, "Kids"); kids.is_array())
            return add_kids(kids, node.resources, node.box);
        if (!dictionary.is_dictionary())
            return;
        Page page {.id = node.id, .dictionary = dictionary, .resources = *node.resources};
        read_size(*this, *node.box, page);
        m_state->pages.push_back(std::move(page));
    };
    if (auto const root = catalog().at("Pages").reference())
        waiting.push_back({*root, &Object::null(), &Object::null()});
    else
        add_kids(get(get(catalog(), "Pages"), "Kids"), &Object::null(), &Object::null());
    while (!waiting.empty()) {
        Node const node = waiting.back();
        waiting.pop_back();
        visit(node);
    }
    // A damaged tree may have lost its pages, which are still in the file.
    if (m_state->pages.empty() && m_state->is_searched) {
        for (ObjectId id : object_ids()) {
            if (get(load(id), "Type").name() == "Page")
                visit({id, &Object::null(), &Object::null()});
        }
    }
}

} // namespace vembra::formats::pdf
