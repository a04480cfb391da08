#include "formats/xml_reader.h"

#include <gtest/gtest.h>

using namespace vembra::formats;

namespace {

std::string events(std::string_view text)
{
    std::string result;
    XmlReader xml(text);
    while (xml.next()) {
        switch (xml.event()) {
        case XmlReader::Event::Start:
            result += "(" + std::string(xml.name());
            break;
        case XmlReader::Event::End:
            result += ")";
            break;
        case XmlReader::Event::Empty:
            result += "[" + std::string(xml.name()) + "]";
            break;
        case XmlReader::Event::Text:
            result += "'" + xml.text().value_or("?") + "'";
            break;
        }
    }
    return result + xml.error().value_or("");
}

} // namespace

TEST(XmlReader, gives_events_in_order)
{
    EXPECT_EQ(events("<?xml version='1.0'?><!DOCTYPE a [<!ENTITY b \"<c>\">]><a x='>'><!-- <no> --><w:b/>"
                     "1 &lt; &#50;<![CDATA[ & ]]></a >\n"),
        "(a[w:b]'1 < 2'' & ')'\n'");
    EXPECT_EQ(events("<a>&bomb;</a>"), "(a'?')");
    EXPECT_EQ(events("<a>left open"), "(a'left open'");
    EXPECT_EQ(events(""), "");
}

TEST(XmlReader, keeps_what_stands_before_a_fault)
{
    EXPECT_EQ(events("<a>1<b>2</a>"), "(a'1'(b'2'expected </b>, found </a>");
    EXPECT_EQ(events("1</a>"), "'1'</a> without a start tag");
    EXPECT_EQ(events("1<a x='>"), "'1'tag without an end");
    EXPECT_EQ(events("1<!--"), "'1'comment without an end");
    std::string deep;
    for (int i = 0; i < 100'000; ++i)
        deep += "<a>";
    EXPECT_TRUE(events(deep).ends_with("elements are nested too deeply"));
}

TEST(XmlReader, gives_attribute_values_as_written)
{
    XmlReader xml(R"(<a  r:id = 'x&amp;y' bare w:id="1" broken=2 w:id="3" empty="" open="4/>)");
    EXPECT_FALSE(xml.next()); // the last quote is open, and so is the tag
    xml = XmlReader(R"(<a  r:id = 'x&amp;y' bare w:id="1" broken=2 w:id="3" empty=""/>)");
    ASSERT_TRUE(xml.next());
    EXPECT_EQ(xml.xml_attribute_value("r:id"), "x&amp;y");
    EXPECT_EQ(xml.xml_attribute_value("w:id"), "1");
    EXPECT_EQ(xml.xml_attribute_value("empty"), "");
    EXPECT_EQ(xml.xml_attribute_value("bare"), std::nullopt);
    EXPECT_EQ(xml.xml_attribute_value("id"), std::nullopt);
    EXPECT_EQ(xml.attributes().size(), 3u);
}
