#include "rules/command_secrets.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/shell_words.h"

#include <algorithm>

namespace vembra::rules {

namespace {
constexpr std::string_view MARK = "[REDACTED]";

// Where the secret stands.
enum class Place : uint8_t {
    Behind, // the option, or in the next word
    Joined, // only in the option's own word
    Login, // behind the colon, after who signs in
    Percent, // behind the percent sign
    Assigned, // behind the equals sign
    Word, // it's this one of the words that aren't options, counted by `option`
    Slash, // in such a word, behind the slash
    Last, // the last word
    Echoed, // what is written into the program
};

struct Command {
    std::string_view programs; // parted by blanks; "*" at the end stands for more letters
    std::string_view with; // words that must follow, such as "login"
    std::string_view option;
    Place place;
};
constexpr Command COMMANDS[] = {
    {"mysql* mariadb*", "", "-p", Place::Joined}, {"mysqladmin", "", "password", Place::Behind},
    {"curl wget http https xh ab svn ftp lftp", "", "-u -U -A -a --user --auth --proxy-user", Place::Login},
    {"curl", "", "-b --cookie", Place::Assigned},
    {"sshpass rdesktop psexec 7z 7za 7zr rar unrar mongosh mongo mongodump mongorestore", "", "-p -hp", Place::Behind},
    {"docker podman az oc helm", "login", "-p", Place::Behind},
    {"zip unzip mosquitto_pub mosquitto_sub sqlcmd osql bcp", "", "-P", Place::Behind},
    {"redis-cli", "", "-a", Place::Behind},
    {"ldapsearch ldapmodify ldapadd ldapdelete ldapwhoami ldappasswd", "", "-w", Place::Behind},
    {"xfreerdp wfreerdp", "", "/p:", Place::Joined},
    {"snmpwalk snmpget snmpset snmpbulkwalk snmptrap", "", "-A -X", Place::Behind},
    {"smbclient rpcclient net", "", "-U", Place::Percent}, {"sqlplus impdp expdp rman", "", "1", Place::Slash},
    {"schtasks", "", "/rp", Place::Behind}, {"rclone", "", "pass obscure", Place::Behind},
    {"kubectl", "secret", "--from-literal", Place::Assigned}, {"ansible-vault", "encrypt_string", "2", Place::Word},
    {"ssh-keygen", "", "-N", Place::Behind}, {"openssl", "enc", "-k", Place::Behind},
    {"openssl", "passwd", "2", Place::Word}, {"nmcli", "", "password", Place::Behind},
    {"useradd usermod", "", "-p", Place::Behind}, {"qpdf", "", "--encrypt", Place::Behind},
    {"wpa_passphrase", "", "2", Place::Word}, {"requirepass masterauth", "", "1", Place::Word},
    {"htpasswd", "-b", "3", Place::Word}, {"vault", "login", "2", Place::Word},
    {"flyctl fly", "auth", "3", Place::Word}, {"net", "use", "/user", Place::Last}, {"net", "user", "3", Place::Word},
    {"pdftotext qpdf pdftk", "", "-upw -opw input_pw owner_pw user_pw", Place::Behind},
    {"sudo", "-S", "", Place::Echoed},
    {"chpasswd passwd smbpasswd cryptsetup kinit secret-tool vncpasswd gpg", "", "", Place::Echoed},
    {"docker podman gh", "login", "", Place::Echoed},
    {"echo printf", "", "", Place::Echoed}, // begins what is written into the next
};

struct Program {
    std::string name;
    bool is_beginning;
};
std::vector<Program> const& programs()
{
    static std::vector<Program> const& all = *new std::vector<Program>([] {
        std::vector<Program> result;
        std::vector<std::string> known;
        for (Command const& command : COMMANDS) {
            for (std::string_view const name : text::split(command.programs, " ")) {
                std::string const bare(text::trim_end_chars(name, "*"));
                if (is_one_of(bare, known))
                    continue;
                known.push_back(bare);
                result.push_back({bare, name.ends_with('*')});
            }
        }
        return result;
    }());
    return all;
}

struct Word {
    size_t begin;
    size_t end;
};

bool runs(Command const& command, std::string_view program)
{
    return std::ranges::any_of(text::split(command.programs, " "), [&](std::string_view name) {
        return name.ends_with('*') ? program.starts_with(name.substr(0, name.size() - 1)) : program == name;
    });
}

bool is_given(std::string_view value)
{
    value = text::trim_chars(value, "\"'");
    return value.size() > 1
        && !text::starts_with_any(value, {"-", "$", "<", "[REDACTED", "[SECRET", "{", "...", "%", "…"});
}
} // namespace

std::span<std::string_view const> names_of_programs()
{
    static std::vector<std::string_view> const& names = *new std::vector<std::string_view>([] {
        std::vector<std::string_view> result;
        for (Program const& program : programs())
            result.push_back(program.name);
        return result;
    }());
    return names;
}

void CommandSecrets::read(size_t begin, size_t end, size_t index)
{
    constexpr size_t MOST_WORDS = 60;
    if (begin < m_done)
        return;
    auto const is_in_word = [](char c) {
        return text::is_ascii_letter_or_digit(c) || c == '_' || c == '-' || c == '.' || c == '=';
    };
    if (begin > 0 && (is_in_word(m_text[begin - 1]) || uint8_t(m_text[begin - 1]) >= 0x80))
        return;
    while (programs()[index].is_beginning && end < m_text.size()
        && (text::is_ascii_lower(m_text[end]) || m_text[end] == '_' || m_text[end] == '-'))
        ++end;
    std::string_view program = m_text.substr(begin, end - begin);
    if (m_text.substr(end).starts_with(".exe"))
        end += 4;
    if (end >= m_text.size() || (m_text[end] != ' ' && m_text[end] != '\t'))
        return;

    std::vector<Word> words;
    size_t at = end;
    bool is_piped = false;
    bool is_fed = false; // "<<<"
    while (words.size() < MOST_WORDS) {
        while (at < m_text.size()
            && (m_text[at] == ' ' || m_text[at] == '\t' || m_text.substr(at, 2) == "\\\n"
                || (m_text[at] == '\n' && m_text[at - 1] == '\\')))
            ++at;
        if (m_text.substr(at).starts_with("<<<")) {
            is_fed = true;
            at += 3;
            while (at < m_text.size() && m_text[at] == ' ')
                ++at;
            size_t const word_end = end_of_shell_word(m_text, at);
            for (Command const& command : COMMANDS) {
                if (command.place == Place::Echoed && runs(command, program) && program != "echo"
                    && is_given(m_text.substr(at, word_end - at))) {
                    m_cuts.push_back({at, word_end, MARK});
                    break;
                }
            }
            at = word_end;
            continue;
        }
        size_t const word_end = end_of_shell_word(m_text, at);
        if (word_end == at) {
            is_piped = at < m_text.size() && m_text[at] == '|';
            break;
        }
        words.push_back({at, word_end});
        at = word_end;
    }
    (void)is_fed;
    if (words.empty())
        return;
    auto const text_of = [&](Word const& word) { return m_text.substr(word.begin, word.end - word.begin); };
    auto const is_option = [&](Word const& word) {
        return m_text[word.begin] == '-' || (m_text[word.begin] == '/' && program == "net");
    };
    auto const cut = [&](size_t from, size_t to) {
        if (to > from && is_given(m_text.substr(from, to - from)))
            m_cuts.push_back({from, to, MARK});
    };
    // Of a quoted word, the closing mark stays when its beginning does.
    auto const cut_rest = [&](Word const& word, size_t from) {
        char const last = m_text[word.end - 1];
        bool const is_quoted =
            (last == '"' || last == '\'') && text::contains(m_text.substr(word.begin, from - word.begin), last);
        cut(from, word.end - is_quoted);
    };

    if (program == "echo" || program == "printf") {
        if (!is_piped)
            return;
        size_t next = at + 1;
        while (next < m_text.size() && m_text[next] == ' ')
            ++next;
        std::string_view const rest = m_text.substr(next, 80);
        std::string_view const reader = rest.substr(0, rest.find_first_of("|;&\n"));
        auto const readers = text::words(reader);
        bool const is_root = !readers.empty() && readers[0] == "sudo";
        bool const reads = std::ranges::any_of(readers,
                               [](std::string_view word) {
                                   return is_one_of(word, {"chpasswd", "passwd", "smbpasswd", "cryptsetup", "kinit"});
                               })
            || (is_root && readers.size() > 1 && readers[1].starts_with('-') && readers[1].ends_with('S'))
            || (readers.size() > 1 && readers[1] == "login");
        if (reads)
            cut(is_option(words[0]) && words.size() > 1 ? words[1].begin : words[0].begin, words.back().end);
        return;
    }
    for (Command const& command : COMMANDS) {
        if (command.place == Place::Echoed || !runs(command, program))
            continue;
        if (!command.with.empty() && std::ranges::none_of(words, [&](Word const& word) {
                return text_of(word) == command.with
                    || (command.with == "-b" && is_option(word) && text::contains(text_of(word), 'b'));
            }))
            continue;
        size_t plain = 0;
        for (size_t i = 0; i < words.size(); ++i) {
            std::string_view const word = text_of(words[i]);
            if (command.place == Place::Word || command.place == Place::Slash) {
                if (is_option(words[i]) || ++plain != size_t(command.option[0] - '0'))
                    continue;
                size_t const slash = command.place == Place::Slash ? word.find('/') : 0;
                if (slash != word.npos)
                    cut_rest(words[i], words[i].begin + slash + (command.place == Place::Slash));
                if (command.place == Place::Slash && word.find('@') != word.npos && !m_cuts.empty())
                    m_cuts.back().end = words[i].begin + word.rfind('@');
                break;
            }
            for (std::string_view const option : text::split(command.option, " ")) {
                if (!word.starts_with(option))
                    continue;
                std::string_view const joined = word.substr(option.size());
                bool const is_apart = joined.empty() && command.place != Place::Joined && i + 1 < words.size();
                if (joined.empty() && !is_apart)
                    continue;
                if (!joined.empty() && option.starts_with("--") && joined[0] != '=')
                    continue;
                Word const value {is_apart ? words[i + 1].begin : words[i].begin + option.size() + (joined[0] == '='),
                    is_apart ? words[i + 1].end : words[i].end};
                std::string_view const written = text_of(value);
                size_t sign = 0;
                switch (command.place) {
                case Place::Login:
                    sign = written.find_first_of(":,");
                    break;
                case Place::Percent:
                    sign = written.find('%');
                    break;
                case Place::Assigned:
                    sign = written.find('=');
                    break;
                case Place::Last:
                    if (!is_option(words.back()))
                        cut(words.back().begin, words.back().end);
                    else if (words.size() > 3 && i == words.size() - 1)
                        cut(words[i - 1].begin, words[i - 1].end);
                    continue;
                default:
                    cut(value.begin, value.end);
                    if (option == "--encrypt" && i + 2 < words.size())
                        cut(words[i + 2].begin, words[i + 2].end);
                    continue;
                }
                if (sign != written.npos)
                    cut_rest(value, value.begin + sign + 1);
            }
        }
    }
    m_done = words.back().end;
}

} // namespace vembra::rules
