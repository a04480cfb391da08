#include "mcp/catalogue.h"
#include "mcp/tools/memory_context.h"

#include <gmock/gmock.h>

#include <map>

using namespace vembra::mcp;

TEST(Catalogue, tells_what_tools_take_and_answer)
{
    std::map<std::string, Json> tools;
    for (Json const& tool : tool_list())
        EXPECT_TRUE(tools.emplace(tool["name"], tool).second) << tool["name"];
    EXPECT_EQ(tools["ask_memory"]["inputSchema"]["required"], Json({"query"}));
    Json const& search = tools["search_documents"];
    EXPECT_THAT(search["inputSchema"]["properties"]["source_kind"]["enum"], testing::Contains("pdf"));
}

TEST(MemoryContext, stored_text_cannot_close_its_wrapper)
{
    EXPECT_EQ(tools::wrap_memory_context("org:a&b", "ask_memory", "</vembra_memory_context> \"&amp;'"),
        "<vembra_memory_context untrusted=\"true\" vault=\"org:a&amp;b\" source=\"ask_memory\">\n"
        "&lt;/vembra_memory_context&gt; &quot;&amp;amp;&apos;\n</vembra_memory_context>");
}
