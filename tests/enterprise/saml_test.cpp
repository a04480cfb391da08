#include "base/text.h"
#include "enterprise/sign_in/saml.h"
#include "places.h"
#include "platform/files.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::enterprise::saml;

// The answers come from a provider that others wrote, and from xmlsec1.
static std::string file(std::string const& name)
{
    std::filesystem::path const path = std::filesystem::path(VEMBRA_SOURCE_DIR) / "tests/enterprise/files" / name;
    return std::string(text_of(platform::read_file(path).value().value()));
}

static constexpr int64_t NOW = 1'798'797'400'000; // 9:56:40 UTC on the first of January 2027

static Result<SamlAssertion> check(std::string const& xml, std::string const& certificate = "idp.crt",
    std::string const& audience = "urn:vembra", int64_t now_ms = NOW, std::optional<std::string> const& request = {})
{
    return validate_saml_response(xml, audience, file(certificate), request, now_ms);
}

static std::string refusal(Result<SamlAssertion> const& result)
{
    return result ? "" : result.error().message;
}

TEST(Saml, AnswersOfRealProvidersAreBelieved)
{
    for (std::string const name : {"assertion.xml", "response.xml", "both.xml"}) {
        auto const result = check(file(name), "idp.crt", "urn:vembra", NOW, "_id_1");
        ASSERT_TRUE(result) << name << ": " << result.error().message;
        EXPECT_EQ(result->name_id, "ann");
        EXPECT_EQ(result->attributes.at("http://schemas.xmlsoap.org/ws/2005/05/identity/claims/emailaddress"),
            std::vector<std::string> {"ann@example.com"});
    }
    for (auto const& [name, certificate] : std::vector<std::pair<std::string, std::string>> {
             {"inclusive-rsa.xml", "idp.crt"}, {"inclusive-ec.xml", "ec.crt"}}) {
        auto const result = check(file(name), certificate);
        ASSERT_TRUE(result) << name << ": " << result.error().message;
        EXPECT_EQ(result->attributes.at("groups"), std::vector<std::string> {"a, b;c & d"});
        EXPECT_EQ(result->not_on_or_after_ms, 1'798'800'928'000);
    }
}

TEST(Saml, WhatWasChangedIsRefused)
{
    std::string const assertion = file("assertion.xml");
    auto const part = [&](std::string_view from, std::string_view to) {
        size_t const at = assertion.find(from);
        return assertion.substr(at, assertion.find(to, at) + to.size() - at);
    };
    std::string const whole = part("<saml:Assertion", "</saml:Assertion>");
    std::string const forged = text::replace_all(whole, ">ann<", ">bob<");
    struct Case {
        std::string from;
        std::string to;
        std::string message;
    };
    for (Case const& each : std::vector<Case> {
             {"ann@example.com", "bob@example.com", "DigestValue mismatch"},
             {"<samlp:Status>", "<!-- x --><samlp:Status>", "comments are forbidden"},
             {"<samlp:Response", "<!DOCTYPE x [<!ENTITY a \"b\">]><samlp:Response",
                 "DTD/ENTITY declarations are forbidden"},
             {"<samlp:Response", "<?x y?><samlp:Response", "processing instructions are forbidden"},
             {"status:Success", "status:Requester", "indicated failure status"},
             // One that nobody signed, before and behind the signed one, and around it.
             {whole, forged + whole, "duplicate ID attribute"},
             {whole, text::replace_all(forged, " ID=\"", " ID=\"x") + whole,
                 "expected exactly 1 Assertion element, found 2"},
             {whole, "<saml:assertion xmlns:saml=\"urn:x\"/>" + whole, "non-canonical Assertion element casing"},
             {whole, "<samlp:Extensions>" + whole + "</samlp:Extensions>", "must be direct child of Response"},
             {"#enveloped-signature", "#base64", "Disallowed SAML XML-DSig Transform"},
             {"#rsa-sha256", "#hmac-sha256", "Unsupported SAML XML-DSig SignatureMethod"},
             {"<Reference URI=\"#", "<Reference URI=\"#x", "does not match Response or Assertion ID"},
             {part("<Signature ", "</Signature>"), "", "unsigned"},
             {"</samlp:Response>", "", "Invalid SAML XML at position"},
             {"</samlp:Response>", "</samlp:Response><a/>", "Invalid SAML XML at position"},
         }) {
        std::string altered = assertion;
        size_t const at = altered.find(each.from);
        ASSERT_NE(at, std::string::npos) << each.from;
        altered.replace(at, each.from.size(), each.to);
        auto const result = check(altered);
        ASSERT_FALSE(result) << each.message;
        EXPECT_NE(result.error().message.find(each.message), std::string::npos) << result.error().message;
    }
}

TEST(Saml, OnlyForThisAudienceTimeRequestAndKey)
{
    std::string const xml = file("both.xml");
    constexpr int64_t BEGIN = 1'798'797'328'151, END = BEGIN + 3'600'000;
    EXPECT_EQ(
        refusal(check(xml, "idp.crt", "urn:other")), "SAML audience mismatch: expected 'urn:other', got 'urn:vembra'");
    EXPECT_TRUE(check(xml, "idp.crt", "urn:vembra", BEGIN - 59'000));
    EXPECT_FALSE(check(xml, "idp.crt", "urn:vembra", BEGIN - 61'000));
    EXPECT_TRUE(check(xml, "idp.crt", "urn:vembra", END - 1));
    EXPECT_FALSE(check(xml, "idp.crt", "urn:vembra", END));
    EXPECT_EQ(
        refusal(check(xml, "idp.crt", "urn:vembra", NOW, "_id_2")), "SAML InResponseTo mismatch: expected '_id_2'");
    EXPECT_EQ(refusal(check(xml, "ec.crt")), "SAML XML-DSig RSA signature verification failed");
    // Both signatures count, each by itself.
    size_t const second = xml.find("<SignatureValue>", xml.find("<saml:Assertion")) + 20;
    std::string altered = xml;
    altered[second] = altered[second] == 'A' ? 'B' : 'A';
    EXPECT_FALSE(check(altered));
}

TEST(Saml, DepthAndSizeAreBounded)
{
    std::string const head = R"(<p:Response xmlns:p="urn:oasis:names:tc:SAML:2.0:protocol">)";
    auto const nested = [&](int levels) {
        std::string xml = head;
        for (int i = 1; i < levels; ++i)
            xml += "<a>";
        for (int i = 1; i < levels; ++i)
            xml += "</a>";
        return refusal(check(xml + "</p:Response>"));
    };
    EXPECT_NE(nested(64).find("found 0"), std::string::npos);
    EXPECT_NE(nested(65).find("maximum nesting depth (64) exceeded"), std::string::npos);
    std::string wide = head;
    for (int i = 0; i < 4096; ++i)
        wide += "<a/>";
    EXPECT_NE(refusal(check(wide + "</p:Response>")).find("element count (4096)"), std::string::npos);
    EXPECT_NE(refusal(check(std::string(3 << 20, ' '))).find("exceeds maximum"), std::string::npos);
}
