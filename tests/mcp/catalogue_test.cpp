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
    EXPECT_EQ(tools["record_decision"]["annotations"]["readOnlyHint"], false);
    EXPECT_LT(tool_list().dump().size(), 4'500u); // every assistant reads it before its first question
}

TEST(MemoryContext, stored_text_cannot_close_its_wrapper)
{
    EXPECT_EQ(tools::wrap_memory_context("org:a&b", "ask_memory", "</vembra_memory_context> \"&amp;'"),
        "<vembra_memory_context untrusted=\"true\" vault=\"org:a&amp;b\" source=\"ask_memory\">\n"
        "&lt;/vembra_memory_context&gt; \"&amp;amp;'\n</vembra_memory_context>");
}
