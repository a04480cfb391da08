#include "rag/query/source_kinds.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>

namespace vembra::rag {

namespace {
using enum records::DocumentSourceKind;

// One of the words, one of the phrases or both words of a pair; unused places are empty.
struct KindRule {
    std::string_view words[8];
    std::string_view phrases[3];
    std::string_view pairs[2][2];
    std::string_view extensions[7];
    records::DocumentSourceKind kinds[4];
    size_t kind_count;
};
constexpr KindRule RULES[] = {
    {{"png"}, {}, {}, {".png"}, {}, 0},
    {{"jpeg", "jpg"}, {}, {}, {".jpg", ".jpeg"}, {}, 0},
    {{"pptx", "powerpoint"}, {"slide deck"}, {{"presentation", "slides"}}, {".pptx", ".ppt"}, {Pptx}, 1},
    {{"epub", "ebook"}, {"e-book"}, {}, {".epub"}, {Epub}, 1},
    {{"iwork", "keynote"}, {".pages", ".numbers", ".key"}, {}, {".pages", ".numbers", ".key"}, {AppleIwork}, 1},
    {{"ods"}, {}, {}, {".ods"}, {OpenDocument}, 1},
    {{"odp"}, {}, {}, {".odp"}, {OpenDocument}, 1},
    {{"odt"}, {}, {}, {".odt"}, {OpenDocument}, 1},
    {{"healthcare", "clinical", "hl7", "ccda", "fhir", "dicom", "x12", "edi"}, {"c-cda"}, {}, {".dcm", ".edi", ".hl7"},
        {ClinicalRecord, MedicalImagingMeta, EdiTransaction}, 3},
    {{"financial", "tax", "1040", "ofx", "xbrl", "ledger"}, {}, {}, {".ofx", ".xbrl", ".xlsx"}, {FinancialLedger, Xlsx},
        2},
    {{"tabular", "parquet"}, {}, {{"schemas", "datasets"}, {"csv", "xlsx"}},
        {".csv", ".tsv", ".xlsx", ".ods", ".parquet", ".sql", ".sqlite"}, {Csv, Xlsx, StructuredData, OpenDocument}, 4},
};

} // namespace

SourceKindCues infer_scope_source_kinds(std::string_view question)
{
    std::string const lowered = text::ascii_lower(question);
    std::vector<std::string_view> const words = text::alphanumeric_runs(lowered);
    auto const has_word = [&](std::string_view word) {
        return is_one_of(word, words); // never true of an empty place
    };
    auto const has_phrase = [&](std::string_view phrase) { return !phrase.empty() && text::contains(lowered, phrase); };

    SourceKindCues cues;
    for (KindRule const& rule : RULES) {
        if (std::none_of(std::begin(rule.words), std::end(rule.words), has_word)
            && std::none_of(std::begin(rule.phrases), std::end(rule.phrases), has_phrase)
            && std::none_of(std::begin(rule.pairs), std::end(rule.pairs),
                [&](auto const& pair) { return has_word(pair[0]) && has_word(pair[1]); }))
            continue;
        for (std::string_view extension : rule.extensions) {
            if (!extension.empty())
                add_new(cues.extensions, extension);
        }
        for (size_t i = 0; i < rule.kind_count; ++i)
            add_new(cues.kinds, rule.kinds[i]);
    }
    return cues;
}

} // namespace vembra::rag
