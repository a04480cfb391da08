#include "formats/mime.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::formats;

namespace {

std::string text_of_part(std::string_view raw)
{
    auto const part = extract_mime_part(raw);
    return part ? part->text : "nothing";
}

} // namespace

TEST(Mime, headers_are_unfolded_and_decoded)
{
    MailParts const mail =
        split_mail_headers("Subject: Long\r\n\tsubject\r\nsubject: second\r\nX: =?utf-8?B?w6Q=?= "
                           "=?ISO-8859-1?q?=E4_b?= c =?x\r\nY: =?utf-8?q?Pr=C3?=\r\n =?UTF-8*de?b?tnRva29sbA==?=\r\n"
                           "Z: M\xfcller\r\n\r\nbody\n\nmore");
    EXPECT_EQ(mail.decoded_header("subject"), "Long subject");
    EXPECT_EQ(mail.decoded_header("x"), "ää b c =?x");
    EXPECT_EQ(mail.decoded_header("y"), "Prötokoll"); // one word in pieces, cut within a character
    EXPECT_EQ(mail.decoded_header("z"), "Müller");
    EXPECT_EQ(mail.body, "body\n\nmore");
    EXPECT_EQ(split_mail_headers("A: b").body, "");
}

TEST(Mime, each_part_is_decoded_by_its_own_charset)
{
    EXPECT_EQ(text_of_part("Content-Type: multipart/mixed; boundary=\"b\"\n\npreamble\n--b\n"
                           "Content-Type: text/plain; charset=iso-8859-1\n\nM\xfcller\n--b\n"
                           "Content-Type: text/plain; charset=utf-8\nContent-Transfer-Encoding: quoted-printable\n\n"
                           "gr=C3=BC=\n=C3=9Fe= \r\n=4\n--b\n"
                           "Content-Type: image/png\n\nnoise\n--b\n\n"
                           "no headers\n\nat all\n--b--\nepilogue"),
        "Müller\n\ngrüße=4\n\nno headers\n\nat all");
}

TEST(Mime, alternatives_give_the_html)
{
    constexpr std::string_view MAIL = "Content-Type: Multipart/Alternative; boundary=ab\r\n\r\n--ab\r\n\r\nplain\r\n"
                                      "--ab\r\nContent-Type: text/html\r\nContent-Transfer-Encoding: BASE64\r\n\r\n"
                                      "PGI+cmlj\r\naDwvYj4=\r\n--ab--";
    EXPECT_EQ(text_of_part(MAIL), "rich");
    // So does a page that comes with its pictures.
    EXPECT_EQ(text_of_part("Content-Type: multipart/alternative; boundary=a\n\n--a\n\nplain\n--a\n"
                           "Content-Type: multipart/related; boundary=b\n\n--b\nContent-Type: text/html\n\nrich\n--b\n"
                           "Content-Type: image/png\n\nnoise\n--b--\n--a--"),
        "rich");
    // "--ab" begins the inner boundary, too.
    EXPECT_EQ(
        text_of_part("Content-Type: multipart/mixed; boundary=a\n\n--a\n" + std::string(MAIL) + "\n--a--"), "rich");
}

TEST(Mime, a_type_that_is_none_means_text)
{
    EXPECT_EQ(text_of_part("Content-Type: text; charset=us-ascii\n\nold mail"), "old mail");
    EXPECT_EQ(text_of_part("Content-Type: image/png\n\nold mail"), "nothing");
}

TEST(Mime, an_attached_message_reads_like_one)
{
    EXPECT_EQ(text_of_part(
                  "Content-Type: message/rfc822\n\nSubject: =?utf-8?q?=C3=A4?=\nContent-Transfer-Encoding: base64\n\n"
                  "aGVsbG8=\n"),
        "Subject: ä\n\nhello");
    // In a digest everything is a message, said so or not.
    EXPECT_EQ(text_of_part("Content-Type: multipart/digest; boundary=b\n\n--b\n\nSubject: one\n\nhello\n"
                           "--b\nContent-Type: message/rfc822\n\nSubject: two\n\nhello\n--b--"),
        "Subject: one\n\nhello\n\nSubject: two\n\nhello");
}

TEST(Mime, nesting_ends)
{
    auto const nested = [](int levels) {
        std::string mail = "\n\ndeep";
        for (int i = levels; i > 0; --i) {
            std::string const boundary = "x" + std::to_string(i) + "x";
            mail = "Content-Type: multipart/mixed; boundary=" + boundary + "\n\n--" + boundary + "\n" + mail + "\n--"
                + boundary + "--";
        }
        return mail;
    };
    EXPECT_EQ(text_of_part(nested(8)), "deep");
    EXPECT_EQ(text_of_part(nested(9)), "nothing");
}

TEST(Mime, decodes_what_is_left_of_broken_base64)
{
    EXPECT_EQ(text_of(decode_base64_lenient("aGVs\nbG8")), "hel");
    EXPECT_EQ(text_of(decode_base64_lenient("aGVsbG8=ignored")), "hello");
    EXPECT_EQ(text_of(decode_base64_lenient("aA==")), "h");
}
