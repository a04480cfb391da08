#include "enterprise/sign_in/saml.h"

#include "base/base64.h"
#include "base/lists.h"
#include "base/text.h"
#include "base/time.h"
#include "crypto/hash.h"
#include "crypto/public_key.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>
#include <libxml/SAX2.h>
#include <libxml/c14n.h>
#include <libxml/parser.h>
#include <libxml/parserInternals.h>
#include <memory>
#include <set>

namespace vembra::enterprise::saml {

namespace {

constexpr std::string_view PROTOCOL = "urn:oasis:names:tc:SAML:2.0:protocol";
constexpr std::string_view ASSERTION = "urn:oasis:names:tc:SAML:2.0:assertion";
constexpr std::string_view SIGNATURE = "http://www.w3.org/2000/09/xmldsig#";
constexpr std::string_view ENVELOPED = "http://www.w3.org/2000/09/xmldsig#enveloped-signature";

constexpr size_t MOST_BYTES = 2 << 20;
constexpr int MOST_LEVELS = 64;
constexpr int MOST_ELEMENTS = 4096;
constexpr int64_t CLOCK_TOLERANCE_MS = MINUTE_MS;

auto refuse(std::string reason)
{
    return fail(ErrorCode::Invalid, "SAML XML rejected: " + std::move(reason));
}

std::string_view view(xmlChar const* text)
{
    return text ? std::string_view(reinterpret_cast<char const*>(text)) : std::string_view();
}

// --- Reading. Whatever could change what the text means, or cost more than its length, ends the parser.

struct Limits {
    int open = 0;
    int elements = 0;
    std::string refusal;
};

void stop(void* context, std::string reason)
{
    auto* const parser = static_cast<xmlParserCtxt*>(context);
    auto& limits = *static_cast<Limits*>(parser->_private);
    if (limits.refusal.empty())
        limits.refusal = std::move(reason);
    ::xmlStopParser(parser);
}

void on_document_type(void* context, xmlChar const*, xmlChar const*, xmlChar const*)
{
    stop(context, "DTD/ENTITY declarations are forbidden");
}

void on_comment(void* context, xmlChar const*)
{
    stop(context, "XML comments are forbidden");
}

void on_instruction(void* context, xmlChar const*, xmlChar const*)
{
    stop(context, "XML processing instructions are forbidden");
}

void on_start(void* context, xmlChar const* name, xmlChar const* prefix, xmlChar const* uri, int namespaces,
    xmlChar const** declared, int attributes, int defaulted, xmlChar const** values)
{
    auto& limits = *static_cast<Limits*>(static_cast<xmlParserCtxt*>(context)->_private);
    if (++limits.open > MOST_LEVELS)
        return stop(context, fmt::format("maximum nesting depth ({}) exceeded", MOST_LEVELS));
    if (++limits.elements > MOST_ELEMENTS)
        return stop(context, fmt::format("maximum element count ({}) exceeded", MOST_ELEMENTS));
    ::xmlSAX2StartElementNs(context, name, prefix, uri, namespaces, declared, attributes, defaulted, values);
}

void on_end(void* context, xmlChar const* name, xmlChar const* prefix, xmlChar const* uri)
{
    --static_cast<Limits*>(static_cast<xmlParserCtxt*>(context)->_private)->open;
    ::xmlSAX2EndElementNs(context, name, prefix, uri);
}

struct FreeDocument {
    void operator()(xmlDoc* document) const { ::xmlFreeDoc(document); }
};
using Document = std::unique_ptr<xmlDoc, FreeDocument>;

Result<Document> parse(std::string_view xml)
{
    if (xml.size() > MOST_BYTES)
        return refuse(fmt::format("document size ({} bytes) exceeds maximum ({} bytes)", xml.size(), MOST_BYTES));
    if (text::trim(xml).empty())
        return refuse("empty document");
    std::unique_ptr<xmlParserCtxt, decltype(&::xmlFreeParserCtxt)> const parser(
        ::xmlNewParserCtxt(), ::xmlFreeParserCtxt);
    if (!parser)
        return refuse("no memory");
    Limits limits;
    parser->_private = &limits;
    parser->sax->internalSubset = on_document_type;
    parser->sax->comment = on_comment;
    parser->sax->processingInstruction = on_instruction;
    parser->sax->startElementNs = on_start;
    parser->sax->endElementNs = on_end;
    constexpr int OPTIONS = XML_PARSE_NONET | XML_PARSE_NOCDATA | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
    Document document(::xmlCtxtReadMemory(parser.get(), xml.data(), int(xml.size()), nullptr, "UTF-8", OPTIONS));
    if (!limits.refusal.empty())
        return refuse(limits.refusal);
    if (!document || !::xmlDocGetRootElement(document.get())) {
        xmlError const* const error = ::xmlCtxtGetLastError(parser.get());
        return fail(ErrorCode::Invalid,
            fmt::format("Invalid SAML XML at position {}: {}", ::xmlByteConsumed(parser.get()),
                text::trim(error && error->message ? error->message : "no XML")));
    }
    return document;
}

// --- The tree.

std::string_view name_of(xmlNode const* node)
{
    return view(node->name);
}
std::string_view namespace_of(xmlNode const* node)
{
    return node->ns ? view(node->ns->href) : std::string_view();
}
bool is_element(xmlNode const* node, std::string_view uri, std::string_view name)
{
    return node->type == XML_ELEMENT_NODE && name_of(node) == name && namespace_of(node) == uri;
}

std::vector<xmlNode*> children(xmlNode const* parent, std::string_view uri, std::string_view name)
{
    std::vector<xmlNode*> found;
    for (xmlNode* child = parent ? parent->children : nullptr; child; child = child->next) {
        if (is_element(child, uri, name))
            found.push_back(child);
    }
    return found;
}
xmlNode* child(xmlNode const* parent, std::string_view uri, std::string_view name)
{
    auto const found = children(parent, uri, name);
    return found.empty() ? nullptr : found.front();
}

std::string own(xmlChar* text)
{
    std::string const copy(view(text));
    ::xmlFreeFunc free = nullptr; // xmlFree is a variable, for which the library would be loaded at each start
    ::xmlMemGet(&free, nullptr, nullptr, nullptr);
    free(text);
    return copy;
}

// All texts within, trimmed. Nothing when there are none.
std::optional<std::string> text_of_node(xmlNode const* node)
{
    if (!node)
        return std::nullopt;
    std::string const whole = own(::xmlNodeGetContent(node));
    std::string_view const trimmed = text::trim(whole);
    return trimmed.empty() ? std::nullopt : std::optional<std::string>(trimmed);
}

std::optional<std::string> attribute(xmlNode const* node, std::string_view name)
{
    for (xmlAttr* each = node ? node->properties : nullptr; each; each = each->next) {
        if (text::equals_ignoring_ascii_case(view(each->name), name))
            return own(::xmlNodeListGetString(node->doc, each->children, 1));
    }
    return std::nullopt;
}
std::optional<std::string> trimmed_attribute(xmlNode const* node, std::string_view name)
{
    auto const value = attribute(node, name);
    return value ? std::optional<std::string>(text::trim(*value)) : std::nullopt;
}

struct Structure {
    xmlNode* response = nullptr;
    xmlNode* assertion = nullptr;
    std::string response_id; // empty when it has none
    std::string assertion_id;
    std::vector<xmlNode*> signatures;
};

// Looks at each element once, so that there is one answer only to what is signed and what is read.
class TreeCheck {
public:
    Result<Structure> run(xmlNode* root)
    {
        if (!text::equals_ignoring_ascii_case(name_of(root), "Response"))
            return refuse(fmt::format("root element must be Response, got '{}'", name_of(root)));
        if (namespace_of(root) != PROTOCOL)
            return refuse(fmt::format("Response must be in SAML 2.0 protocol namespace, got '{}'", namespace_of(root)));
        TRY(walk(root, 0, false));
        if (m_assertions.size() != 1)
            return refuse(fmt::format("expected exactly 1 Assertion element, found {}", m_assertions.size()));
        auto const [assertion, depth] = m_assertions.front();
        if (depth != 1)
            return refuse(fmt::format("Assertion must be direct child of Response (found at depth {})", depth));
        if (namespace_of(assertion) != ASSERTION)
            return refuse(
                fmt::format("Assertion must be in SAML 2.0 assertion namespace, got '{}'", namespace_of(assertion)));
        Structure found {.response = root,
            .assertion = assertion,
            .response_id = trimmed_attribute(root, "ID").value_or(""),
            .assertion_id = trimmed_attribute(assertion, "ID").value_or("")};
        if (found.assertion_id.empty())
            return fail(ErrorCode::Invalid, "Missing Assertion ID in SAML Response");
        if (m_signatures.empty())
            return fail(ErrorCode::Invalid, "SAML Response is unsigned: missing XML-DSig Signature element");
        for (xmlNode* const signature : m_signatures) {
            if (signature->parent != root && signature->parent != assertion)
                return refuse("Signature must be a direct child of Response or Assertion");
            // One for each of the two: many providers sign both.
            if (std::ranges::any_of(
                    found.signatures, [&](xmlNode* other) { return other->parent == signature->parent; }))
                return refuse(fmt::format("expected exactly 1 Signature element, found {}", m_signatures.size()));
            found.signatures.push_back(signature);
        }
        return found;
    }

private:
    Result<void> walk(xmlNode* element, int depth, bool is_in_assertion)
    {
        TRY(check_ids(element));
        bool const is_assertion = name_of(element) == "Assertion";
        if (!is_assertion && text::equals_ignoring_ascii_case(name_of(element), "Assertion"))
            return refuse(fmt::format("non-canonical Assertion element casing '{}'", name_of(element)));
        if (is_assertion)
            m_assertions.emplace_back(element, depth);
        if (is_element(element, SIGNATURE, "Signature"))
            m_signatures.push_back(element);
        for (xmlNode* each = element->children; each; each = each->next) {
            if (each->type == XML_ELEMENT_NODE)
                TRY(walk(each, depth + 1, is_in_assertion || is_assertion));
        }
        return {};
    }

