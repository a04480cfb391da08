#include "llm/privacy/router.h"

#include "base/lists.h"
#include "base/text.h"
#include "ingestor/code_structure.h"
#include "llm/privacy/secret_patterns.h"
#include "llm/prompt/system_prompt.h"
#include "records/record.h"
#include "rules/personal_data.h"
#include "rules/secrets.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace vembra::llm {

namespace {
constexpr std::string_view REDACTED = "[REDACTED]";

struct Patterns {
    Pattern ssn {
        R"(\b(?:00[1-9]|0[1-9]\d|[1-5]\d{2}|6[0-5]\d|66[0-5]|66[7-9]|6[7-9]\d|[78]\d{2})-(?:0[1-9]|[1-9]\d)-(?:000[1-9]|00[1-9]\d|0[1-9]\d{2}|[1-9]\d{3})\b)"};
    Pattern medical_record {
        R"((?:(?i)\b(?:mrn|medical\s+record(?:\s+(?:no\.?|number|id))?)\s*[:=#]?\s*[A-Z0-9][A-Z0-9-]{3,19}\b|\bMRN-[A-Z0-9][A-Z0-9-]{3,19}\b))"};
    Pattern card {R"(\b(?:\d[ -]*?){13,19}\b)"};
    Pattern date {
        R"(\b(20\d{2}|19\d{2})-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])(?:T\d{2}:\d{2}(?::\d{2})?(?:\.\d+)?Z?)?\b)"};
    Pattern amount {R"(\$\d{1,3}(?:,\d{3})+(?:\.\d{2})?\b|\$\d{3,6}(?:\.\d{2})?\b)"};
    Pattern email {R"(\b[A-Za-z0-9._%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,24}\b)"};
    Pattern phone {R"((?:\+?1[-.\s]?)?\(\d{3}\)[-.\s]*\d{3}[-.\s]\d{4}\b|\b\d{3}[-.\s]\d{3}[-.\s]\d{4}\b)"};
    // "+49 8382 555 0142", "(0)171/5550142", "06 12 34 56 78", "06.12.34.56.78"
    Pattern phone_abroad {
        R"((?:\+\d{1,3}[ ./-]?(?:\(0\)[ ]?)?\d|\(0\d{0,5}\)[ /-]?\d|\b0\d)\d*(?:[ /-]\d{2,8}){1,6}\b|\+\d{9,14}\b|\b0\d(?:\.\d\d){4}\b)"};
    Pattern account {R"(\b[A-Z]{2}\d{2}(?:[ ]?[A-Z0-9]{4}){2,7}(?:[ ]?[A-Z0-9]{1,3})?\b)"};
    Pattern organisation {
        R"((?:\p{Lu}[\w&'-]{1,24}[ \t]+){1,3}(?:Corp|Inc|LLC|Ltd|Partners|Health|Systems|Labs|Technologies|Group|GmbH|AG|SARL|SpA|Ltda|ApS|Oyj|Kft|BV)\b)"};
    // Several capitalised words, or one behind a title. Where they begin and end is looked at afterwards.
    Pattern person {fmt::format("(?:{0}{2}{1}|{1}[ \\t]+{2}{1})(?:[ \\t]+{2}{1})*",
        R"((?:(?:Dr|Mr|Ms|Mrs|Miss|Prof|Frau|Herrn?|Fru|Hr|Mme|Mlle|Madame|Monsieur|Sig|Signora?|Sra?|Señora?|Dra?)\.?[ \t]+)+)",
        R"(\p{Lu}(?:['’]\p{Lu}|c\p{Lu})?[\p{Ll}\p{M}]{2,24}(?:-\p{Lu}[\p{Ll}\p{M}]+)*)",
        R"((?:(?:v[ao]n(?:[ ]de[rnm])?|de|del|della|di|da|dos|du|la|le|ter|bin|ibn|al)[ \t]+){0,2})")};
};
Patterns const& patterns()
{
    static Patterns const all;
    return all;
}

// A capital at the beginning of a sentence doesn't make its first word a name.
constexpr std::string_view FIRST_WORDS[] = {"ask", "tell", "send", "email", "call", "summarize", "explain", "check",
    "review", "deploy", "find", "show", "list", "read", "write", "create", "update", "delete", "please", "hello",
    "dear", "from", "with", "when", "where", "what", "which", "whose", "how", "why", "the", "this", "that", "for",
    "and", "but"};
constexpr std::string_view KNOWN_PHRASES[] = {"private local", "private hybrid", "instant search", "morning brief",
    "open loops", "claude sonnet", "google gemini", "apple silicon", "windows ml", "visual studio", "pull request",
    "linear ticket"};

// Whether the digits behind an account's country check it.
bool is_account(std::string_view text)
{
    std::string number;
    for (char const c : text) {
        if (text::is_ascii_digit(c))
            number += c;
        else if (text::is_ascii_letter(c))
            number += std::to_string(text::ascii_upper(c) - 'A' + 10);
    }
    size_t const country = 6; // two letters as numbers, and two digits
    if (number.size() < 15)
        return false;
    int rest = 0;
    for (char const digit : number.substr(country) + number.substr(0, country))
        rest = (rest * 10 + (digit - '0')) % 97;
    return rest == 1;
}

bool has_length_of_phone(std::string_view number)
{
    auto const digits = std::ranges::count_if(number, text::is_ascii_digit);
    return digits >= 9 && digits <= 15;
}

// What looks like names in the program's own instructions to a model.
std::set<std::string, std::less<>> const& own_phrases()
{
    static auto const phrases = [] {
        std::set<std::string, std::less<>> found;
        for (std::string_view const text : instruction_texts()) {
            for (Pattern const* pattern : {&patterns().organisation, &patterns().person}) {
                for (Pattern::Match const& match : pattern->find_all(text))
                    found.emplace(match[0]);
            }
        }
        return found;
    }();
    return phrases;
}

std::string vaguer_date(Pattern::Match const& date)
{
    constexpr std::string_view MONTHS[] = {
        "Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    int const day = text::number<int>(date[3]).value_or(15);
    std::string_view const part = day < 11 ? "early " : day > 20 ? "late  " : "mid-";
    return fmt::format("{}{} {}", part, MONTHS[text::number<size_t>(date[2]).value_or(1) - 1], date[1]);
}

std::string vaguer_amount(std::string_view amount)
{
    std::string digits(amount.substr(0, amount.find('.')));
    std::erase_if(digits, [](char c) { return !text::is_ascii_digit(c); });
    double const value = double(text::number<uint64_t>(digits).value_or(0));
    double const hundred_thousands = std::round(value / 100'000) * 100;
    if (value < 100)
        return std::string(amount);
    if (value < 1000)
        return fmt::format("~${:.0f}", std::round(value / 100) * 100);
    if (value < 1'000'000)
        return fmt::format("~${:.0f}k", hundred_thousands >= 100 ? hundred_thousands : std::round(value / 1000));
    return fmt::format("~${:.1f}M", std::round(value / 100'000) / 10);
}

// The text between placeholders and marks, which stay as they are.
template <typename Change> std::string change_plain_text(std::string_view text, Change const& change)
{
    struct Fixed {
        std::string_view begin, end;
    };
    constexpr Fixed FIXED[] = {{"[[VB_", "]]"}, {"[REDACTED", "]"}};
    std::string result;
    while (!text.empty()) {
        size_t begin = text.size(), end = text.size();
        for (Fixed const& one : FIXED) {
            size_t const at = text.find(one.begin);
            size_t const close = at < begin ? text.find(one.end, at) : text.npos;
            if (close != text.npos) {
                begin = at;
                end = close + one.end.size();
            }
        }
        result += change(text.substr(0, begin));
        result += text.substr(begin, end - begin);
        text.remove_prefix(end);
    }
    return result;
}

class Redaction {
public:
    Redaction(std::string_view text, CodeTokens const& code, PlaceholderMap& map)
        : m_code(code)
        , m_map(map)
    {
        m_result.text = text;
    }

    CloudRedaction run(std::span<std::string const> custom_terms)
    {
        m_result.redacted += replace_secrets(m_result.text, REDACTED);
        for (Pattern const* pattern : {&patterns().ssn, &patterns().medical_record})
            cut(*pattern, [](std::string_view) { return true; });
        cut(patterns().card, rules::luhn_card_candidate);
        take(rules::redact_secrets_counted(m_result.text)); // passwords in addresses and commands

        coarsen(patterns().date, vaguer_date);
        coarsen(patterns().amount, [](Pattern::Match const& match) { return vaguer_amount(match[0]); });

        mask(patterns().account, is_account);
        for (Pattern const* pattern : {&patterns().email, &patterns().phone})
            mask(*pattern, [](std::string_view) { return true; });
        mask(patterns().phone_abroad, has_length_of_phone);
        for (std::string const& term : custom_terms)
            mask_term(text::trim(term));
        mask(patterns().organisation,
            [&](std::string_view name) { return !m_code.contains(name) && !own_phrases().contains(name); });
        mask_persons();
        take(rules::redact_phi(m_result.text, false));
        return std::move(m_result);
    }

private:
    void take(rules::Redacted redacted)
    {
        m_result.text = std::move(redacted.text);
        m_result.redacted += redacted.count;
    }

    template <typename Applies> void cut(Pattern const& pattern, Applies const& applies)
    {
        m_result.text = pattern.replace_all(m_result.text, [&](Pattern::Match const& match) {
            bool const is_secret = applies(match[0]);
            m_result.redacted += is_secret;
            return std::string(is_secret ? REDACTED : match[0]);
        });
    }

    template <typename Vaguer> void coarsen(Pattern const& pattern, Vaguer const& vaguer)
    {
        m_result.text = pattern.replace_all(m_result.text, [&](Pattern::Match const& match) {
            std::string replacement = vaguer(match);
            m_result.generalized += replacement != match[0];
            return replacement;
        });
    }

    template <typename Applies> void mask(Pattern const& pattern, Applies const& applies)
    {
        m_result.text = pattern.replace_all(m_result.text, [&](Pattern::Match const& match) {
            return applies(match[0]) ? m_map.placeholder_for(match[0]) : std::string(match[0]);
        });
    }

    void mask_term(std::string_view term)
    {
        if (term.empty() || text::equals_ignoring_ascii_case(term, "REDACTED"))
            return;
        m_result.text = change_plain_text(m_result.text, [&](std::string_view text) {
            std::string changed;
            for (size_t at; (at = text::find_ignoring_ascii_case(text, term)) != text.npos;) {
                changed.append(text.substr(0, at)).append(m_map.placeholder_for(text.substr(at, term.size())));
                text.remove_prefix(at + term.size());
            }
            return changed.append(text);
        });
    }

    // Where the first word is an ordinary one, the name may begin behind it. What is code ends it.
    void mask_persons()
    {
        std::string const text = std::move(m_result.text);
        std::string result;
        size_t from = 0;
        while (auto const match = patterns().person.find(text, from)) {
            std::string_view const found = (*match)[0];
            size_t const begin = match->begin(text);
            result.append(text, from, begin - from);
            bool const is_known = own_phrases().contains(found) || is_one_of(text::ascii_lower(found), KNOWN_PHRASES);
            std::string_view const name = is_known ? std::string_view() : name_in(text, begin, found);
            std::string_view const taken = is_known ? found : name.empty() ? text::words(found).front() : name;
            result += name.empty() ? std::string(taken) : m_map.placeholder_for(name);
            from = begin + taken.size();
        }
        m_result.text = result.append(text, from);
    }

    // As much of the capitalised words as names somebody; empty when their first word doesn't.
    std::string_view name_in(std::string_view text, size_t begin, std::string_view found) const
    {
        auto const is_within_word = [](text::Character const& beside) {
            return text::is_letter_or_number(beside.value) || beside.value == U'_';
        };
        if (begin > 0 && is_within_word(text::character_before(text, begin)))
            return {};
        auto words = text::words(found);
        size_t const end = begin + found.size();
        if (end < text.size() && is_within_word(text::character_at(text, end)))
            words.pop_back();
        words.erase(
            std::ranges::find_if(words, [&](std::string_view word) { return m_code.contains(word); }), words.end());
        if (words.size() < 2 || is_one_of(text::ascii_lower(words.front()), FIRST_WORDS))
            return {};
        return found.substr(0, size_t(words.back().data() - found.data()) + words.back().size());
    }

    CodeTokens const& m_code;
    PlaceholderMap& m_map;
    CloudRedaction m_result;
};

// The grammars for what stands behind a fence; all three when that tells nothing.
std::vector<std::string_view> languages_of(std::string_view label)
{
    struct Language {
        std::string_view label;
        std::string_view name;
    };
    constexpr Language LANGUAGES[] = {{"rust", "rust"}, {"rs", "rust"}, {"typescript", "typescript"},
        {"ts", "typescript"}, {"tsx", "typescript (react)"}, {"javascript", "javascript"}, {"js", "javascript"},
        {"jsx", "javascript"}, {"python", "python"}, {"py", "python"}, {"go", "go"}, {"java", "java"}, {"c", "c"},
        {"cpp", "c++"}, {"c++", "c++"}, {"csharp", "c#"}, {"c#", "c#"}, {"cs", "c#"}};
    auto const* const known = std::ranges::find(LANGUAGES, text::ascii_lower(text::trim(label)), &Language::label);
    if (known != std::end(LANGUAGES))
        return {known->name};
    return {"rust", "typescript (react)", "python"};
}

struct CodePiece {
    std::string_view label;
    std::string_view code;
};

std::vector<CodePiece> code_pieces(std::string_view text)
{
    constexpr std::string_view FENCE = "```";
    constexpr size_t LONGEST_SPAN = 120;
    std::vector<CodePiece> pieces;
    while (!text.empty()) {
        size_t const mark = std::min(text.find('`'), text.size());
        text.remove_prefix(mark);
        if (text.starts_with(FENCE)) {
            text.remove_prefix(FENCE.size());
            std::string_view const label = text.substr(0, text.find('\n'));
            size_t const end = std::min(text.find(FENCE, std::min(label.size(), text.size())), text.size());
            pieces.push_back({label, text.substr(label.size(), end - label.size())});
            text.remove_prefix(std::min(end + FENCE.size(), text.size()));
        } else if (!text.empty()) {
            text.remove_prefix(1);
            size_t const end = text.find('`');
            std::string_view const code = text.substr(0, end);
            if (end == text.npos || end == 0 || end > LONGEST_SPAN || text::contains(code, '\n'))
                continue;
            pieces.push_back({{}, code});
            text.remove_prefix(end + 1);
        }
    }
    return pieces;
}
} // namespace

CodeTokens collect_code_tokens(std::span<std::string const> texts, std::span<std::string const> custom_terms)
{
    CodeTokens tokens;
    for (std::string const& text : texts) {
        for (CodePiece const& piece : code_pieces(text)) {
            for (std::string_view const language : languages_of(piece.label))
                std::ranges::move(
                    ingestor::collect_identifiers(piece.code, language), std::inserter(tokens, tokens.end()));
        }
    }
    std::erase_if(tokens, [&](std::string const& token) {
        return std::ranges::any_of(
            custom_terms, [&](std::string const& term) { return text::equals_ignoring_ascii_case(token, term); });
    });
    return tokens;
}

CloudRedaction redact_for_cloud(
    std::string_view text, CodeTokens const& code, std::span<std::string const> custom_terms, PlaceholderMap& map)
{
    return Redaction(text, code, map).run(custom_terms);
}

PreparedCloudRequest redact_request(
    std::string_view system_prompt, std::vector<ChatTurn> turns, std::span<std::string const> custom_terms)
{
    std::vector<std::string> texts = {neutralize_placeholder_lookalikes(system_prompt)};
    for (ChatTurn const& turn : turns)
        texts.push_back(neutralize_placeholder_lookalikes(turn.content));
    CodeTokens const code = collect_code_tokens(texts, custom_terms);

    PreparedCloudRequest request;
    auto const redacted = [&](std::string const& text) {
        return redact_for_cloud(text, code, custom_terms, request.placeholders).text;
    };
    request.system_prompt = redacted(texts[0]);
    for (size_t i = 0; i < turns.size(); ++i)
        turns[i].content = redacted(texts[i + 1]);
    request.turns = std::move(turns);
    return request;
}

records::RecordTable const& MaskedDiffSegment::record()
{
    using S = MaskedDiffSegment;
    using records::field;
    static records::RecordTable const table("MaskedDiffSegment", "",
        {
            field(&S::kind, "kind"),
            field(&S::original_text, "original_text").or_left_out(),
            field(&S::transmitted_text, "transmitted_text"),
        });
    return table;
}

records::RecordTable const& MaskedDiffPreviewPayload::record()
{
    using P = MaskedDiffPreviewPayload;
    using records::field;
    static records::RecordTable const table("MaskedDiffPreviewPayload", "",
        {
            field(&P::request_id, "request_id"),
            field(&P::target_model_label, "target_model_label"),
            field(&P::masked_entities_count, "masked_entities_count"),
            field(&P::one_way_secrets_redacted, "one_way_secrets_redacted"),
            field(&P::coarse_grained_quasi_ids, "coarse_grained_quasi_ids"),
            field(&P::diff_segments, "diff_segments"),
            field(&P::sensitivity, "sensitivity"),
        });
    return table;
}

static std::vector<MaskedDiffSegment> segments_of(std::string_view text, PlaceholderMap const& map)
{
    std::vector<MaskedDiffSegment> segments;
    auto const add = [&](std::string_view kind, std::optional<std::string> original, std::string_view sent) {
        segments.push_back({std::string(kind), std::move(original), std::string(sent)});
    };
    for (size_t begin = 0; begin < text.size() || segments.empty();) {
        size_t const masked = text.find("[[VB_", begin), cut = text.find("[REDACTED", begin);
        size_t const at = std::min(masked, cut);
        std::string_view const mark = masked < cut ? "]]" : "]";
        size_t const end = at == text.npos ? text.npos : text.find(mark, at);
        if (end == text.npos) {
            add("unchanged", {}, text.substr(begin));
            break;
        }
        if (at > begin)
            add("unchanged", {}, text.substr(begin, at - begin));
        begin = end + mark.size();
        std::string_view const sent = text.substr(at, begin - at);
        if (masked < cut)
            add("masked_entity", std::string(map.value_of(sent).value_or(sent)), sent);
        else
            add("redacted_secret", "[hidden locally]", sent);
    }
    return segments;
}

MaskedDiffPreviewPayload build_masked_diff_preview(records::VaultProfile const& vault, std::string const& prompt,
    std::string target_model_label, std::span<std::string const> custom_terms)
{
    std::string const text = neutralize_placeholder_lookalikes(prompt);
    PlaceholderMap map;
    CloudRedaction const redaction =
        redact_for_cloud(text, collect_code_tokens({&text, 1}, custom_terms), custom_terms, map);
    char const* const sensitivity = redaction.redacted > 0 || map.size() > 1 ? "high"
        : map.size() + redaction.generalized > 0                             ? "medium"
        : vault.compliance_mode == ComplianceMode::Soc2Audit                 ? "medium"
                                                                             : "low";
    return {
        .request_id = "req-" + map.session_id(),
        .target_model_label = std::move(target_model_label),
        .masked_entities_count = map.size(),
        .one_way_secrets_redacted = redaction.redacted,
        .coarse_grained_quasi_ids = redaction.generalized,
        .diff_segments = segments_of(redaction.text, map),
        .sensitivity = sensitivity,
    };
}

} // namespace vembra::llm
