#include "ingestor/extract_by_kind.h"
#include "ingestor/extractors/professions/clinical.h"
#include "ingestor/extractors/professions/dicom.h"
#include "ingestor/extractors/professions/engineering.h"
#include "ingestor/extractors/professions/finance.h"
#include "ingestor/extractors/professions/legal.h"
#include "ingestor/extractors/professions/maps.h"
#include "ingestor/extractors/professions/x12.h"
#include "support/repeated.h"
#include "support/sections.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor;
using namespace vembra::ingestor::extractors;
using namespace std::string_literals;

namespace {
std::string text_in(ExtractedDocument const& document)
{
    return document.sections.size() == 1 ? document.sections.front().text : "";
}
} // namespace

TEST(Clinical, messages_resources_and_documents_are_read)
{
    auto const read = [](std::string_view file) {
        return text_in(healthcare::extract_clinical_document(bytes_of(file)));
    };
    EXPECT_EQ(read("MSH|^~\\&|APP|FAC|||TS||ADT^A01|123\rPID|||7^MR||Doe^Jane^^||1980|F\r"
                   "OBX||NM|||138|mmol/L\rNTE|||tea \\T\\ rest\\.br\\\\X0A\\ \\\rAL1|||^Nuts\rXXX|||no"),
        "## HL7 v2 Header\nMessage Type: ADT A01 | Source: APP / FAC | Timestamp: TS | Control ID: 123\n"
        "Patient: Doe Jane | MRN/ID: 7 MR | DOB: 1980 | Sex: F\n- : 138 mmol/L\n"
        "Clinical Note: tea & rest\n\\X0A\\ \\\nAllergy: Nuts (Severity: , Reaction: )");
    EXPECT_EQ(read(R"({"resourceType": "Bundle", "entry": [{}, {"resource": {"resourceType": "Patient", "name": [
        {"given": ["Ann", "B"], "family": "Doe"}, {"text": "no"}]}}, {"resource": {"resourceType": "Observation",
        "status": "final", "code": {"coding": [{"code": "1"}, {"display": "no"}]}, "valueQuantity": {"value": 6.30,
        "unit": "g"}, "text": {"div": "<p>a<br>b</p>"}}}, {"resource": {"resourceType": "List", "status": "x"}}]})"),
        "### FHIR Patient\nPatient: Ann B Doe\n### FHIR Observation (final)\nCode: 1\nValue: 6.30 g\n"
        "Narrative:\na\nb");
    EXPECT_EQ(read("<n:ClinicalDocument><title>Plan</title><section><title>Outer</title><text>before<table><tr>"
                   "<td>a<br/>b</td><td/></tr></table></text><section><title>Inner</title><text><list><item>one</item>"
                   "<item>two</item></list></text></section><text>behind</text></section>"),
        "# Plan\n## Outer\nbefore\n| a b |  |\nbehind\n## Inner\n- one\n- two");
}

TEST(Dicom, tells_the_study_in_the_encoding_it_names)
{
    std::string const preamble = std::string(128, '\0') + "DICM";
    std::string const file = preamble + "\x08\0\x05\0CS\x0a\0ISO_IR 126"s + "\x08\0\x60\0CS\x02\0MR"s
        + "\x08\0\x40\x11SQ\0\0\xff\xff\xff\xff"s + "\xfe\xff\0\xe0\xff\xff\xff\xff"s
        + "\x10\0\x10\0PN\x06\0\xc1\xed\xed\xe1^ "s + "\xe0\x7f\x10\0OW\0\0\x08\0\0\0"s;
    auto const read = [&](std::string const& bytes, bool hides) {
        return text_in(healthcare::read_dicom_header(bytes_of(bytes), hides).value_or(Sections()));
    };
    EXPECT_EQ(read(file, false), "Modality: MR\nPatientName: Αννα^\nPixelData: [SKIPPED-HEADER-ONLY]");
    EXPECT_EQ(read(file, true), "Modality: MR\nPatientName: [REDACTED-PHI]\nPixelData: [SKIPPED-HEADER-ONLY]");
    EXPECT_TRUE(healthcare::read_dicom_header(bytes_of(preamble), false)->sections.empty());
    EXPECT_FALSE(healthcare::read_dicom_header(bytes_of(preamble).first(131), false));
}

