#include "ingestor/extractors/data/notebook_data.h"
#include "ingestor/extractors/data/xml_documents.h"
#include "support/compound_files.h"
#include "support/repeated.h"
#include "support/sections.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor;
using namespace vembra::ingestor::extractors;
using notebook_data::extract_notebook;
using notebook_data::extract_structured_data;

TEST(Xml, outlines_and_notes_read_like_such)
{
    EXPECT_EQ(
        extract_xml(
            bytes_of("<opml><outline text='A &amp; B' _note=' n '><outline><outline text='c' _note='d'/></outline>"
                     "</outline><outline text='e'/></opml>"))
            .value(),
        (Sections {{"OPML Outline", "- A & B\n  > n\n    - c\n      > d\n- e"}}));
    EXPECT_EQ(
        extract_xml(bytes_of("<en-export><note><title>Plan</title><content><![CDATA[<en-note><div>Buy "
                             "<b>ropes</b></div></en-note>]]>"
                             "</content><tag>sea</tag><tag>boat</tag><resource><data>QUJD</data></resource></note>"
                             "<note><title> </title><content/></note></en-export>"))
            .value(),
        (Sections {{"Note: Plan", "Tags: sea, boat\n\nBuy ropes"}}));
    EXPECT_EQ(extract_xml(bytes_of("<a><b>one &lt; two</b> <c/>three</a>")).value(),
        (Sections {{"Section", "b: one < two\na: three"}}));
    for (std::string_view const line_end : {"\n", ""}) {
        std::string picture;
        for (int line = 0; line < 5; ++line)
            (picture += line_end) += "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9";
        EXPECT_EQ(extract_xml(bytes_of("<a><p>one</p><binary>" + picture + "==</binary></a>")).value(),
            (Sections {{"Section", "p: one"}}));
    }
    EXPECT_TRUE(extract_xml(bytes_of("<a></b>")).error().message.starts_with("XML parse error: "));
}

TEST(Notebook, cells_come_with_their_outputs)
{
    EXPECT_EQ(
        extract_notebook(bytes_of(R"({"cells": [{"cell_type": "markdown", "source": ["# A\n", "text"]}, {"source": ""},
        {"cell_type": "code", "source": "1+1", "outputs": [{"data": {"text/plain": "2", "image/png": "x"}}, {"text": ["a", "b"]}]}]})"))
            .value(),
        (Sections {{"Cell 1 (markdown)", "# A\ntext"}, {"Cell 3 (code)", "```python\n1+1\n```\n\nOutput:\n2\nab"}}));
    EXPECT_TRUE(extract_notebook(bytes_of("{")).error().message.starts_with("Invalid Jupyter Notebook JSON: "));
}

TEST(StructuredData, values_stand_under_their_names)
{
    struct Case {
        char const* path;
        std::string content;
        Sections sections;
    };
    std::string const footer = "schema\1_id\2customer_name\3x1";
    Case const CASES[] = {
        {"a.json", R"({"b": {"z": [1, " x ", null]}, "a": true})",
            {{"JSON (Entries 1–3)", "b.z[0]: 1\nb.z[1]: x\na: true"}}},
        {"a.json", "{broken\n# no\n", {{"JSON (Entries 1–1)", "{broken"}}},
        {"a.jsonl", "{\"a\": 1}\n{oops\n", {{"JSONL (Entries 1–2)", "record[0].a: 1\nrecord[1]: {oops"}}},
        {"a.toml", "x = 1\n[[tool.b]]\n# no\ny = 2", {{"Section: Root", "x = 1"}, {"Section: tool.b", "y = 2"}}},
        {"a.yaml", "a:\n  - b  \n# no\n", {{"YAML (Entries 1–2)", "a:\n  - b"}}},
        {"a.parquet", "PAR1...." + footer + test::little_endian_bytes(footer.size(), 4) + "PAR1",
            {{"Parquet Columnar Dataset",
                "Apache Parquet Columnar Dataset (43 bytes)\nSchema & Metadata Identifiers: schema, _id, "
                "customer_name"}}},
    };
    for (Case const& c : CASES)
        EXPECT_EQ(extract_structured_data(bytes_of(c.content), c.path).value(), c.sections);
    EXPECT_EQ(extract_structured_data(bytes_of("text"), "a.parquet").error().message,
        "Invalid Apache Parquet file: missing PAR1 header magic");
    // A long name over very many values would fill the memory.
    std::string const many = "{\"" + std::string(100'000, 'k') + "\": [" + test::repeated("1,", 1'000) + "1]}";
    size_t size = 0;
    ExtractedDocument const repeated = extract_structured_data(bytes_of(many), "a.json").value();
    for (ExtractedSection const& section : repeated.sections)
        size += section.text.size();
    EXPECT_LT(size, 1'100'000u);
}
