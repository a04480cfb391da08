#include "llm/documents/document_type.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string>
#include <unordered_map>
#include <vector>

namespace vembra::llm {

using enum records::DocumentSourceKind;

namespace {

using Words = std::vector<std::string_view>;
using Kinds = std::vector<records::DocumentSourceKind>;

struct Prior {
    float score;
    Kinds kinds;
};

// What decides about a type by itself. One of several clues is enough.
struct Clue {
    Words name_endings = {};
    Words in_name = {};
    Words words_of_name = {}; // whole ones: "lab" is in "syllabus"
    Words all_in_text = {};
    Words one_in_text = {}; // beside all of those
    Words words_of_text = {}; // all of them, whole
};

struct DocumentType {
    std::string_view name;
    Words cues;
    std::vector<Prior> priors = {};
    float bonus = 0;
    std::vector<Clue> clues = {};
};

// Of two with the same score the first one counts.
std::vector<DocumentType> const TYPES {
    {"financial_invoice",
        {"invoice", "receipt", "bill to", "amount due", "subtotal", "date of issue", "date due", "payment",
            "unit price", "qty", "invoice number", "total due"},
        {}, 1.85f,
        {{.in_name = {"invoice", "receipt"}},
            {.all_in_text = {"invoice"}, .one_in_text = {"amount due", "subtotal", "bill to", "date of issue"}}}},
    {"legal_contract", {"nda", "msa", "agreement", "clause", "indemnification", "governing law", "whereas", "hereby"},
        {}, 1.65f,
        {{.in_name = {"contract"}}, {.words_of_name = {"nda", "msa"}},
            {.all_in_text = {"agreement"}, .one_in_text = {"indemnification", "governing law", "whereas"}}}},
    {"resume_cv",
        {"curriculum vitae", "experience", "education", "skills", "certifications", "references available", "resume",
            "work history"},
        {}, 1.65f,
        {{.in_name = {"resume"}}, {.words_of_name = {"cv"}}, {.all_in_text = {"curriculum vitae"}},
            {.all_in_text = {"experience", "education", "skills"}}}},
    {"medical_record",
        {"patient", "diagnosis", "lab report", "hemoglobin", "reference range", "specimen", "physician", "dosage"}, {},
        1.65f,
        {{.in_name = {"medical"}}, {.words_of_name = {"lab", "labs"}},
            {.all_in_text = {"patient"}, .one_in_text = {"diagnosis", "hemoglobin", "reference range"}}}},
    {"tax_or_government_form", {"w-2", "1099", "1040", "irs", "ssn", "ein", "form i-20", "visa", "taxable income"}, {},
        1.65f,
        {{.words_of_name = {"w-2", "1099", "1040", "i-20"}}, {.all_in_text = {"form i-20"}},
            {.all_in_text = {"taxable income"}}, {.words_of_text = {"irs", "ein"}}}},
    {"email_thread", {"from:", "to:", "subject:", "sent:", "reply", "forwarded message", "mime", "from", "subject"},
        {{1.85f, {Email}}}, 1.5f, {{.name_endings = {".eml", ".msg"}}, {.all_in_text = {"from:", "subject:"}}}},
    {"ebook_or_manual", {"chapter", "table of contents", "isbn", "epub", "user manual", "troubleshooting"},
        {{1.85f, {Epub}}}, 1.35f,
        {{.name_endings = {".epub"}}, {.in_name = {"manual"}}, {.all_in_text = {"table of contents", "chapter"}}}},
    {"notebook_or_dataset", {"cell", "ipynb", "dataframe", "json", "yaml", "schema", "dataset"},
        {{1.75f, {Notebook, StructuredData}}}, 1.35f,
        {{.name_endings = {".ipynb", ".json", ".jsonl", ".yaml", ".yml", ".toml"}}}},
    {"crm_export",
        {"account", "opportunity", "pipeline", "deal stage", "lead", "vcard", "ics", "vcalendar", "contact",
            "organizer"},
        {{1.85f, {ContactCalendar}}}},
    {"call_transcript", {"webvtt", "speaker", "utterance", "call recording", "gong", "transcript"},
        {{1.85f, {Transcript}}}},
    {"clinical_interchange", {"hl7", "fhir", "resourcetype", "c-cda", "dicom", "modality", "edi 837", "edi 835"},
        {{1.9f, {ClinicalRecord, MedicalImagingMeta, EdiTransaction}}}},
    {"ediscovery_or_deposition",
        {"begbates", "endbates", "concordance", "opticon", "deposition", "the witness:", "q.", "a."},
        {{1.9f, {LegalLoadFile}}}},
    {"cad_or_bim_model",
        {"iso-10303-21", "ifcproject", "ifcbuildingstorey", "dxf", "kicad_sch", "kicad_pcb", "pcb footprint",
            "geojson"},
        {{1.85f, {CadBim, Geospatial}}}},
    {"screenplay_or_manuscript", {"finaldraft", "int.", "ext.", "scrivener", "dialogue", "parenthetical"},
        {{1.9f, {Screenplay}}}},
    {"bibliography_refs", {"@article", "@inproceedings", "bibtex", "doi", "ty  -", "ris"}, {{1.9f, {Bibliography}}}},
    {"bank_statement_or_ledger", {"ofx", "trnamt", "mt940", ":61:", "camt.053", "qif", "xbrl"},
        {{1.9f, {FinancialLedger}}}},
    {"academic_paper",
        {"abstract", "introduction", "methodology", "references", "bibliography", "ieee", "acm", "arxiv", "theorem",
            "experiment", "evaluation", "et", "al", "paper", "this paper", "we propose", "scoping review", "citations",
            "university", "doi"},
        {{0.55f, {Pdf}}}},
    {"source_code",
        {"fn", "struct", "impl", "pub", "async", "await", "import", "export", "class", "function", "const", "return",
            "interface", "crate", "module", "def", "enum", "trait", "let", "var", "println", "compile"},
        {{1.65f, {Code}}}, 0.95f,
        {{.name_endings = {".rs", ".py", ".ts", ".tsx", ".js", ".jsx", ".go", ".java", ".cpp", ".c", ".h"}}}},
    {"spreadsheet",
        {"csv", "xlsx", "row", "rows", "column", "columns", "cell", "table", "pivot", "formula", "sum", "average",
            "sheet", "workbook", "dataset", "delimiter"},
        {{1.75f, {Xlsx, Csv}}}, 0.95f, {{.name_endings = {".csv", ".xlsx"}}}},
    {"presentation",
        {"slide", "slides", "deck", "pptx", "keynote", "bullet", "agenda", "takeaway", "next steps", "quarter",
            "roadmap", "pitch", "presentation"},
        {{1.75f, {Pptx}}}, 0.95f, {{.name_endings = {".pptx", ".ppt"}}}},
    {"technical_spec",
        {"specification", "architecture", "protocol", "endpoint", "schema", "requirement", "requirements", "interface",
            "latency", "throughput", "api documentation", "system architecture", "rfc", "design doc", "implementation",
            "telemetry"},
        {{0.3f, {Docx}}, {1.25f, {Diagram}}}, 0.55f, {{.in_name = {"spec", "architecture", "rfc"}}}},
    {"meeting_notes",
        {"meeting", "minutes", "attendees", "agenda", "action items", "decisions", "follow-up", "standup", "discussion",
            "owner", "meeting notes", "action item", "participants", "recap"},
        {}, 0.75f, {{.in_name = {"meeting", "minutes", "standup"}}}},
    {"financial_report",
        {"revenue", "ebitda", "quarter", "fiscal", "balance", "margin", "profit", "loss", "cashflow", "earnings",
            "forecast", "balance sheet", "income statement", "quarterly report", "operating", "expenses", "q1", "q2",
            "q3", "q4"},
        {}, 0.75f, {{.in_name = {"financial", "earnings", "q1", "q2", "q3", "q4"}}}},
    {"article",
        {"editorial", "journalist", "headline", "opinion", "essay", "story", "published", "magazine", "newsletter",
            "post", "blog", "author", "readers", "commentary"},
        {{0.4f, {Docx, Html, Mhtml}}, {0.35f, {UiaViewport}}}},
    {"notes",
        {"todo", "checklist", "reminder", "brainstorm", "summary", "scratch", "memo", "notebook", "journal", "thought",
            "notes", "idea", "ideas"},
        {{0.35f, {Markdown, PlainText, Xml, RichMarkup}}}},
};

std::string_view usual_type_of(records::DocumentSourceKind kind)
{
    if (is_one_of(kind, std::array {Pdf, Docx, Html, Mhtml}))
        return "article";
    return kind == Pptx                           ? "presentation"
        : is_one_of(kind, std::array {Xlsx, Csv}) ? "spreadsheet"
        : kind == Code                            ? "source_code"
                                                  : "notes";
}

std::vector<std::string_view> tokens_of(std::string_view text)
{
    auto tokens = text::runs_of(text, [](char32_t c) { return text::is_letter_or_number(c) || c == '-' || c == '_'; });
    std::erase_if(tokens, [](std::string_view token) { return token.size() < 2; });
    return tokens;
}

// How often each word and each pair of neighbouring words stands in a text.
class Counts {
public:
    explicit Counts(std::string_view text)
    {
        std::string_view before;
        for (std::string_view token : tokens_of(text)) {
            ++m_counts[std::string(token)];
            if (!before.empty())
                ++m_counts[std::string(before) + " " + std::string(token)];
            before = token;
        }
    }
    int of(std::string_view words) const
    {
        auto const found = m_counts.find(std::string(words));
        return found == m_counts.end() ? 0 : found->second;
    }

private:
    std::unordered_map<std::string, int> m_counts;
};

// A cue that stands for many types says little about any.
float weight_of(std::string_view cue)
{
    static std::unordered_map<std::string_view, float> const weights = [] {
        std::unordered_map<std::string_view, float> found;
        for (DocumentType const& type : TYPES) {
            for (std::string_view one : type.cues)
                ++found[one];
        }
        for (auto& [one, types] : found)
            types = std::log(float(TYPES.size() + 1) / (types + 1)) + 1;
        return found;
    }();
    float const weight = weights.at(cue);
    return weight * weight;
}

struct Document {
    std::string name;
    std::string text; // with its name
    records::DocumentSourceKind kind;
    Counts counts;
    Counts name_counts;
};

bool applies(Clue const& clue, Document const& document)
{
    auto const in_text = [&](std::string_view words) { return text::contains(document.text, words); };
    auto const is_word = [&](std::string_view word) { return document.counts.of(word) > 0; };
    if (!clue.all_in_text.empty())
        return std::ranges::all_of(clue.all_in_text, in_text)
            && (clue.one_in_text.empty() || std::ranges::any_of(clue.one_in_text, in_text));
    if (!clue.words_of_text.empty())
        return std::ranges::all_of(clue.words_of_text, is_word);
    return text::ends_with_any(document.name, clue.name_endings) || text::contains_any(document.name, clue.in_name)
        || std::ranges::any_of(
            clue.words_of_name, [&](std::string_view word) { return document.name_counts.of(word) > 0; });
}

// Some types are so often claimed by a single word that more is asked for.
bool is_doubtful(DocumentType const& type, Words const& matched, Document const& document)
{
    static constexpr std::string_view CURRENCIES[] = {"$", "€", "£", "¥", "usd", "eur", "gbp"};
    static constexpr std::string_view SHEET_WORDS[] = {
        "xlsx", "csv", "workbook", "spreadsheet", "pivot", "formula", "delimiter"};
    if (type.name == "financial_invoice")
        return matched.size() < 2 && !(matched.size() == 1 && text::contains_any(document.text, CURRENCIES));
    if (type.name == "spreadsheet" && !is_one_of(document.kind, std::array {Xlsx, Csv, OpenDocument}))
        return matched.size() <= 3
            || std::ranges::none_of(matched, [](std::string_view cue) { return is_one_of(cue, SHEET_WORDS); });
    if (type.name == "cad_or_bim_model" && !is_one_of(document.kind, std::array {CadBim, Geospatial}))
        return matched.size() < 2;
    return false;
}

float score_of(DocumentType const& type, Document const& document)
{
    float norm = 0;
    float match = 0;
    Words matched;
    for (std::string_view cue : type.cues) {
        float const weight = weight_of(cue);
        norm += weight;
        if (int const count = document.counts.of(cue)) {
            match += (std::log(float(count)) + 1) * weight;
            matched.push_back(cue);
        }
    }
    float score = match / std::sqrt(norm);
    constexpr float SETTLES_IT = 1;
    bool is_settled = false;
    for (Prior const& prior : type.priors) {
        if (is_one_of(document.kind, prior.kinds)) {
            score += prior.score;
            is_settled |= prior.score >= SETTLES_IT;
        }
    }
    if (std::ranges::any_of(type.clues, [&](Clue const& clue) { return applies(clue, document); }))
        return score + type.bonus;
    // Some words of each type stand in every long text.
    bool const is_vague = !is_settled && matched.size() < std::max<size_t>(4, type.cues.size() * 3 / 10);
    return is_vague || is_doubtful(type, matched, document) ? 0 : score;
}

} // namespace

std::string_view classify_document_type(
    std::string_view excerpt, std::string_view name, records::DocumentSourceKind kind)
{
    constexpr float LEAST = 0.05f;
    std::string const plain_name = text::lower(text::trim(name));
    std::string text = plain_name + "\n" + text::lower(excerpt);
    Counts counts(text);
    Document const document {
        plain_name, std::move(text), kind, std::move(counts), Counts(text::replace_all(plain_name, "_", " "))};
    std::string_view best = usual_type_of(kind);
    float best_score = LEAST;
    for (DocumentType const& type : TYPES) {
        if (float const score = score_of(type, document); score > best_score) {
            best = type.name;
            best_score = score;
        }
    }
    return best;
}

} // namespace vembra::llm
