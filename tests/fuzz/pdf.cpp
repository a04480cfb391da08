#include "formats/pdf/layout.h"
#include "formats/pdf/outline.h"
#include "rules/text_repair.h"

using namespace vembra;
using namespace vembra::formats::pdf;

static void read_all(std::string_view file)
{
    Result<Document> document = Document::open(bytes_of(file));
    if (!document)
        return;
    TextRunReader reader(*document);
    for (Page const& page : document->pages()) {
        std::vector<TextRun> const runs = reader.read_page(page);
        std::string const text = layout_text(runs, page.width);
        (void)rules::reflow_paragraphs(text, rules::Blanks::Known);
        (void)rules::repair_extracted_text(plain_text(runs));
        (void)rules::looks_like_text(text);
    }
    for (ObjectId id : document->object_ids())
        (void)document->decode(document->load(id));
    (void)outline_lines(*document);
    (void)form_field_lines(*document);
    (void)annotation_lines(*document);
}

// A file as it is, or (after a zero byte) the objects of one, so that content, fonts and maps are reached often.
extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size)
{
    std::string_view const bytes(reinterpret_cast<char const*>(data), size);
    if (!bytes.starts_with('\0')) {
        read_all(bytes);
        return 0;
    }
    read_all(
        "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj 2 0 obj <</Kids[3 0 R]/Resources<</XObject<</X 6 0 R>>"
        "/Font<</A<</Subtype/Type1/ToUnicode 5 0 R>>/B<</Subtype/Type0/Encoding/Identity-H/ToUnicode 5 0 R>>/C 7 0 "
        "R>>>>>> endobj "
        "3 0 obj <</Type/Page/Contents 4 0 R>> endobj "
        + std::string(bytes.substr(1)));
    return 0;
}
