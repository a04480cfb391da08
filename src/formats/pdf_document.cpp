#include "formats/pdf_document.h"

#include "formats/pdf_filters.h"

#include <algorithm>
#include <cmath>
#define POINTERHOLDER_TRANSITION 4
#include <qpdf/Pipeline.hh>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFLogger.hh>
#include <qpdf/QPDFStreamFilter.hh>
#include <unordered_map>
#include <unordered_set>

namespace vembra::formats::pdf {

// The library unfolds the streams that hold a file's own structure without any limit. These stand in for its filters.
class CappedFilter final : public QPDFStreamFilter {
public:
    explicit CappedFilter(char const* name)
        : m_filter {.name = name}
    {
    }

    bool setDecodeParms(QPDFObjectHandle parameters) override
    {
        if (!parameters.isDictionary())
            return true;
        auto read = [&](char const* key, int& value) {
            if (QPDFObjectHandle entry = parameters.getKey(key); entry.isInteger())
                value = entry.getIntValueAsInt();
        };
        int early_change = 1;
        read("/Predictor", m_filter.predictor);
        read("/Colors", m_filter.colors);
        read("/BitsPerComponent", m_filter.bits);
        read("/Columns", m_filter.columns);
        read("/EarlyChange", early_change);
        m_filter.early_change = early_change != 0;
        return true;
    }

    Pipeline* getDecodePipeline(Pipeline* next) override
    {
        m_pipeline = std::make_unique<Decoder>(m_filter, next);
        return m_pipeline.get();
    }

private:
    class Decoder final : public Pipeline {
    public:
        Decoder(Filter const& filter, Pipeline* next)
            : Pipeline("capped filter", next)
            , m_filter(filter)
        {
        }
        void write(unsigned char const* data, size_t length) override
        {
            m_raw.insert(m_raw.end(), data, data + length);
        }
        void finish() override
        {
            Result<std::string> decoded = decode_filters(m_raw, {m_filter}, STREAM_CAP);
            if (!decoded)
                throw std::runtime_error(decoded.error().message);
            getNext()->writeString(*decoded);
            getNext()->finish();
        }