TEST(X12, says_what_was_claimed)
{
    std::string const envelope = "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       *030101*1253*^*"
                                 "00501*000000905*1*T*>~\n";
    EXPECT_EQ(healthcare::read_x12(bytes_of("\n" + envelope
                  + "GS*HC~\nST*835*1~\nNM1*QC*1*DOE**Q~\nNM1*QC~\n"
                    "SVC*HC>99213*9*8~\nNTE*ADD~")),
        (Sections {{"X12 EDI 835 Summary",
            "X12 Envelope: Sender=SENDER | Receiver=RECEIVER | Date=030101\n"
            "Transaction Set: 835 (Health Care Claim Payment/Remittance) | Control=1\nEntity (QC): DOE Q [ID: ]\n"
            "Service: HC:99213 | Charge=$9 | Paid=$8"}}));
    EXPECT_TRUE(healthcare::read_x12(bytes_of(envelope).first(105)).empty());
    EXPECT_TRUE(healthcare::read_x12(bytes_of("ISA\u00e9" + envelope)).empty()); // half a character parts nothing
}

TEST(Finance, payments_become_tables)
{
    auto const read = [](std::string_view file, bool masks = false) {
        return text_in(finance::extract_financial_document(bytes_of(file), masks));
    };
    std::string const ofx =
        "OFXHEADER:100\n<OFX><ACCTID>123456789<BANKID>1<BANKID>2<STMTTRN><DTPOSTED>20240304120000[-5:EST]"
        "<NAME>A&amp;B|C<MEMO>x</MEMO><MEMO>y</STMTTRN><BALAMT>5</OFX>";
    std::string const table = " | Bank ID: 1 | Ledger Balance: 5\n\n| Date | Type | Name | Memo | Amount | FITID |\n"
                              "| --- | --- | --- | --- | --- | --- |\n| 2024-03-04 |  | A&B\\|C | y |  |  |";
    EXPECT_EQ(read(ofx), "Account: 123456789" + table);
    EXPECT_EQ(read(ofx, true), "Account: ****6789" + table);
    EXPECT_EQ(read("!Account\nNHome\nTBank\n^\n!Type:Bank\nD1/2\nT-5\nU-6\nPShop\n^\nPLast"),
        "QIF Account Type: Bank\n\n| Date | Payee | Category | Memo | Amount |\n| --- | --- | --- | --- | --- |\n"
        "| 1/2 | Shop |  |  | -5 |\n|  | Last |  |  |  |");
    EXPECT_EQ(read(":20:R\n:25:12345\n:86:first\n:61:one\ntwo\n:86:rent\nMay\n:86:more\n-}", true),
        "Reference: R | Account: ****2345 | Narrative: first\n\n"
        "| Statement Line (:61:) | Remittance Narrative (:86:) |\n| --- | --- |\n| one two | rent May more |");
    EXPECT_EQ(
        read(":20:R\n:25:1\n:61:2603040304D12,50NMSC\n:86:020?00CARD PAYMENT?20Coffee Bar\n:61:260305RD2500,NTRF\n-}"),
        "Reference: R | Account: 1\n\n| Statement Line (:61:) | Remittance Narrative (:86:) |\n| --- | --- |\n"
        "| 2026-03-04 -12,50 NMSC | CARD PAYMENT Coffee Bar |\n| 2026-03-05 2500, NTRF |  |");
    EXPECT_EQ(
        read("<Document><IBAN>DE12</IBAN><Ntry><Amt Ccy=\"EUR\">2.00</Amt><CdtDbtInd>DBIT</CdtDbtInd><Dt>2013</Dt>"
             "<TxAmt><Amt Ccy=\"USD\">3</Amt></TxAmt><Nm>Shop</Nm><Ustrd>tea</Ustrd></Ntry></Document>"),
        "ISO 20022 Account IBAN: DE12\n\n| Date | CR/DR | Amount | Remittance Info |\n| --- | --- | --- | --- |\n"
        "| 2013 | DBIT | 2.00 EUR | Shop tea |");
    EXPECT_EQ(read("<xbrl><a:Assets contextRef='c' unitRef='EUR'> 12\n</a:Assets><b contextRef='c'/></xbrl>"),
        "- a:Assets [EUR] (c): 12");
}

