#pragma once

#include "base/hex.h"
#include "base/result.h"
#include "formats/pdf/object.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::formats::pdf {

// No stream of a document, and no page's whole content, unfolds into more than this.
inline constexpr size_t STREAM_CAP = 32 * 1024 * 1024;

struct Page {
    ObjectId id;
    Object dictionary;
    Object resources; // the page's own, else those of the page tree above it
    double left = 0, bottom = 0, width = 612, height = 792;
};

// One PDF file in memory, whose bytes must outlive it. Used by one thread at a time.
class Document {
public:
    // ErrorCode::Locked when it can't be opened without a password.
    static Result<Document> open(ByteView);
    Document(Document&&) noexcept;
    ~Document();

    bool is_encrypted() const; // and was opened all the same, with the empty password
    Object const& trailer() const;
    Object const& catalog();
    std::vector<Page> const& pages() const; // in reading order

    // Missing and broken objects are null. The references last as long as the document.
    Object const& load(ObjectId);
    Object const& resolve(Object const&);
    Object const& get(Object const& dictionary, std::string_view key) { return resolve(dictionary.at(key)); }
    std::vector<ObjectId> object_ids() const; // ascending

    Result<std::string> decode(Object const& stream, size_t cap = STREAM_CAP);

private:
    struct State;
    explicit Document(std::unique_ptr<State>);
    void choose_trailer();
    Result<void> start();
    void search();
    void read_pages();
    void read_object_stream(int number);
    Object const& load_from_stream(int number, int stream);
    std::unique_ptr<State> m_state;
};

} // namespace vembra::formats::pdf
