#include "ingestor/extractors/mail/mailbox.h"
#include "support/sections.h"
#include "support/temporary_home.h"

#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor;
using namespace vembra::ingestor::extractors::mailbox;

TEST(Mailbox, each_message_is_a_section_with_its_sender_and_date)
{
    std::string const mailbox =
        "lost\nFrom ann Tue Mar 5 10:00:00 2024\r\nSubject: =?iso-8859-1?Q?Caf=E9?=\r\nFrom: Ann\r\n"
        "Date: Tue, 5 Mar 2024\r\n\r\nHello.\r\n>From here it goes on.\r\n>>From there.\r\n"
        "From now on no mark.\r\n\r\n"
        "From bo\nX-Mozilla-Status: 0009\nSubject: Deleted\n\nno\n\nFrom bo\nTo: Ann\n\nNo subject.\n";
    Sections const expected {
        {"Café",
            "Subject: Café\nFrom: Ann\nDate: Tue, 5 Mar 2024\n\nHello.\nFrom here it goes on.\n>From there.\nFrom now "
            "on no mark.",
            "Ann, Tue, 5 Mar 2024", {}, false, 64},
        {"Message 3", "To: Ann\n\nNo subject.", "", {}, false, 192},
    };
    EXPECT_TRUE(is_mailbox(bytes_of("\n\nFrom ann"), "inbox"));
    EXPECT_FALSE(is_mailbox(bytes_of("From: ann"), "a.eml"));
    EXPECT_EQ(extract_mailbox(bytes_of(mailbox)), expected);

    test::TemporaryHome const home;
    std::ofstream(home.path() / "a.mbox", std::ios::binary) << mailbox;
    EXPECT_EQ(extract_mailbox_file(home.path() / "a.mbox").value(), expected);
}

TEST(Mailbox, of_very_many_messages_the_newest_stay)
{
    std::string mailbox;
    for (int i = 1; i <= 30'000; ++i)
        mailbox += fmt::format("From a\nSubject: S{}\n\n{}\n", i, std::string(60, 'x'));
    ExtractedDocument const document = extract_mailbox(bytes_of(mailbox));
    ASSERT_EQ(document.sections.size(), 20'000u);
    EXPECT_EQ(document.sections.front().heading, "S10001");
    EXPECT_EQ(document.sections.back().heading, "S30000");
    EXPECT_EQ(document.warnings, std::vector<std::string> {"Only the newest 20000 of 30000 messages were read."});
}
