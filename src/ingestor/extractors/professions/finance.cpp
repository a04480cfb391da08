#include "ingestor/extractors/professions/finance.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "formats/html.h"
#include "formats/pipe_table.h"
#include "formats/text_decoding.h"
#include "formats/xml_reader.h"
#include "ingestor/extractors/mail/html_email.h"
#include "ingestor/sections.h"

#include <fmt/format.h>

namespace vembra::ingestor::extractors::finance {

using formats::XmlReader;

namespace {
using Row = std::vector<std::string>;

// What is said of the account, and below it the table of its payments.
class Statement {
public:
    Statement(std::string_view title, Row columns)
        : m_title(title)
        , m_columns(std::move(columns))
    {
    }

    void add(std::string_view label, std::string_view value)
    {
        if (!value.empty())
            m_head.push_back(std::string(label) + ": " + std::string(value));
    }
    bool has_head() const { return !m_head.empty(); }

    void add_row(Row row)
    {
        constexpr size_t ROWS_OF_TABLE = 30;
        if (m_rows.size() == ROWS_OF_TABLE)
            end_table();
        m_rows.push_back(std::move(row));
    }
    Row* last_row() { return m_rows.empty() ? nullptr : &m_rows.back(); }

    Sections sections()
    {
        end_table();
        if (has_head() && m_tables.empty())
            m_tables.emplace_back();
        if (has_head())
            m_tables.front() = std::string(text::trim(text::join(m_head, " | ") + "\n\n" + m_tables.front()));
        Sections sections;
        for (std::string& table : m_tables) {
            std::string const part = sections.empty() ? "" : fmt::format(" (Part {})", sections.size() + 1);
            sections.push_back({m_title + part, std::move(table)});
        }
        return sections;
    }

private:
    void end_table()
    {
        if (m_rows.empty())
            return;
        formats::PipeTable table;
        table.add_row(m_columns);
        for (Row& row : m_rows) {
            for (std::string& cell : row)
                cell = text::replace_all(cell, "\n", " ");
            table.add_row(std::move(row));
        }
        m_rows.clear();
        m_tables.push_back(table.render());
    }