    Result<void> check_ids(xmlNode const* element)
    {
        int count = 0;
        for (xmlAttr* each = element->properties; each; each = each->next) {
            if (!text::equals_ignoring_ascii_case(view(each->name), "ID"))
                continue;
            if (++count > 1)
                return refuse("multiple ID attributes on a single element");
            std::string const value = own(::xmlNodeListGetString(element->doc, each->children, 1));
            std::string const id(text::trim(value));
            if (id.empty())
                return refuse("empty ID attribute");
            if (!m_ids.insert(id).second)
                return refuse(fmt::format("duplicate ID attribute '{}'", id));
        }
        return {};
    }

    std::set<std::string> m_ids;
    std::vector<std::pair<xmlNode*, int>> m_assertions;
    std::vector<xmlNode*> m_signatures;
};

// --- Canonical form: the bytes that are signed.

struct CanonicalForm {
    bool is_exclusive = true;
    std::vector<std::string> prefixes; // that count as used everywhere
};

std::optional<CanonicalForm> canonical_form(xmlNode const* method)
{
    std::string const algorithm = attribute(method, "Algorithm").value_or("");
    std::string_view name = algorithm;
    name = text::ends_with_any(name, {"#WithComments"}) ? name.substr(0, name.rfind('#') + 1) : name;
    if (name == "http://www.w3.org/TR/2001/REC-xml-c14n-20010315"
        || name == "http://www.w3.org/TR/2001/REC-xml-c14n-20010315#")
        return CanonicalForm {.is_exclusive = false};
    if (name != "http://www.w3.org/2001/10/xml-exc-c14n#")
        return std::nullopt;
    CanonicalForm form;
    for (xmlNode* each = method->children; each; each = each->next) {
        if (each->type != XML_ELEMENT_NODE || name_of(each) != "InclusiveNamespaces")
            continue;
        std::string const listed = text::collapse_white_space(attribute(each, "PrefixList").value_or(""));
        for (std::string_view const prefix : text::split(listed, " ")) {
            if (!prefix.empty())
                form.prefixes.emplace_back(prefix);
        }
    }
    return form;
}

struct Part {
    xmlNode const* whole;
    xmlNode const* left_out;
};

bool is_within(Part const& part, xmlNode const* node)
{
    for (; node; node = node->parent) {
        if (node == part.left_out)
            return false;
        if (node == part.whole)
            return true;
    }
    return false;
}

int is_visible(void* part, xmlNode* node, xmlNode* parent)
{
    // A namespace is no node of the tree and an attribute no child: both go with their element.
    bool const is_of_parent = node->type == XML_NAMESPACE_DECL || node->type == XML_ATTRIBUTE_NODE;
    return is_within(*static_cast<Part const*>(part), is_of_parent ? parent : node);
}

Result<std::string> canonical(xmlNode const* element, xmlNode const* left_out, CanonicalForm form)
{
    Part part {element, left_out};
    std::vector<xmlChar*> prefixes;
    for (std::string& prefix : form.prefixes)
        prefixes.push_back(reinterpret_cast<xmlChar*>(prefix.data()));
    prefixes.push_back(nullptr);
    std::unique_ptr<xmlOutputBuffer, decltype(&::xmlOutputBufferClose)> const buffer(
        ::xmlAllocOutputBuffer(nullptr), ::xmlOutputBufferClose);
    int const written = !buffer
        ? -1
        : ::xmlC14NExecute(element->doc, is_visible, &part, form.is_exclusive ? XML_C14N_EXCLUSIVE_1_0 : XML_C14N_1_0,
            prefixes.data(), 0, buffer.get());
    if (written < 0)
        return refuse("it has no canonical form");
    return std::string(
        view(::xmlOutputBufferGetContent(buffer.get())).substr(0, ::xmlOutputBufferGetSize(buffer.get())));
}

// --- Signatures.

struct SignatureMethod {
    std::string_view algorithm;
    crypto::SignatureScheme scheme;
    std::string_view refusal;
};
constexpr std::array SIGNATURE_METHODS {
    SignatureMethod {"http://www.w3.org/2001/04/xmldsig-more#rsa-sha256", crypto::SignatureScheme::RsaSha256, "RSA"},
    SignatureMethod {"http://www.w3.org/2001/04/xmldsig-more#rsa-sha384", crypto::SignatureScheme::RsaSha384, "RSA"},
    SignatureMethod {"http://www.w3.org/2001/04/xmldsig-more#rsa-sha512", crypto::SignatureScheme::RsaSha512, "RSA"},
    SignatureMethod {
        "http://www.w3.org/2001/04/xmldsig-more#ecdsa-sha256", crypto::SignatureScheme::EcdsaP256Sha256, "ECDSA-P256"},
    SignatureMethod {
        "http://www.w3.org/2001/04/xmldsig-more#ecdsa-sha384", crypto::SignatureScheme::EcdsaP384Sha384, "ECDSA-P384"},
};

// What one signature says: which bytes it signs, and how.
struct SignatureParts {
    SignatureMethod const* method = nullptr;
    std::string signed_info; // canonical
    Bytes value;
};

std::string without_blanks(std::string_view text)
{
    std::string result(text);
    std::erase_if(result, [](char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; });
    return result;
}

struct Reference {
    std::string uri;
    bool is_enveloped = false;
    CanonicalForm form {};
    std::string_view digest_method;
    Bytes digest;
};

Result<xmlNode*> only_child(xmlNode const* parent, std::string_view name, std::string_view refusal)
{
    auto const found = children(parent, SIGNATURE, name);
    if (found.size() != 1)
        return fail(ErrorCode::Invalid, fmt::format(fmt::runtime(refusal), found.size()));
    return found.front();
}

Result<std::string> algorithm_of(xmlNode const* method, std::string_view name)
{
    auto const algorithm = attribute(method, "Algorithm");
    return algorithm ? Result<std::string>(*algorithm)
                     : fail(ErrorCode::Invalid, fmt::format("{} missing Algorithm", name));
}

Result<void> read_transforms(xmlNode const* reference, Reference& result)
{
    auto const* const transforms = child(reference, SIGNATURE, "Transforms");
    if (!transforms)
        return {};
    auto const listed = children(transforms, SIGNATURE, "Transform");
    if (listed.empty())
        return fail(ErrorCode::Invalid, "SAML SignedInfo Transforms element cannot be empty");
    for (xmlNode const* const transform : listed) {
        auto const algorithm = attribute(transform, "Algorithm");
        if (!algorithm)
            return fail(ErrorCode::Invalid, "SAML XML-DSig Transform missing Algorithm attribute");
        if (*algorithm == ENVELOPED) {
            result.is_enveloped = true;
        } else if (auto form = canonical_form(transform)) {
            result.form = std::move(*form);
        } else {
            return fail(
                ErrorCode::Invalid, fmt::format("Disallowed SAML XML-DSig Transform Algorithm: '{}'", *algorithm));
        }
    }
    return {};
}

Result<Reference> read_reference(xmlNode const* signed_info)
{
    auto const* const reference = TRY(
        only_child(signed_info, "Reference", "SAML SignedInfo must contain exactly 1 Reference element (found {})"));
    Reference result {.uri = attribute(reference, "URI").value_or("")};
    TRY(read_transforms(reference, result));
    auto const* const method =
        TRY(only_child(reference, "DigestMethod", "SAML SignedInfo Reference must specify exactly 1 DigestMethod"));
    std::string const algorithm = TRY(algorithm_of(method, "DigestMethod"));
    for (std::string_view const known :
        {"http://www.w3.org/2001/04/xmlenc#sha256", "http://www.w3.org/2001/04/xmlenc#sha512"}) {
        if (algorithm == known)
            result.digest_method = known;
    }
    if (result.digest_method.empty())
        return fail(ErrorCode::Invalid, fmt::format("Unsupported or disallowed SAML DigestMethod: '{}'", algorithm));
    auto const value = text_of_node(child(reference, SIGNATURE, "DigestValue"));
    if (!value)
        return fail(ErrorCode::Invalid, "SAML SignedInfo Reference missing DigestValue");
    auto digest = base64_decode(without_blanks(*value));
    if (!digest)
        return fail(ErrorCode::Invalid, "Invalid SAML DigestValue base64: not Base64");
    result.digest = std::move(*digest);
    return result;
}

// The element that a signature refers to. It is looked for among two, never by searching the document for its ID.
Result<xmlNode const*> referenced(Structure const& all, Reference const& reference)
{
    if (reference.uri.empty())
        return all.response;
    if (!reference.uri.starts_with('#'))
        return fail(ErrorCode::Invalid, fmt::format("Unsupported SAML Reference URI: '{}'", reference.uri));
    std::string_view const id = std::string_view(reference.uri).substr(1);
    if (id == all.assertion_id)
        return all.assertion;
    if (!id.empty() && id == all.response_id)
        return all.response;
    return fail(ErrorCode::Invalid,
        fmt::format("SAML XML-DSig Reference URI '#{}' does not match Response or Assertion ID", id));
}

// All that can be said of a signature without the key: also that what it refers to is what was signed.
Result<SignatureParts> read_signature(Structure const& all, xmlNode const* signature)
{
    auto const* const signed_info = TRY(only_child(
        signature, "SignedInfo", "SAML XML-DSig Signature must contain exactly 1 SignedInfo element (found {})"));
    auto const value = text_of_node(child(signature, SIGNATURE, "SignatureValue"));
    if (!value)
        return fail(ErrorCode::Invalid, "SAML XML-DSig Signature missing SignatureValue");
    auto const* const canonicalization = TRY(only_child(signed_info, "CanonicalizationMethod",
        "SAML SignedInfo must specify exactly 1 CanonicalizationMethod (found {})"));
    std::string const form_name = TRY(algorithm_of(canonicalization, "CanonicalizationMethod"));
    auto const form = canonical_form(canonicalization);
    if (!form)
        return fail(
            ErrorCode::Invalid, fmt::format("Unsupported SAML XML-DSig CanonicalizationMethod: '{}'", form_name));
    auto const* const method_node =
        TRY(only_child(signed_info, "SignatureMethod", "SAML SignedInfo must specify exactly 1 SignatureMethod"));
    std::string const algorithm = TRY(algorithm_of(method_node, "SignatureMethod"));
    auto const* const method = std::ranges::find(SIGNATURE_METHODS, algorithm, &SignatureMethod::algorithm);
    if (method == SIGNATURE_METHODS.end())
        return fail(ErrorCode::Invalid, fmt::format("Unsupported SAML XML-DSig SignatureMethod: '{}'", algorithm));

    Reference const reference = TRY(read_reference(signed_info));
    auto const* const element = TRY(referenced(all, reference));
    if (is_within({element, nullptr}, signature) && !reference.is_enveloped)
        return fail(ErrorCode::Invalid,
            "SAML enveloped Signature inside signed element requires enveloped-signature Transform");
    std::string const bytes = TRY(canonical(element, reference.is_enveloped ? signature : nullptr, reference.form));
    bool const is_short = reference.digest_method.ends_with("#sha256");
    auto const short_digest = crypto::sha256(bytes_of(bytes));
    auto const long_digest = crypto::sha512(bytes_of(bytes));
    if (!std::ranges::equal(reference.digest, is_short ? ByteView(short_digest) : ByteView(long_digest)))
        return fail(ErrorCode::Invalid, "SAML XML-DSig Reference DigestValue mismatch (payload tampered)");

    SignatureParts parts {.method = method, .signed_info = TRY(canonical(signed_info, nullptr, *form))};
    auto decoded = base64_decode(without_blanks(*value));
    if (!decoded)
        return fail(ErrorCode::Invalid, "Invalid SAML SignatureValue base64: not Base64");
    parts.value = std::move(*decoded);
    return parts;
}

Result<crypto::PublicKey> key_of_certificate(std::string_view certificate)
{
    std::string base64;
    for (std::string_view line : text::lines(certificate)) {
        line = text::trim(line);
        if (!text::starts_with_any(line, {"-----BEGIN", "-----END"}))
            base64 += line;
    }
    if (base64.empty())
        return fail(ErrorCode::Invalid, "IdP X.509 certificate is empty");
    auto const der = base64_decode(base64);
    if (!der)
        return fail(ErrorCode::Invalid, "Invalid IdP X.509 certificate base64: not Base64");
    auto key = crypto::PublicKey::of_certificate(*der);
    return key ? std::move(key) : fail(key.error().prefixed("Invalid X.509 DER: "));
}

// --- Content.

// "2027-01-31T09:05:00.5Z" as milliseconds.
std::optional<int64_t> time_in(std::optional<std::string> const& attribute)
{
    std::string_view const time = attribute ? std::string_view(*attribute) : std::string_view();
    if (time.size() < 20 || time[4] != '-' || time[7] != '-' || (time[10] | 0x20) != 't' || time[13] != ':'
        || time[16] != ':')
        return std::nullopt;
    auto const number = [&](size_t at, size_t size) { return text::number<int>(time.substr(at, size)); };
    auto const year = number(0, 4), month = number(5, 2), day = number(8, 2), hour = number(11, 2),
               minute = number(14, 2), second = number(17, 2);
    if (!year || !month || !day || !hour || !minute || !second || *month < 1 || *month > 12 || *day < 1 || *day > 31
        || *hour > 23 || *minute > 59 || *second > 60)
        return std::nullopt;
    int64_t const date = days_from_civil(*year, *month, *day) * DAY_MS;
    if (civil_from_utc_ms(date).day != *day) // "02-30"
        return std::nullopt;
    int64_t ms = date + *hour * HOUR_MS + *minute * MINUTE_MS + *second * SECOND_MS;
    size_t at = 19;
    if (time[at] == '.') {
        for (int64_t unit = 100; ++at < time.size() && text::is_ascii_digit(time[at]); unit /= 10)
            ms += (time[at] - '0') * unit;
    }
    std::string_view const zone = time.substr(at);
    if (zone == "Z" || zone == "z")
        return ms;
    if (zone.size() != 6 || zone[3] != ':' || (zone[0] != '+' && zone[0] != '-'))
        return std::nullopt;
    auto const hours = text::number<int>(zone.substr(1, 2)), minutes = text::number<int>(zone.substr(4, 2));
    if (!hours || !minutes)
        return std::nullopt;
    return ms - (zone[0] == '-' ? -1 : 1) * (*hours * HOUR_MS + *minutes * MINUTE_MS);
}

Result<void> check_audience(xmlNode const* conditions, std::string_view expected)
{
    std::vector<std::string> audiences;
    for (xmlNode const* const restriction : children(conditions, ASSERTION, "AudienceRestriction")) {
        for (xmlNode const* const each : children(restriction, ASSERTION, "Audience")) {
            if (auto audience = text_of_node(each))
                audiences.push_back(std::move(*audience));
        }
    }
    if (audiences.empty())
        return fail(ErrorCode::Invalid, "Missing Audience in SAML Assertion");
    if (!is_one_of(expected, audiences))
        return fail(ErrorCode::Invalid,
            fmt::format("SAML audience mismatch: expected '{}', got '{}'", expected, fmt::join(audiences, ", ")));
    return {};
}

Result<int64_t> check_times(xmlNode const* conditions, xmlNode const* confirmation, int64_t now_ms)
{
    if (auto const from = time_in(attribute(conditions, "NotBefore")); from && now_ms + CLOCK_TOLERANCE_MS < *from)
        return fail(
            ErrorCode::Invalid, fmt::format("SAML assertion is not yet valid (NotBefore: {}, now: {})", *from, now_ms));
    auto const end = time_in(attribute(conditions, "NotOnOrAfter"));
    if (!end)
        return fail(ErrorCode::Invalid, "Missing NotOnOrAfter condition in SAML assertion");
    if (now_ms >= *end)
        return fail(
            ErrorCode::Invalid, fmt::format("SAML assertion has expired (NotOnOrAfter: {}, now: {})", *end, now_ms));
    if (auto const last = time_in(attribute(confirmation, "NotOnOrAfter")); last && now_ms >= *last)
        return fail(ErrorCode::Invalid,
            fmt::format("SAML SubjectConfirmationData has expired (NotOnOrAfter: {}, now: {})", *last, now_ms));
    return *end;
}

Result<void> check_status(xmlNode const* response)
{
    auto const status = attribute(child(child(response, PROTOCOL, "Status"), PROTOCOL, "StatusCode"), "Value");
    if (!status)
        return fail(ErrorCode::Invalid, "Missing StatusCode element in SAML Response");
    if (!is_one_of(*status, {"urn:oasis:names:tc:SAML:2.0:status:Success", "status:Success"}))
        return fail(ErrorCode::Invalid, fmt::format("SAML Response indicated failure status: '{}'", *status));
    return {};
}

Result<SamlAssertion> read_assertion(Structure const& all, std::string_view expected_audience, int64_t now_ms)
{
    TRY(check_status(all.response));
    auto const* const subject = child(all.assertion, ASSERTION, "Subject");
    auto name = text_of_node(child(subject, ASSERTION, "NameID"));
    if (!name)
        return fail(ErrorCode::Invalid, "Missing NameID in SAML Assertion");
    auto const* const confirmation =
        child(child(subject, ASSERTION, "SubjectConfirmation"), ASSERTION, "SubjectConfirmationData");
    auto const* const conditions = child(all.assertion, ASSERTION, "Conditions");
    TRY(check_audience(conditions, expected_audience));
    int64_t const end = TRY(check_times(conditions, confirmation, now_ms));
    SamlAssertion result {.assertion_id = all.assertion_id,
        .name_id = std::move(*name),
        .in_response_to = trimmed_attribute(confirmation, "InResponseTo"),
        .not_on_or_after_ms = end};
    for (xmlNode const* const statement : children(all.assertion, ASSERTION, "AttributeStatement")) {
        for (xmlNode const* const each : children(statement, ASSERTION, "Attribute")) {
            auto& values = result.attributes[attribute(each, "Name").value_or("")];
            for (xmlNode const* const value : children(each, ASSERTION, "AttributeValue")) {
                if (auto text = text_of_node(value))
                    values.push_back(std::move(*text));
            }
        }
    }
    return result;
}

} // namespace

Result<SamlAssertion> validate_saml_response(std::string_view xml, std::string_view expected_audience,
    std::string_view idp_certificate, std::optional<std::string> const& expected_in_response_to, int64_t now_ms)
{
    Document const document = TRY(parse(xml));
    Structure const all = TRY(TreeCheck().run(::xmlDocGetRootElement(document.get())));
    std::vector<SignatureParts> signatures;
    for (xmlNode const* const signature : all.signatures)
        signatures.push_back(TRY(read_signature(all, signature)));
    auto const key = TRY(key_of_certificate(idp_certificate));
    SamlAssertion assertion = TRY(read_assertion(all, expected_audience, now_ms));
    for (SignatureParts const& each : signatures) {
        ByteView const message = bytes_of(each.signed_info);
        if (!key.verify(each.method->scheme, message, each.value)
            && !key.verify_der(each.method->scheme, message, each.value))
            return fail(ErrorCode::Invalid,
                fmt::format("SAML XML-DSig {} signature verification failed", each.method->refusal));
    }
    std::string_view const expected =
        expected_in_response_to ? text::trim(*expected_in_response_to) : std::string_view();
    if (!expected.empty() && assertion.in_response_to.value_or("") != expected)
        return fail(ErrorCode::Invalid, fmt::format("SAML InResponseTo mismatch: expected '{}'", expected));
    return assertion;
}

} // namespace vembra::enterprise::saml
