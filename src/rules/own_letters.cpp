#include "rules/own_letters.h"

#include "base/pattern.h"
#include "base/text.h"
#include "rules/confidential.h"
#include "rules/letter_words.h"
#include "rules/own_affairs.h"
#include "rules/page_themes.h"
#include "rules/spelled_alike.h"

#include <algorithm>
#include <vector>

namespace vembra::rules {

namespace {
using namespace letter_words;

std::string alike(std::string_view text)
{
    return spelled_alike(text::folded(text));
}

// "_" is where a word begins or ends.
Pattern pattern_of(std::string_view list)
{
    return Pattern("(?:" + text::replace_all(alike(list), "_", "(?:[^\\pL]|^|$)") + ")");
}

Pattern const& address_pattern()
{
    static Pattern const ADDRESS("([\\w.+-]+)@([\\w-]+(?:\\.[\\w-]+)+)");
    return ADDRESS;
}

struct Letter {
    std::string sender; // name and address
    std::string readers;
    std::string_view text; // from the line with its sender on
    std::string_view body; // what follows on that and on whom it goes to
};

// "Ada Berg <ada@example.org>", "To: ada@example.org"; no sentence that names an address.
bool names_somebody(std::string_view line)
{
    constexpr size_t MOST_WORDS = 8;
    return address_pattern().found_in(line) && text::words(line).size() <= MOST_WORDS;
}

bool is_row_of_list(std::string_view line)
{
    return std::ranges::count(line, '\t') >= 2;
}

void reach_to(std::string_view& part, std::string_view line)
{
    part = {part.data(), size_t(line.data() + line.size() - part.data())};
}

// A window shows one letter, or lists many, or both. Each begins with who sent it; whom it goes to stands next to that.
std::vector<Letter> letters_in(std::string_view text)
{
    constexpr size_t FARTHEST_READER = 2; // lines
    std::vector<Letter> letters;
    std::string_view previous;
    size_t since_name = FARTHEST_READER;
    for (std::string_view const line : text::each_line(text)) {
        ++since_name;
        bool const is_row = is_row_of_list(line);
        if (is_row || names_somebody(line)) {
            // Some programs put the name above the address.
            bool const is_bare = !is_row && address_pattern().matches_all_of(text::trim(line));
            std::string const who = (is_bare ? std::string(previous) + " " : "") + std::string(line);
            if (is_row || since_name > FARTHEST_READER)
                letters.push_back({who, "", line, is_row ? line : line.substr(line.size())});
            else
                letters.back().readers += who + "\n";
            letters.back().body = is_row ? line : line.substr(line.size());
            since_name = is_row ? FARTHEST_READER : 0;
        } else if (letters.empty() || is_row_of_list(letters.back().text)) {
            letters.push_back({"", "", line, line});
        }
        reach_to(letters.back().text, line);
        reach_to(letters.back().body, line);
        previous = line;
    }
    return letters;
}

std::string host_in(std::string_view who)
{
    auto const address = address_pattern().find(who);
    return address ? text::folded((*address)[2]) : "";
}

// Where somebody works, which the mail of everybody doesn't tell.
std::string company_in(std::string_view who)
{
    static Pattern const EVERYBODYS("^(?:.*\\.)?(?:" + std::string(EVERYBODYS_MAIL) + ")(?:\\.com?)?\\.[a-z]+$");
    std::string const host = host_in(who);
    return EVERYBODYS.found_in(host) ? "" : host;
}

bool shares_name(std::string_view who, std::string_view text)
{
    constexpr size_t SHORTEST_NAME = 3; // bytes
    std::string const names = alike(who);
    return std::ranges::any_of(text::alphanumeric_runs(names),
        [&](std::string_view name) { return name.size() >= SHORTEST_NAME && text::contains(text, name); });
}

// "Ada Berg <ada.berg@example.org>", unlike "Example Bank <service@example.org>".
bool is_person(std::string_view sender)
{
    auto const address = address_pattern().find(sender);
    return address && shares_name(sender.substr(0, address->begin(sender)), alike((*address)[1]));
}

// "Dear Mr Berg"
bool names_reader(Letter const& letter)
{
    std::string const body = alike(letter.body);
    return std::ranges::any_of(text::lines(letter.readers),
        [&](std::string_view reader) { return shares_name(reader.substr(0, reader.find('@')), body); });
}

bool is_private(Letter const& letter)
{
    constexpr int MOST_FOR_TOPIC = 4;
    constexpr int MOST_OF_STRANGERS = 2; // people write about money at work, too
    constexpr size_t MOST_FOR_WORK = 3;
    constexpr int ENOUGH = 3;
    static Pattern const SENDER = pattern_of(SENDERS);
    static Pattern const SENDER_BY_WORD("(?:^|[^\\pL\\d])(?:" + alike(SENDERS_BY_WORD) + ")(?:[^\\pL\\d]|$)");
    static Pattern const AT_WORK = pattern_of(WORK);
    static Pattern const SENT_TO_MANY = pattern_of(TO_MANY);

    std::string const sender = alike(letter.sender);
    std::string const text = sender + "\n" + alike(letter.body);
    Points const points = points_of_themes(text);
    bool const is_known = SENDER.found_in(sender) || SENDER_BY_WORD.found_in(sender)
        || is_money_or_health_site("https://" + host_in(letter.sender));
    int const topic = std::min(std::max(points[Money], points[Health]), is_known ? MOST_FOR_TOPIC : MOST_OF_STRANGERS);
    int const work = int(std::min(AT_WORK.find_all(text).size(), MOST_FOR_WORK));
    int const who = is_known ? (is_person(letter.sender) ? 2 : 3) : 0;
    std::string const company = company_in(letter.readers);
    bool const are_colleagues = !company.empty() && company == company_in(letter.sender);
    return who + topic + names_reader(letter) - work - 2 * SENT_TO_MANY.found_in(text) - !company.empty()
        - 3 * are_colleagues
        >= ENOUGH;
}

// What a list shows of a letter has no sentences, or the beginning of one.
bool is_open(Letter const& letter)
{
    constexpr size_t FEWEST_MARKS = 3;
    static Pattern const MARK("[.,:!?؟،।](?:\\s|$)|[。，：！？]");
    static Pattern const LONG_SENTENCE("[^\n]{30,}(?:[.!?؟।](?:\\s|$)|[。！？])");
    return !is_row_of_list(letter.text)
        && (LONG_SENTENCE.found_in(letter.body) || MARK.find_all(letter.body).size() >= FEWEST_MARKS);
}
} // namespace

bool is_mail_page(std::string_view address)
{
    static Pattern const MAIL(
        "(?i)^https?://(?:[\\w-]*mail[\\w-]*|outlook|owa|posteingang|poczta|posta|correo|courriel)\\."
        "|^https?://[^/]*/(?:.*/)?(?:[\\w-]*mail|owa|roundcube|rainloop|sogo|horde|zimbra)(?:[/?#]|$)");
    return MAIL.found_in(address);
}

bool shows_private_letter(std::string_view address, std::string_view title, std::string_view text)
{
    std::vector<Letter> const letters = letters_in(text);
    if (std::ranges::all_of(letters, [](Letter const& letter) { return letter.sender.empty(); }))
        return shows_money_or_health_of_somebody(address, title, text);
    return std::ranges::any_of(letters, [](Letter const& letter) { return is_open(letter) && is_private(letter); });
}

std::string without_private_letters_of_list(std::string_view text)
{
    std::string rest;
    for (Letter const& letter : letters_in(text)) {
        if (is_open(letter) || !is_private(letter))
            (rest += letter.text) += "\n";
    }
    return std::string(text::trim(rest));
}

} // namespace vembra::rules
