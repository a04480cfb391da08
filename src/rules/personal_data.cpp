#include "rules/personal_data.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/secrets.h"
#include "rules/text_rules.h"

#include <algorithm>

namespace vembra::rules {

namespace {
bool is_personal_licence(std::string_view match);
bool is_vehicle_number(std::string_view match);

// clang-format off
// In the order in which they run. The first and those behind EVERYWHERE run in strict mode only.
constexpr TextRule RULES[] = {
    // web url safe harbor
    { R"~((?i)\b(?:https?://[^\s<>)\x22'\x5d}]+|www\.[a-zA-Z0-9.-]+\.[a-zA-Z]{2,}(?:/[^\s<>)\x22'\x5d}]*)?))~",
        "[REDACTED_URL]" },
    // ssn labeled
    { R"~((?i)\b(?:ssn|social\s+security(?:\s*#|\s+no\.?)?)\s*[:=#]?\s*\d{3}[-\s]?\d{2}[-\s]?\d{4}\b)~",
        "[REDACTED_SSN]" },
    // ssn dashed
    { R"~(\b(?:00[1-9]|0[1-9]\d|[1-5]\d{2}|6[0-5]\d|66[0-5]|66[7-9]|6[7-9]\d|[78]\d{2})-(?:0[1-9]|[1-9]\d)-(?:000[1-9]|00[1-9]\d|0[1-9]\d{2}|[1-9]\d{3})\b)~",
        "[REDACTED_SSN]" },
    // mrn labeled
    { R"~((?:(?i)\b(?:(?:mrn|medical\s+record(?:\s+(?:no\.?|number|id))?(?:\s*\(\s*mrn\s*\))?|patient\s*id|pt\s*id)(?:\s*[:=#]\s*|\s+#)|(?:medical\s+record|chart)\s*#\s*:?\s*)(?:(?:mrn|id|no\.?|number)\s*[:=#]\s*)*[A-Z0-9][A-Z0-9-]{3,19}\b|\bMRN-[A-Z0-9][A-Z0-9-]{3,19}\b))~",
        "[REDACTED_MRN]" },
    // encounter labeled
    { R"~((?:(?i)\b(?:(?:encounter|accession|claim|unique(?:\s+identifying)?(?:\s+(?:id|identifier|code|no\.?|number))?(?:\s*/\s*(?:code|number|id|identifier))?)(?:\s+(?:id|no\.?|number))?(?:\s*[:=#]\s*|\s+#)|(?:encounter|accession|claim)\s*#\s*:?\s*)(?:(?:encounter|accession|claim|unique|id|identifier|code|no\.?|number)\s*[:=#]\s*)*[A-Z0-9][A-Z0-9-]{4,23}\b|\bUID-[A-Z0-9]{3,12}-[A-Z0-9]{2,12}\b))~",
        "[REDACTED_ENCOUNTER_ID]" },
    // health plan mbi
    { R"~((?:(?i)\b(?:(?:medicare|mbi|hicn|member\s*id|beneficiary\s*id|subscriber\s*id|health\s+plan(?:\s+beneficiary)?(?:\s+(?:id|no\.?|number))?|policy(?:\s+no\.?)?|group(?:\s+no\.?)?)(?:\s*[:=#]\s*|\s+#)|policy\s*#\s*:?\s*)(?:(?:medicare|mbi|hicn|member|beneficiary|subscriber|policy|group|id|no\.?|number)\s*[:=#]\s*)*[A-Z0-9][A-Z0-9-]{4,20}\b|\b(?:HPB|HPI|MBI)-[A-Z0-9][A-Z0-9-]{4,18}\b|\b[1-9][AC-HJKMNP-RT-Y][AC-HJKMNP-RT-Y0-9]\d-[AC-HJKMNP-RT-Y][AC-HJKMNP-RT-Y0-9]\d-[AC-HJKMNP-RT-Y]{2}\d{2}\b))~",
        "[REDACTED_HEALTH_PLAN_ID]" },
    // npi dea license
    { R"~((?:(?i)\b(?:npi\s*[:=#]?\s*\d{10}|dea\s*[:=#]?\s*[A-Z]{2}\d{7}|(?:driver'?s?\s*lic(?:ense)?(?:\s*(?:no\.?|number|id|#))?|state\s+id(?:\s*(?:no\.?|number|#))?|medical\s+lic(?:ense)?(?:\s*(?:no\.?|number|id|#))?|license(?:\s*(?:no\.?|number|id|#))|dl\s*#)\s*[:=#]\s*[A-Z0-9][A-Z0-9-]{4,18})\b|\bDL-[A-Z]{2}-[A-Z0-9]{4,14}\b))~",
        "[REDACTED_LICENSE_ID]", is_personal_licence },
    // vin labeled
    { R"~((?i)\b(?:(?:vehicle(?:\s*(?:id|identifier|vin|no\.?|number))?|vin)\s*[:=#]?\s*(?:(?:vehicle|vin|id|no\.?|number)\s*[:=#]\s*)*[A-HJ-NPR-Z0-9]{17}|(?:license\s+plate|plate\s*#)\s*[:=#]?\s*[A-Z0-9-]{4,10})\b)~",
        "[REDACTED_VIN]" },
    // bare vin candidate
    { R"~(\b[A-HJ-NPR-Z0-9]{17}\b)~",
        "[REDACTED_VIN]", is_vehicle_number },
    // device udi labeled
    { R"~((?:(?i)\b(?:(?:udi|imei|implant\s*serial|device\s*(?:serial|id|identifier|udi)|serial\s*(?:number|no\.?|id))(?:[\s/]+(?:device|serial|id|identifier|udi|imei|number|no\.?|#))*[ \t]*[:=#][ \t]*)+[A-Z0-9(][A-Z0-9()/+-]{3,31}|(?i)\b(?:udi|implant\s*serial|device\s*serial)\s+(?:\(\d{2}\)[A-Z0-9()/+-]{4,28}|[A-Z0-9+-]{0,8}\d[A-Z0-9()/+-]{3,28})\b|\b(?:DEV-(?:SN|ID|UDI)|UDI|IMEI|SN)-[A-Z0-9][A-Z0-9-]{3,24}\b))~",
        "[REDACTED_DEVICE_ID]" },
    // biometric labeled
    { R"~((?:(?i)\b(?:(?:biometric|fingerprint|voiceprint|retina|iris|palmprint|facial\s+template)(?:[_\s/-]+(?:biometric|id|identifier|hash|template|scan|ref|code|print|record))*[ \t]*[:=#][ \t]*)+[A-Za-z0-9_./-]{4,64}\b|\bBIO-(?:(?:FP|VP|IRIS|RET|PALM|ID)-)?[A-Z0-9][A-Z0-9-]{3,24}\b))~",
        "[REDACTED_BIOMETRIC_ID]" },
    // photo media labeled
    { R"~((?:(?i)\b(?:(?:full[- ]?face\s*)?(?:photo|photograph|portrait|facial\s+image|face\s+image|headshot|clinical\s+(?:photo|image)|medical\s+(?:photo|image))(?:[_\s-]*(?:id|ref|reference|file|hash|no\.?|number|#|tag|uid))?\s*[:=#]\s*[A-Za-z0-9_./-]{3,64}|(?:image|imaging|media)[_\s-]+(?:id|ref|reference|file|hash|no\.?|number|#|tag|uid)\s*[:=#]\s*[A-Za-z0-9_./-]{3,64}|(?:patient|portrait|face|headshot|facial)[_-][A-Za-z0-9_.-]+\.(?:jpe?g|png|webp|bmp|tiff?))\b|\b(?:IMG-(?:DICOM|PHOTO|CLINICAL|PATIENT|FACE|PORTRAIT|STUDY|SCAN)-[A-Za-z0-9-]{3,32}|(?:PHOTO|PORTRAIT|HEADSHOT|FACE-IMG)-[A-Za-z0-9-]{0,20}\d[A-Za-z0-9-]{0,20}|IMG-[A-Za-z0-9-]{0,20}\d[A-Za-z0-9-]{1,20})\b))~",
        "[REDACTED_PHOTO]" },
    // dicom media
    { R"~((?i)\b[A-Za-z0-9_.-]+\.(?:dcm|dicom)\b)~",
        "[REDACTED_DICOM_MEDIA]" },
    // iban account
    { R"~((?:(?i)\b(?:iban\s*[:=]?\s*[A-Z]{2}\d{2}[A-Z0-9]{11,30}|(?:account(?:\s*(?:no\.?|number|id|#))?|acct(?:\s*#|\s+no\.?)?)\s*[:=#]\s*[A-Z0-9][A-Z0-9-]{5,20})\b|\bACCT-[A-Z0-9][A-Z0-9-]{4,18}\b))~",
        "[REDACTED_ACCOUNT]" },
    // email inline
    { R"~(\b[A-Za-z0-9._%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,24}\b)~",
        "[REDACTED_EMAIL]" },
    // card candidate
    { R"~(\b(?:\d[ -]*?){13,19}\b)~",
        "[REDACTED_CARD]", luhn_card_candidate },
    // patient name labeled
    { R"~((?m)(?:(?i)\b(?:patient|pt|examinee|claimant|insured|beneficiary|member|subject)(?:[ \t]+(?:full[ \t]+)?name)?[ \t]*[:=-][ \t]*(?-i:[A-Z][a-zA-Z']*(?:-[A-Za-z0-9']+)*(?:[ \t]*,[ \t]*[A-Z][a-zA-Z']*(?:-[A-Za-z0-9']+)*|[ \t]+[A-Z][a-zA-Z']*(?:-[A-Za-z0-9']+)*){1,2})|(?i)\bfull[ \t]+name[ \t]*[:=-][ \t]*(?-i:[A-Z][a-zA-Z']*(?:-[A-Za-z0-9']+)*(?:[ \t]+[A-Z][a-zA-Z']*(?:-[A-Za-z0-9']+)*){1,2})|(?:^|\|[ \t]*)(?i:name)[ \t]*[:=-][ \t]*(?-i:[A-Z][a-zA-Z']*(?:-[A-Za-z0-9']+)*(?:[ \t]+[A-Z][a-zA-Z']*(?:-[A-Za-z0-9']+)*){1,2})))~",
        "[REDACTED_PHI_PATIENT]" },
    // clinical date labeled
    { R"~((?i)\b(?:dob|dod|dos|date\s+of\s+(?:birth|admission|discharge|service|death|visit)|(?:admission|admit|discharge|encounter|visit|birth|death|intake|procedure|surgery|service)\s+date|admitted|discharged)\s*[:=-]?\s*(?:\d{4}-\d{2}-\d{2}|\d{1,2}[/-]\d{1,2}[/-]\d{2,4}|(?:Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Sept|Oct|Nov|Dec)[a-z]*\.?\s+\d{1,2}(?:st|nd|rd|th)?,?\s+\d{4})\b)~",
        "[REDACTED_PHI_DATE]" },
    // standalone calendar date
    { R"~(\b(?:(?:19|20)\d{2}-(?:0[1-9]|1[0-2])-(?:0[1-9]|[12]\d|3[01])|(?:0?[1-9]|1[0-2])/(?:0?[1-9]|[12]\d|3[01])/(?:19|20)\d{2}|(?:January|February|March|April|May|June|July|August|September|October|November|December)\s+(?:0?[1-9]|[12]\d|3[01])(?:st|nd|rd|th)?,\s+(?:19|20)\d{2})\b)~",
        "[REDACTED_PHI_DATE]" },
    // clinical url patient id
    { R"~((?i)(?:/(?:patients?|charts?|encounters?|mrn)/)[A-Za-z0-9_-]{3,48})~",
        "/patient/[REDACTED_PHI_URL_ID]" },
    // fax labeled
    { R"~((?i)\bfax(?:\s*#|\s+no\.?)?\s*[:=-]?\s*(?:\+?\d{1,3}[-.\s]?)?(?:\(\d{3}\)|\d{3})[-.\s]\d{3}[-.\s]\d{4}\b)~",
        "[REDACTED_FAX]" },
    // phone us intl
    { R"~((?:(?:\+?1[-.\s]?)?\(\d{3}\)[-.\s]*\d{3}[-.\s]\d{4}\b|\b(?:\+?1[-.\s])?\d{3}[-.\s]\d{3}[-.\s]\d{4}\b|\+\d{1,3}[-.\s](?:\(\d{1,4}\)[-.\s]?)?\d{1,4}[-.\s]\d{3,5}(?:[-.\s]\d{2,5}){0,2}\b))~",
        "[REDACTED_PHONE]" },
    // ipv4 addr
    { R"~(\b(?:(?:25[0-5]|2[0-4]\d|1\d\d|[1-9]?\d)\.){3}(?:25[0-5]|2[0-4]\d|1\d\d|[1-9]?\d)\b)~",
        "[REDACTED_IP]" },
    // ipv6 addr
    { R"~((?i)(?:\b(?:[0-9a-f]{1,4}:){4,7}[0-9a-f]{1,4}\b|\b(?:[0-9a-f]{1,4}:){2,6}:(?:[0-9a-f]{1,4}(?::[0-9a-f]{1,4}){0,4})?\b|\b[0-9a-f]{1,4}::[0-9a-f]{1,4}(?::[0-9a-f]{1,4}){1,5}\b|\b[0-9a-f]{0,3}\d[0-9a-f]{0,3}::[0-9a-f]{0,3}\d[0-9a-f]{0,3}\b))~",
        "[REDACTED_IP]" },
    // street address
    { R"~(\b\d{1,6}\s+[A-Z][a-zA-Z0-9.]*(?:\s+[A-Z][a-zA-Z0-9.]*){0,3}\s+(?:Street|St|Avenue|Ave|Boulevard|Blvd|Road|Rd|Lane|Ln|Drive|Dr|Court|Ct|Parkway|Pkwy|Terrace|Ter|Way|Place|Pl|Circle|Cir)\b)~",
        "[REDACTED_PHI_ADDRESS]" },
    // zip plus 4
    { R"~((?:\b\d{5}-\d{4}\b|(?i:\b(?:zip(?:\s+code)?|postal\s+code)\s*[:=#]?\s*\d{5}(?:-\d{4})?\b)|\b(?:AL|AK|AZ|AR|CA|CO|CT|DE|FL|GA|HI|ID|IL|IN|IA|KS|KY|LA|ME|MD|MA|MI|MN|MS|MO|MT|NE|NV|NH|NJ|NM|NY|NC|ND|OH|OK|OR|PA|RI|SC|SD|TN|TX|UT|VT|VA|WA|WV|WI|WY|DC)\s+\d{5}(?:-\d{4})?\b))~",
        "[REDACTED_ZIP4]" },
};
// clang-format on
constexpr size_t EVERYWHERE = 15;

constexpr std::string_view LICENCES_OF_PERSONS[] = {"npi", "dea", "dl-", "dl ", "dl#", "driver", "state id", "medical"};
constexpr std::string_view SOFTWARE_LICENCES[] = {
    "mit", "isc", "unlicense", "zlib", "bsl-1.0", "0bsd", "wtfpl", "proprietary", "commercial", "public", "custom"};
constexpr std::string_view SOFTWARE_LICENCE_FAMILIES[] = {
    "apache", "bsd", "gpl", "lgpl", "agpl", "mpl", "epl", "cc0", "cc-by", "cdla", "ofl", "artistic", "mit-"};

// "License: Apache-2.0" names no person.
bool is_personal_licence(std::string_view match)
{
    std::string const lowered = text::lower(text::trim(match));
    std::string_view const all = lowered;
    if (text::starts_with_any(all, LICENCES_OF_PERSONS))
        return true;
    size_t const separator = all.find_first_of(":=#");
    if (separator == all.npos)
        return true;
    std::string_view const label = text::trim(all.substr(0, separator));
    std::string_view const value = text::trim(all.substr(separator + 1));
    if (is_one_of(value, SOFTWARE_LICENCES) || text::starts_with_any(value, SOFTWARE_LICENCE_FAMILIES))
        return false;
    return text::contains(label, "no") || text::contains(label, "number") || text::contains(label, "id")
        || all[separator] == '#' || std::count_if(value.begin(), value.end(), text::is_ascii_digit) >= 3;
}

// A piece of a hexadecimal digest has the length of a vehicle number, too.
bool is_vehicle_number(std::string_view match)
{
    auto const letters = std::count_if(match.begin(), match.end(), text::is_ascii_upper);
    return letters >= 2 && ptrdiff_t(match.size()) - letters >= 2
        && std::any_of(match.begin(), match.end(), [](char c) { return c > 'F' && c <= 'Z'; });
}
} // namespace

// Kept for good: a thread may still redact when the program ends.
static TextRules const& lenient_rules()
{
    static TextRules const& rules = *new TextRules(std::span<TextRule const>(RULES).subspan(1, EVERYWHERE));
    return rules;
}

static TextRules const& strict_rules()
{
    static TextRules const& rules = *new TextRules(RULES);
    return rules;
}

std::string redact_secrets_and_phi(std::string_view text, bool strict)
{
    return redact_phi(redact_secrets(text), strict).text;
}

Redacted redact_phi(std::string_view text, PersonalData data)
{
    return data == PersonalData::Stays ? Redacted {std::string(text)} : redact_phi(text, data == PersonalData::AllGoes);
}

std::string redact_own_text(std::string_view text, bool strict)
{
    return strict ? redact_secrets_and_phi(text, true) : redact_secrets(text);
}

Redacted redact_phi(std::string_view text, bool strict)
{
    Redacted result {std::string(text)};
    result.count = (strict ? strict_rules() : lenient_rules()).apply(result.text);
    return result;
}

bool luhn_card_candidate(std::string_view text)
{
    std::string digits;
    std::copy_if(text.begin(), text.end(), std::back_inserter(digits), text::is_ascii_digit);
    if (digits.size() < 13 || digits.size() > 19 || digits.find_first_not_of('0') == digits.npos)
        return false;
    // Thirteen digits in one run that begin so are a time in milliseconds.
    if (digits.size() == 13 && text.find_first_of(" -") == text.npos && (digits[0] == '1' || digits[0] == '2'))
        return false;
    int sum = 0;
    bool doubled = false;
    for (auto digit = digits.rbegin(); digit != digits.rend(); ++digit, doubled = !doubled) {
        int const value = (*digit - '0') * (doubled ? 2 : 1);
        sum += value > 9 ? value - 9 : value;
    }
    return sum % 10 == 0;
}

} // namespace vembra::rules