TEST(Legal, load_files_and_transcripts_keep_their_references)
{
    auto const read = [](std::string_view file) { return legal::extract_legal_load_file(bytes_of(file)); };
    Sections const rows = read("\xfeID\xfe\x14\xfeNote\xfe\n"
        + test::repeated("\xfe"
                         "1\xfe\x14\xfeM\xfcller|a\xae"
                         "b\xfe\x14"
                         "c\n",
            26));
    ASSERT_EQ(rows.size(), 2u);
    EXPECT_EQ(rows[1],
        (ExtractedSection {
            "Concordance Load File (Rows 26–26)", "| ID | Note |  |\n| --- | --- | --- |\n| 1 | Müller\\|a; b | c |"}));
    EXPECT_EQ(read("A1,V,I\\1.TIF,Y,,,3\nA2,V,I\\2.TIF,,,,\nA3,V,I\\3.TIF,y,,,x"),
        (Sections {{"Opticon Image Cross-Reference",
            "Doc 1: A1–A2 (4 pages) | Vol: V | Path: I\\1.TIF\nDoc 2: A3–A3 (1 pages) | Vol: V | Path: I\\3.TIF"}}));
    EXPECT_EQ(read("PAGE 12\n 14  Q. Where?\n26 A. Yes.\nPAGE TWO\n--- Page 13 ---\nTHE COURT: Sit.\nword index\nno"),
        (Sections {{.heading = "Deposition Transcript (Pages 12–13)",
            .text = "[Page 12:14] Q. Where?\n26 A. Yes.\nPAGE TWO\n[Page 13] THE COURT: Sit.",
            .page = 12}}));
}

TEST(Models, names_and_notes_are_read)
{
    auto const read = [](std::string_view file) { return text_in(engineering_gis::extract_model(bytes_of(file))); };
    EXPECT_EQ(read("ISO-10303-21;\nFILE_NAME('a;b',\n '$','it''s');\n#1=DIRECTION('x');\n"
                   "#5= IFCWALL('1',#2,'T\\X2\\00FC03B1\\X0\\r \\X\\E9',$);"),
        "FILE_NAME: a;b | it's\nIFCWALL: 1 | Tüαr é");
    EXPECT_EQ(
        read("(kicad_sch\n(title \"Lamp\")\n(symbol \"lib\"\n(property \"Reference\" \"R\"\n(property \"Value\" \"R\"\n"
             "(symbol\n(property \"Reference\" \"R1\" (id 0)\n(property \"Value\" \"10k\")\n"
             "(property \"Footprint\" \"SMD\")\n(label \"say \\\"on\\\"\")\n(text \"a note\""),
        "Title: Lamp\nNet Label: say \"on\"\nNote: a note\nComponent R1: 10k (SMD)");
    EXPECT_EQ(
        read("  0\nMTEXT\n  8\nNOTES\n  3\n{\\fArial|b0;Size\\P\n  1\n%%c5 \\S1^2; \\U+0414\\Lx\\l \\Hno}\n  0\nLINE\n"
             "  1\nno\n  0\nEOF"),
        "[Layer: NOTES] MTEXT: Size\nØ5 1/2 Дx \\Hno");
    std::string mesh = "solid cube" + std::string(70, '\0') + "\x01\0\0\0"s + std::string(50, '\0');
    mesh.replace(84 + 12, 4, "\0\0\x80\x3f"s);
    EXPECT_EQ(read(mesh),
        "Format: Binary STL 3D Mesh (134 bytes)\nHeader: solid cube\nTriangle Facets: 1\n"
        "Bounding Box: X[0.000..1.000], Y[0.000..0.000], Z[0.000..0.000]");
}

TEST(Maps, places_are_named)
{
    auto const read = [](std::string_view file) { return engineering_gis::extract_map(bytes_of(file)); };
    EXPECT_EQ(text_in(read(R"({"type": "FeatureCollection", "features": [{"geometry": {"type": "Point"}, "properties":
        {"name": "Oslo", "pop": 42}}, {"properties": null}, {"properties": {"a": [1]}}]})")),
        "Feature 1 (Point): name=Oslo, pop=42\nFeature 3 (Geometry): a=[1]");
    ExtractedDocument const map =
        read("<kml><Document><name>Trip</name><Placemark><name>Pier</name><description>"
             "<![CDATA[<b>Old</b> pier]]></description><ExtendedData><Data name=\"depth\">"
             "<value>12</value><value>no</value></Data></ExtendedData></Placemark><name>no</name>");
    EXPECT_EQ(text_in(map), "Name: Pier\nDescription: Old pier\ndepth: 12");
    EXPECT_EQ(map.titles.front(), "Trip");
}

TEST(FieldsOfWork, forms_that_no_reader_knows_keep_their_text)
{
    auto const read = [](std::string_view file, records::DocumentSourceKind kind) {
        return text_in(extract_by_kind(kind, bytes_of(file), "a.dat", false).value_or(Sections()));
    };
    EXPECT_EQ(read("UNB+UNOA:1+SENDER'", records::DocumentSourceKind::EdiTransaction), "UNB+UNOA:1+SENDER'");
    EXPECT_EQ(read("<Document><Nm>Miller</Nm></Document>", records::DocumentSourceKind::FinancialLedger), "Nm: Miller");
}
