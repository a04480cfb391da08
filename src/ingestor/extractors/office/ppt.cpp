#include "ingestor/extractors/office/ppt.h"

#include "base/text.h"
#include "formats/byte_order.h"
#include "formats/text_decoding.h"

#include <algorithm>
#include <map>

namespace vembra::ingestor::extractors {

namespace {
using formats::little_endian;

enum Kind : uint32_t {
    DOCUMENT = 1000,
    SLIDE = 1006,
    NOTES = 1008,
    NOTES_OF_SLIDE = 1009,
    SLIDE_IN_LIST = 1011,
    MASTER = 1016,
    WIDE_TEXT = 4000,
    WESTERN_TEXT = 4008,
    LIST_OF_SLIDES = 4080,
    PLACES = 6002,
};

struct Record {
    uint32_t kind = 0;
    uint32_t instance = 0;
    bool is_container = false;
    size_t at = 0; // its body
    size_t end = 0;
};

class Presentation {
public:
    explicit Presentation(ByteView stream)
        : m_stream(stream)
    {
    }

    Sections read()
    {
        size_t at = 0;
        while (auto const record = record_at(at, m_stream.size())) {
            at = record->end;
            if (record->kind == PLACES)
                read_places(*record);
            else if (record->kind == DOCUMENT)
                read_document(*record); // edits append a new one; the last is the one that counts
            else if (record->kind == NOTES)
                read_notes(*record);
        }
        Sections sections;
        for (size_t i = 0; i < m_slides.size(); ++i) {
            if (std::string text = text_of_slide(m_slides[i]); !text.empty())
                sections.push_back({.heading = {}, .text = std::move(text), .page = i + 1});
        }
        return sections;
    }

private:
    struct Slide {
        uint32_t place; // by which its drawing is found
        uint32_t id; // by which its notes name it
        std::vector<std::string> texts;
    };

    std::optional<Record> record_at(size_t at, size_t limit) const
    {
        constexpr size_t HEADER = 8;
        if (at + HEADER > limit)
            return std::nullopt;
        uint32_t const first = little_endian(m_stream, at, 2);
        Record const record {little_endian(m_stream, at + 2, 2), first >> 4, (first & 15) == 15, at + HEADER,
            at + HEADER + little_endian(m_stream, at + 4, 4)};
        return record.end <= limit ? std::optional(record) : std::nullopt;
    }

    uint32_t number(Record const& record, size_t at) const
    {
        return record.at + at + 4 <= record.end ? little_endian(m_stream, record.at + at, 4) : 0;
    }

    // Hands on all records inside of one, however deep, but not those inside of masters.
    template <typename Each> void each_within(Record const& outer, Each&& each) const
    {
        for (size_t at = outer.at; auto const record = record_at(at, outer.end);) {
            each(*record);
            at = record->is_container && record->kind != MASTER ? record->at : record->end;
        }
    }

    std::string text_in(Record const& record) const
    {
        if (record.kind != WIDE_TEXT && record.kind != WESTERN_TEXT)
            return "";
        ByteView const bytes = m_stream.subspan(record.at, record.end - record.at);
        std::string text;
        if (record.kind == WIDE_TEXT) {
            text = formats::decode_text(bytes, formats::encoding_of_code_page(1200));
        } else {
            for (uint8_t const byte : bytes)
                text::append(text, byte);
        }
        // Lines end with "\r", those within a paragraph with a vertical tab.
        std::ranges::replace(text, '\r', '\n');
        std::ranges::replace(text, '\v', '\n');
        std::erase(text, '\0');
        return std::string(text::trim(text));
    }

    void read_places(Record const& record)
    {
        for (size_t at = 0; record.at + at + 4 <= record.end;) {
            uint32_t const entry = number(record, at);
            at += 4;
            for (uint32_t i = 0; i < entry >> 20 && record.at + at + 4 <= record.end; ++i, at += 4)
                m_places[(entry & 0xfffff) + i] = number(record, at);
        }
    }

    void read_document(Record const& document)
    {
        constexpr uint32_t OF_SLIDES = 0;
        std::vector<Slide> slides;
        each_within(document, [&](Record const& list) {
            if (list.kind != LIST_OF_SLIDES || list.instance != OF_SLIDES)
                return;
            each_within(list, [&](Record const& record) {
                if (record.kind == SLIDE_IN_LIST)
                    slides.push_back({number(record, 0), number(record, 12), {}});
                else if (std::string text = text_in(record); !text.empty() && !slides.empty())
                    slides.back().texts.push_back(std::move(text));
            });
        });
        if (!slides.empty())
            m_slides = std::move(slides);
    }

    void read_notes(Record const& notes)
    {
        uint32_t slide = 0;
        std::string text;
        each_within(notes, [&](Record const& record) {
            if (record.kind == NOTES_OF_SLIDE)
                slide = number(record, 0);
            else if (std::string const piece = text_in(record); !piece.empty() && piece != "*") // its number
                (text += text.empty() ? "" : "\n") += piece;
        });
        m_notes[slide] = std::move(text);
    }

    std::string text_of_slide(Slide& slide) const
    {
        std::vector<std::string> texts = std::move(slide.texts);
        auto const place = m_places.find(slide.place);
        auto const drawing = place == m_places.end() ? std::nullopt : record_at(place->second, m_stream.size());
        if (drawing && drawing->kind == SLIDE) {
            each_within(*drawing, [&](Record const& record) {
                if (std::string text = text_in(record); !text.empty())
                    texts.push_back(std::move(text));
            });
        }
        std::string result = text::join(texts, "\n");
        auto const notes = m_notes.find(slide.id);
        if (notes != m_notes.end() && !notes->second.empty())
            (result += result.empty() ? "" : "\n\n") += "Speaker Notes: " + notes->second;
        return result;
    }

    ByteView m_stream;
    std::map<uint32_t, uint32_t> m_places;
    std::map<uint32_t, std::string> m_notes;
    std::vector<Slide> m_slides;
};
} // namespace

Sections extract_ppt(ByteView stream)
{
    return Presentation(stream).read();
}

} // namespace vembra::ingestor::extractors