    std::string m_title;
    Row m_columns;
    std::vector<std::string> m_head;
    std::vector<Row> m_rows; // of the table that isn't finished yet
    std::vector<std::string> m_tables;
};

std::string account(std::string_view number, bool masks)
{
    constexpr size_t SHOWN = 4;
    number = text::trim(number);
    if (!masks || number.size() <= SHOWN)
        return std::string(number);
    return "****" + std::string(number.substr(text::char_boundary(number, number.size() - SHOWN)));
}

// "20260304120000[-5:EST]"
std::string day_of(std::string_view time)
{
    constexpr size_t DAY = 8;
    if (time.size() < DAY || !std::ranges::all_of(time.substr(0, DAY), text::is_ascii_digit))
        return std::string(time);
    return fmt::format("{}-{}-{}", time.substr(0, 4), time.substr(4, 2), time.substr(6, 2));
}

Sections read_ofx(std::string_view text, bool masks)
{
    constexpr std::string_view FIELDS[] = {"DTPOSTED", "TRNTYPE", "NAME", "MEMO", "TRNAMT", "FITID"};
    constexpr std::pair<std::string_view, std::string_view> HEAD[] = {{"ACCTID", "Account"}, {"ACCTTYPE", "Type"},
        {"BANKID", "Bank ID"}, {"CURDEF", "Currency"}, {"BALAMT", "Ledger Balance"}};
    Statement statement("OFX Bank Statement", {"Date", "Type", "Name", "Memo", "Amount", "FITID"});
    std::string head[std::size(HEAD)];
    Row payment; // empty outside of one
    auto const end_payment = [&] {
        if (!payment.empty() && !(payment[0] + payment[2] + payment[4]).empty())
            statement.add_row(payment);
        payment.clear();
    };
    for (size_t at = text.find('<'); at != text.npos;) { // values often lack an end tag
        size_t const end = text.find('>', at);
        if (end == text.npos)
            break;
        std::string const tag = text::ascii_upper(text::trim(text.substr(at + 1, end - at - 1)));
        at = text.find('<', end);
        std::string const value =
            formats::decode_html_entities(text::trim(text.substr(end + 1, std::min(at, text.size()) - end - 1)));
        if (tag == "STMTTRN" || tag == "/STMTTRN")
            end_payment();
        if (tag == "STMTTRN")
            payment.resize(std::size(FIELDS));
        for (size_t i = 0; i < payment.size(); ++i) {
            if (tag == FIELDS[i] && !value.empty())
                payment[i] = i == 0 ? day_of(value) : value;
        }
        for (size_t i = 0; payment.empty() && i < std::size(HEAD); ++i) {
            if (tag == HEAD[i].first && head[i].empty())
                head[i] = i == 0 ? account(value, masks) : value;
        }
    }
    end_payment();
    for (size_t i = 0; i < std::size(HEAD); ++i)
        statement.add(HEAD[i].second, head[i]);
    return statement.sections();
}

Sections read_qif(std::string_view text)
{
    enum : size_t { Date, Payee, Category, Memo, Amount, Width };
    constexpr std::string_view TYPE = "!Type:";
    std::string type;
    Statement statement("QIF Ledger", {"Date", "Payee", "Category", "Memo", "Amount"});
    Row payment(Width);
    bool is_payment = true;
    auto const end_payment = [&] {
        if (!(payment[Date] + payment[Payee] + payment[Amount]).empty())
            statement.add_row(payment);
        payment.assign(Width, "");
    };
    for (std::string_view line : text::each_line(text)) {
        line = text::trim(line);
        if (line.empty())
            continue;
        std::string_view const value = text::trim(line.substr(1));
        if (line.starts_with('!'))
            is_payment = line.starts_with(TYPE); // or it is about accounts
        if (line.starts_with(TYPE))
            type = text::trim(line.substr(TYPE.size()));
        if (line.starts_with('!') || !is_payment)
            continue;
        if (line == "^")
            end_payment();
        else if (size_t const field = std::string_view("DPLM").find(line.front()); field != line.npos)
            payment[field] = value;
        else if ((line.front() == 'T' || line.front() == 'U') && payment[Amount].empty())
            payment[Amount] = value;
    }
    end_payment();
    if (statement.last_row())
        statement.add("QIF Account Type", type);
    return statement.sections();
}

// "2603040304D12,50NMSC" is "2026-03-04 -12,50 NMSC". An "R" takes a payment back.
std::string readable_payment(std::string_view line)
{
    static Pattern const form(R"(^(\d\d)(\d\d)(\d\d)(?:\d{4})?(R?)([DC])[A-Z]?(\d+,\d*)(?s:(.*))$)");
    auto const parts = form.find(line);
    if (!parts)
        return std::string(line);
    auto const& part = *parts;
    bool const goes_out = (part[5] == "D") == part[4].empty();
    return fmt::format(
        "20{}-{}-{} {}{} {}", part[1], part[2], part[3], goes_out ? "-" : "", part[6], text::trim(part[7]));
}

// "020?00CARD PAYMENT?20Coffee Bar": the numbers tell what kind of text follows.
std::string readable_purpose(std::string_view purpose)
{
    static Pattern const structured(R"(^\d{3}\?\d\d)");
    static Pattern const marks(R"((?:^\d{3})?\?\d\d)");
    return structured.found_in(purpose) ? std::string(text::trim(marks.replace_all(purpose, " ")))
                                        : std::string(purpose);
}

void add_mt940_field(Statement& statement, std::string_view tag, std::string_view value, bool masks)
{
    constexpr std::pair<std::string_view, std::string_view> HEAD[] = {{"20", "Reference"}, {"28C", "Statement #"},
        {"60F", "Opening Balance"}, {"60M", "Opening Balance"}, {"62F", "Closing Balance"}, {"62M", "Closing Balance"}};
    value = text::trim(value);
    if (value.empty())
        return;
    if (tag == "25") {
        statement.add("Account", account(value, masks));
    } else if (tag == "61") {
        statement.add_row({readable_payment(value), ""});
    } else if (tag == "86" && !statement.last_row()) {
        statement.add("Narrative", value);
    } else if (tag == "86") {
        std::string& narrative = statement.last_row()->at(1);
        narrative += (narrative.empty() ? "" : " ") + readable_purpose(value);
    }
    for (auto const& [name, label] : HEAD) {
        if (tag == name)
            statement.add(label, value);
    }
}

Sections read_mt940(std::string_view text, bool masks)
{
    Statement statement("SWIFT MT940 Statement", {"Statement Line (:61:)", "Remittance Narrative (:86:)"});
    std::string_view tag;
    std::string value;
    for (std::string_view const line : text::each_line(text)) {
        size_t const end = line.starts_with(':') ? line.find(':', 1) : line.npos;
        std::string_view const name = end == line.npos ? "" : line.substr(1, end - 1);
        if (!name.empty() && name.size() <= 4 && std::ranges::all_of(name, text::is_ascii_letter_or_digit)) {
            add_mt940_field(statement, tag, value, masks);
            tag = name;
            value = line.substr(end + 1);
        } else if (!text::starts_with_any(line, {"-}", "{"})) { // around each message
            value += "\n" + std::string(text::trim(line));
        }
    }
    add_mt940_field(statement, tag, value, masks);
    return statement.sections();
}

Sections read_camt(std::string_view text, bool masks)
{
    enum : size_t { Date, Direction, Amount, Remittance, Width };
    Statement statement("ISO 20022 Bank Statement (camt.053)", {"Date", "CR/DR", "Amount", "Remittance Info"});
    Row entry; // empty outside of one
    std::string currency;
    for (XmlReader xml(text, XmlReader::Prefixes::Dropped); xml.next();) {
        if (xml.is_start("Ntry"))
            entry.assign(Width, "");
        else if (xml.is_end("Ntry") && !entry.empty())
            statement.add_row(std::exchange(entry, {}));
        else if (xml.is_start("Amt"))
            currency = xml.attribute_text("Ccy");
        if (xml.event() != XmlReader::Event::Text)
            continue;
        std::string const value = text::collapse_white_space(xml.text().value_or(""));
        if (value.empty())
            continue;
        if (xml.is_text_of("IBAN") && !statement.has_head())
            statement.add("ISO 20022 Account IBAN", account(value, masks));
        if (entry.empty())
            continue;
        if (xml.is_text_of("Amt") && entry[Amount].empty()) // of the whole entry; those of its parts follow
            entry[Amount] = value + (currency.empty() ? "" : " " + currency);
        else if (xml.is_text_of("CdtDbtInd") && entry[Direction].empty())
            entry[Direction] = value;
        else if ((xml.is_text_of("Dt") || xml.is_text_of("DtTm")) && entry[Date].empty())
            entry[Date] = value;
        else if (xml.is_text_of("Ustrd") || xml.is_text_of("Nm") || xml.is_text_of("AddtlNtryInf"))
            entry[Remittance] += (entry[Remittance].empty() ? "" : " ") + value;
    }
    return statement.sections();
}

// Each figure with its name, unit and period: "- us-gaap:Revenues [USD] (FY2023): 12".
std::string read_facts(std::string_view text, bool is_inline)
{
    struct Fact {
        std::string_view element;
        size_t depth;
        std::string name;
        std::string unit;
        std::string context;
        std::string text;
    };
    std::vector<Fact> open; // facts can stand in each other
    std::string lines;
    for (XmlReader xml(text); xml.next();) {
        bool const is_marked =
            is_one_of(text::ascii_lower(xml.name()), {"ix:nonfraction", "ix:nonnumeric"}) && is_inline;
        std::string const context = xml.event() == XmlReader::Event::Start ? xml.attribute_text("contextRef") : "";
        if (xml.event() == XmlReader::Event::Start && (is_marked || (!is_inline && !context.empty()))) {
            std::string const name = is_marked ? xml.attribute_text("name") : std::string(xml.name());
            open.push_back({xml.name(), xml.depth(), name, xml.attribute_text("unitRef"), context, ""});
        } else if (xml.event() == XmlReader::Event::Text) {
            std::string const words = open.empty() ? "" : xml.text().value_or("");
            for (Fact& fact : open)
                fact.text += words;
        } else if (!open.empty() && xml.is_end(open.back().element) && xml.depth() < open.back().depth) {
            Fact const& fact = open.back();
            std::string const value = text::collapse_white_space(fact.text);
            if (!fact.name.empty() && !value.empty())
                lines += "- " + fact.name + (fact.unit.empty() ? "" : " [" + fact.unit + "]")
                    + (fact.context.empty() ? "" : " (" + fact.context + ")") + ": " + value + "\n";
            open.pop_back();
        }
    }
    return lines;
}
} // namespace

Sections extract_financial_document(ByteView file, bool masks_accounts)
{
    std::string const all = formats::read_text(file);
    std::string_view const text = text::trim(all);
    std::string const lower = text::ascii_lower(text);
    if (lower.starts_with("ofxheader:") || text::contains(lower, "<ofx>"))
        return read_ofx(text, masks_accounts);
    if (lower.starts_with('!') && text::contains(lower, "!type:"))
        return read_qif(text);
    if (text::contains(text, ":20:") && text::contains(text, ":25:") && text::contains_any(text, {":60F:", ":61:"}))
        return read_mt940(text, masks_accounts);
    if (!text.starts_with('<'))
        return {};
    bool const is_inline = text::contains_any(lower, {"<ix:nonfraction", "<ix:nonnumeric"});
    if (!is_inline && !text::contains(lower, "<xbrl") && !text::contains(lower, ":xbrl"))
        return read_camt(text, masks_accounts);
    Sections sections = is_inline ? html_email::extract_html(file).sections : Sections();
    for (ExtractedSection& section : sections) {
        if (!section.heading)
            section.heading = "iXBRL Filing Narrative";
    }
    for (ExtractedSection& section : pack_titled_lines(
             read_facts(text, is_inline), is_inline ? "iXBRL Tagged Financial Facts" : "XBRL Tagged Financial Facts"))
        sections.push_back(std::move(section));
    return sections;
}

} // namespace vembra::ingestor::extractors::finance
