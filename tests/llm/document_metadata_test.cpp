#include "llm/documents/document_type.h"
#include "llm/documents/executive_summary.h"
#include "llm/documents/metadata.h"

#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::llm;
using enum records::DocumentSourceKind;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

TEST(DocumentMetadata, titles_come_from_what_a_document_says_of_itself)
{
    struct Case {
        std::string_view text, name;
        records::DocumentSourceKind kind;
        std::string_view title;
    };
    Case const cases[] = {
        {"", "quarterly_report-final.pdf", Pdf, "Quarterly Report Final"},
        {"", "myReport.docx", Docx, "myReport"},
        {"", "Notes on the lamp from Skerry Point", PlainText, "Notes on the lamp from Skerry Point"},
        {"Passport: until 2029\nDriving licence: to be renewed in 2033\n", "papers.txt", PlainText, "Papers"},
        {"## Roof\n\n# Harbour museum\n", "meeting.md", Markdown, "Harbour museum"},
        {"# Table of Contents\n## Roof repair\n", "a.md", Markdown, "Roof repair"},
        {"Item,Supplier,Euros\nRoof,Berg,18400\n", "budget.csv", Csv, "Budget"},
        {"A study of lamps\nACM Reference Format: Ada Lovelace. 2023. The light of ski- ing lamps. In Proc.\n", "p.pdf",
            Pdf, "The light of skiing lamps"},
    };
    for (Case const& one : cases)
        EXPECT_EQ(extract_metadata_heuristics(one.text, one.name, one.kind).document_title, one.title) << one.name;
}

TEST(DocumentMetadata, people_and_topics_are_named_only_where_the_text_names_them)
{
    auto const record = extract_metadata_heuristics("The light of lamps\nAuthors: Ada Lovelace; Émile Świątek\n"
                                                    "Keywords: lenses; brass; restoration.\nWritten in Python. "
                                                    "We go to the harbour.\nFor internal use only.\n",
        "paper.txt", PlainText);
    EXPECT_THAT(record.authors_or_creators, ElementsAre("Ada Lovelace", "Émile Świątek"));
    EXPECT_THAT(record.key_topics, ElementsAre("lenses", "brass", "restoration"));
    EXPECT_THAT(record.technologies_and_tools, ElementsAre("Python"));
    EXPECT_EQ(record.confidentiality, "internal");
    auto const letter = extract_metadata_heuristics(
        "Dear Ines,\n\nthe crates arrive on 8 April, in the morning.\n", "letter.txt", PlainText);
    EXPECT_THAT(letter.authors_or_creators, IsEmpty());
    EXPECT_EQ(letter.organization_or_source, std::nullopt);
}

TEST(DocumentType, is_told_by_words_name_and_format)
{
    struct Case {
        std::string_view text, name;
        records::DocumentSourceKind kind;
        std::string_view type;
    };
    Case const cases[] = {
        {"Invoice number 12. Bill to: Harbour museum. Subtotal 18,400 €", "12.pdf", Pdf, "financial_invoice"},
        {"Minutes of the meeting. Attendees: Ines, Tomas. Action items: ask the town.", "m.docx", Docx,
            "meeting_notes"},
        {"This agreement is made between both parties. Governing law: Norway.", "a.pdf", Pdf, "legal_contract"},
        {"First of all, being there was good.", "walk.txt", PlainText, "notes"}, // "irs" and "ein" are no words here
        {"", "syllabus.txt", PlainText, "notes"},
        {"", "x.pdf", Pdf, "article"},
        {"", "x.rtf", Rtf, "notes"},
        {"a,b\n1,2\n", "x.csv", Csv, "spreadsheet"},
    };
    for (Case const& one : cases)
        EXPECT_EQ(classify_document_type(one.text, one.name, one.kind), one.type) << one.name << " " << one.text;
}

TEST(ExecutiveSummary, takes_the_sentences_that_say_most_in_their_order)
{
    std::string const text =
        "Some header\nAbstract: We present a way to clean old lighthouse lamps without acid. The lamp "
        "of Skerry Point was cleaned with warm water and soap. It rained on two of the days in "
        "spring. The results show that the lacquer of the lamp stays whole under warm water.\n"
        "References\nAll of this was never said by anybody in the references of lamps.\n";
    std::string const summary = extract_executive_summary(text, "Cleaning lighthouse lamps", PlainText);
    EXPECT_THAT(summary, HasSubstr("We present a way to clean old lighthouse lamps"));
    EXPECT_THAT(summary, Not(HasSubstr("never said")));
    EXPECT_LT(summary.find("We present"), summary.find("lacquer"));
    EXPECT_EQ(extract_executive_summary("", " ", Pdf),
        "Document 'Untitled Document' (pdf) is indexed in Vembra's peravinth local memory for full-text FTS5 and Int8 "
        "semantic retrieval.");
}

TEST(DocumentIntelligence, reads_what_a_model_writes)
{
    auto const read = records::read_document_intelligence(
        R"({"document_title": "T", "document_type": "article", "executive_summary": "S", "tags": [1]})");
    ASSERT_TRUE(read);
    EXPECT_EQ(read->document_title, "T");
    for (std::string_view broken :
        {R"({"documentTitle": "a", "document_title": "a", "documentType": "b", "executiveSummary": "c"})",
            R"({"documentTitle": "a", "documentType": "b"})",
            R"({"documentTitle": "a", "documentType": "b", "executiveSummary": "c", "keyTopics": "AI"})", "3"})
        EXPECT_FALSE(records::read_document_intelligence(broken)) << broken;
}