    private:
        Filter m_filter;
        Bytes m_raw;
    };
    Filter m_filter;
    std::unique_ptr<Decoder> m_pipeline;
};

static void cap_the_librarys_filters()
{
    static bool const done = [] {
        for (char const* name : {"FlateDecode", "LZWDecode", "RunLengthDecode"})
            QPDF::registerStreamFilter(
                std::string("/") + name, [name] { return std::make_shared<CappedFilter>(name); });
        return true;
    }();
    (void)done;
}

static Object converted(QPDFObjectHandle handle, int depth = 0);

static std::shared_ptr<Object::Dictionary const> converted_entries(QPDFObjectHandle handle, int depth)
{
    auto entries = std::make_shared<Object::Dictionary>();
    for (auto& [key, value] : handle.getDictAsMap())
        entries->emplace_back(key.substr(1), converted(value, depth + 1));
    return entries;
}

// A value with everything that stands in it; what it refers to stays a reference.
static Object converted(QPDFObjectHandle handle, int depth)
{
    constexpr int DEEPEST = 100;
    if (depth > DEEPEST)
        return {};
    if (depth > 0 && handle.isIndirect())
        return Object(ObjectId {handle.getObjectID(), handle.getGeneration()});
    switch (handle.getTypeCode()) {
    case ::ot_boolean:
        return Object(handle.getBoolValue());
    case ::ot_integer:
        return Object(int64_t(handle.getIntValue()));
    case ::ot_real:
        return Object(handle.getNumericValue());
    case ::ot_string:
        return Object(handle.getStringValue());
    case ::ot_name:
        return Object(Object::Name {handle.getName().substr(1)});
    case ::ot_array: {
        auto elements = std::make_shared<Object::Array>();
        for (QPDFObjectHandle& element : handle.getArrayAsVector())
            elements->push_back(converted(element, depth + 1));
        return Object(std::shared_ptr<Object::Array const>(std::move(elements)));
    }
    case ::ot_dictionary:
        return Object(converted_entries(handle, depth));
    case ::ot_stream:
        return Object(Object::Stream {
            converted_entries(handle.getDict(), depth), {handle.getObjectID(), handle.getGeneration()}});
    default:
        return {};
    }
}

struct Document::State {
    QPDF file;
    Object trailer;
    std::unordered_map<uint64_t, std::unique_ptr<Object const>> loaded;
    std::vector<Page> pages;
};

Document::Document(std::unique_ptr<State> state)
    : m_state(std::move(state))
{
}
Document::Document(Document&&) noexcept = default;
Document::~Document() = default;

Result<Document> Document::open(ByteView bytes)
{
    cap_the_librarys_filters();
    auto state = std::make_unique<State>();
    try {
        state->file.setSuppressWarnings(true);
        state->file.processMemoryFile("PDF", reinterpret_cast<char const*>(bytes.data()), bytes.size(), "");
        state->trailer = converted(state->file.getTrailer());
    } catch (QPDFExc const& error) {
        bool const locked = error.getErrorCode() == qpdf_e_password || error.getErrorCode() == qpdf_e_unsupported;
        return fail(locked ? ErrorCode::Locked : ErrorCode::Failed, error.getMessageDetail());
    } catch (std::exception const& error) {
        return fail(error.what());
    }
    Document document(std::move(state));
    document.read_pages();
    return document;
}

bool Document::is_encrypted() const
{
    return m_state->file.isEncrypted();
}
Object const& Document::trailer() const
{
    return m_state->trailer;
}
Object const& Document::catalog()
{
    return get(m_state->trailer, "Root");
}
std::vector<Page> const& Document::pages() const
{
    return m_state->pages;
}

Object const& Document::load(ObjectId id)
{
    auto& loaded = m_state->loaded[uint64_t(uint32_t(id.number)) << 32 | uint32_t(id.generation)];
    if (!loaded) {
        Object value;
        try {
            value = converted(m_state->file.getObject(id.number, id.generation));
        } catch (std::exception const&) {
            value = {};
        }
        loaded = std::make_unique<Object const>(std::move(value));
    }
    return *loaded;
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
    try {
        for (auto const& [id, entry] : m_state->file.getXRefTable())
            ids.push_back({id.getObj(), id.getGen()});
    } catch (std::exception const&) {
        ids.clear();
    }
    return ids;
}

static std::vector<Filter> filters_of(Document& document, Object const& stream)
{
    constexpr size_t MOST_FILTERS = 8;
    Object const& names = document.get(stream, "Filter");
    Object const& parameters = document.get(stream, "DecodeParms");
    std::vector<Filter> filters;
    auto add = [&](Object const& name, Object const& with) {
        auto read = [&](char const* key, int otherwise) {
            auto const value = document.get(with, key).integer();
            return value ? int(std::clamp<int64_t>(*value, 0, INT32_MAX)) : otherwise;
        };
        filters.push_back({.name = std::string(name.name()),
            .predictor = read("Predictor", 1),
            .colors = read("Colors", 1),
            .bits = read("BitsPerComponent", 8),
            .columns = read("Columns", 1),
            .early_change = read("EarlyChange", 1) != 0});
    };
    if (!names.name().empty())
        add(names,
            parameters.is_array() && !parameters.elements().empty() ? document.resolve(parameters.elements()[0])
                                                                    : parameters);
    for (size_t i = 0; i < std::min(names.elements().size(), MOST_FILTERS); ++i)
        add(document.resolve(names.elements()[i]),
            i < parameters.elements().size() ? document.resolve(parameters.elements()[i]) : Object::null());
    return filters;
}

Result<std::string> Document::decode(Object const& stream, size_t cap)
{
    if (!stream.stream())
        return fail("PDF stream decompression failed: no stream");
    ObjectId const id = stream.stream()->id;
    std::vector<Filter> const filters = filters_of(*this, stream);
    try {
        std::shared_ptr<Buffer> const raw = m_state->file.getObject(id.number, id.generation).getRawStreamData();
        return decode_filters({raw->getBuffer(), raw->getSize()}, filters, cap);
    } catch (std::exception const& error) {
        return fail(std::string("PDF stream decompression failed: ") + error.what());
    }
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
    std::unordered_set<uint64_t> seen;
    auto add_kids = [&](Object const& kids, Object const* resources, Object const* box) {
        for (auto kid = kids.elements().rbegin(); kid != kids.elements().rend(); ++kid) {
            if (kid->reference())
                waiting.push_back({*kid->reference(), resources, box});
        }
    };
    if (auto const root = catalog().at("Pages").reference())
        waiting.push_back({*root, &Object::null(), &Object::null()});
    else
        add_kids(get(get(catalog(), "Pages"), "Kids"), &Object::null(), &Object::null());

    auto visit = [&](Node node) {
        if (!seen.insert(uint64_t(uint32_t(node.id.number)) << 32 | uint32_t(node.id.generation)).second)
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
    while (!waiting.empty()) {
        Node const node = waiting.back();
        waiting.pop_back();
        visit(node);
    }
    // A damaged tree may have lost its pages, which are still in the file.
    if (m_state->pages.empty()) {
        for (ObjectId id : object_ids()) {
            if (load(id).at("Type").name() == "Page")
                visit({id, &Object::null(), &Object::null()});
        }
    }
}

} // namespace vembra::formats::pdf
