#include "rules/command_secrets.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/character_set.h"
#include "rules/shell_words.h"
#include "rules/written_values.h"

#include <algorithm>

namespace vembra::rules {

// Where the secret stands.
enum class PlaceOfSecret : uint8_t {
    Behind, // the option, or in the next word
    Joined, // only in the option's own word
    Login, // behind the colon, after who signs in
    Percent, // behind the percent sign
    Assigned, // behind the equals sign
    Word, // it's one of the words that aren't options
    Slash, // in such a word, behind the slash
    Last, // the last word that isn't an option
    Read, // the program reads it: `echo … | program`, `program <<< …`
};

namespace {
using Place = PlaceOfSecret;

struct Command {
    std::string_view programs; // "*" stands for more letters
    std::string_view with; // a word that must be there, too
    std::string_view options; // or the number of the word
    Place place;
};
constexpr Command COMMANDS[] = {
    {"mysql* mariadb*", "", "-p", Place::Joined},
    {"mysqladmin", "", "password", Place::Behind},
    {"curl wget http https xh ab svn ftp lftp", "", "-u -U -A -a --user --auth --proxy-user", Place::Login},
    {"curl", "", "-b --cookie", Place::Assigned},
    {"sshpass rdesktop psexec 7z 7za 7zr rar unrar mongosh mongo mongodump mongorestore", "", "-p -hp", Place::Behind},
    {"docker podman az oc helm", "login", "-p", Place::Behind},
    {"zip unzip mosquitto_pub mosquitto_sub sqlcmd osql bcp", "", "-P", Place::Behind},
    {"redis-cli", "", "-a", Place::Behind},
    {"ldapsearch ldapmodify ldapadd ldapdelete ldapwhoami ldappasswd", "", "-w", Place::Behind},
    {"xfreerdp wfreerdp", "", "/p:", Place::Joined},
    {"snmpwalk snmpget snmpset snmpbulkwalk snmptrap", "", "-A -X", Place::Behind},
    {"smbclient rpcclient net", "", "-U", Place::Percent},
    {"sqlplus impdp expdp rman", "", "1", Place::Slash},
    {"snmp-server", "community", "2", Place::Word},
    {"schtasks", "", "/rp", Place::Behind},
    {"rclone", "", "pass obscure", Place::Behind},
    {"kubectl", "secret", "--from-literal", Place::Assigned},
    {"ansible-vault", "encrypt_string", "2", Place::Word},
    {"ssh-keygen", "", "-N", Place::Behind},
    {"openssl", "enc", "-k", Place::Behind},
    {"openssl", "passwd", "2", Place::Word},
    {"nmcli", "", "password", Place::Behind},
    {"useradd usermod", "", "-p", Place::Behind},
    {"qpdf", "", "--encrypt", Place::Behind}, // and the owner's behind it
    {"pdftotext qpdf pdftk", "", "-upw -opw input_pw owner_pw user_pw", Place::Behind},
    {"wpa_passphrase", "", "2", Place::Word},
    {"requirepass masterauth", "", "1", Place::Word},
    {"htpasswd", "-b", "3", Place::Word},
    {"vault", "login", "2", Place::Word},
    {"flyctl fly", "auth", "3", Place::Word},
    {"net", "use", "/user", Place::Last},
    {"net", "user", "3", Place::Word},
    {"sudo", "-S", "", Place::Read},
    {"chpasswd passwd smbpasswd cryptsetup kinit secret-tool vncpasswd gpg pass sshfs restic borg", "", "",
        Place::Read},
    {"docker podman gh", "login", "", Place::Read},
    {"echo printf", "", "", Place::Read},
};

struct Program {
    std::string name;
    bool is_beginning = false; // of several names
    std::vector<Command const*> commands;
};
std::vector<Program> const& programs()
{
    static std::vector<Program> const& all = *new std::vector<Program>([] {
        std::vector<Program> result;
        for (Command const& command : COMMANDS) {
            for (std::string_view const name : text::split(command.programs, " ")) {
                std::string const bare(text::trim_end_chars(name, "*"));
                auto known = std::ranges::find(result, bare, &Program::name);
                if (known == result.end())
                    known = result.insert(known, {.name = bare, .is_beginning = name.ends_with('*')});
                known->commands.push_back(&command);
            }
        }
        return result;
    }());
    return all;
}

bool is_given(std::string_view value)
{
    value = text::trim_chars(value, "\"'");
    return value.size() > 1 && !is_mark(value)
        && !text::starts_with_any(value, {"-", "$", "<", "{", "...", "%", "\u2026"});
}

// `command | reader`: whether the reader takes a password from its input.
bool reads_password(std::string_view reader)
{
    auto const words = text::words(reader);
    bool const is_program = std::ranges::any_of(words, [](std::string_view word) {
        return is_one_of(word, {"chpasswd", "passwd", "smbpasswd", "cryptsetup", "kinit"});
    });
    bool const is_sudo = words.size() > 1 && words[0] == "sudo" && words[1].starts_with('-') && words[1].ends_with('S');
    return is_program || is_sudo || (words.size() > 1 && words[1] == "login");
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

struct CommandSecrets::Word {
    size_t begin;
    size_t end;
    std::string_view text;
    bool is_option;
};

void CommandSecrets::cut(size_t begin, size_t end)
{
    if (end > begin && is_given(m_text.substr(begin, end - begin)))
        m_cuts.push_back({begin, end, "[REDACTED]"});
}

// Of a quoted word, the closing mark stays when its beginning does.
void CommandSecrets::cut_rest(Word const& word, size_t from)
{
    char const last = word.text.back();
    bool const is_quoted = is_any(last, "\"'") && text::contains(word.text.substr(0, from), last);
    cut(word.begin + from, word.end - is_quoted);
}

// The words behind a program, as a shell reads them. What a program reads as its input is cut at once.
std::vector<CommandSecrets::Word> CommandSecrets::words_at(size_t at, size_t program)
{
    constexpr size_t MOST_WORDS = 60;
    Program const& known = programs()[program];
    bool const has_slashes = known.name == "net"; // before its options
    bool const is_reader =
        std::ranges::any_of(known.commands, [](Command const* command) { return command->place == Place::Read; });
    auto const is_blank = [&](size_t i) {
        return is_any(m_text[i], " \t") || m_text.substr(i, 2) == "\\\n"
            || (m_text[i] == '\n' && m_text[i - 1] == '\\');
    };
    std::vector<Word> words;
    while (words.size() < MOST_WORDS) {
        while (at < m_text.size() && is_blank(at))
            ++at;
        bool const is_input = m_text.substr(at).starts_with("<<<");
        at += is_input ? 3 : 0;
        while (is_input && at < m_text.size() && is_blank(at))
            ++at;
        size_t const end = end_of_shell_word(m_text, at);
        if (end == at)
            break;
        bool const is_option = m_text[at] == '-' || (m_text[at] == '/' && has_slashes);
        if (!is_input)
            words.push_back({at, end, m_text.substr(at, end - at), is_option});
        else if (is_reader)
            cut(at, end);
        at = end;
    }
    return words;
}

void CommandSecrets::read(size_t begin, size_t end, size_t index)
{
    Program const& program = programs()[index];
    auto const is_in_word = [](char c) {
        return text::is_ascii_letter_or_digit(c) || is_any(c, "_-.=") || uint8_t(c) >= 0x80;
    };
    if (begin < m_done || (begin > 0 && is_in_word(m_text[begin - 1])))
        return;
    while (
        program.is_beginning && end < m_text.size() && (text::is_ascii_lower(m_text[end]) || is_any(m_text[end], "_-")))
        ++end;
    if (m_text.substr(end).starts_with(".exe"))
        end += 4;
    if (end >= m_text.size() || !is_any(m_text[end], " \t"))
        return;
    std::vector<Word> const words = words_at(end, index);
    if (words.empty())
        return;
    if (program.name == "echo" || program.name == "printf") {
        read_echo(words);
        return;
    }
    for (Command const* command : program.commands) {
        // "docker login"; "-b" is also among "-nb"
        bool const is_meant = command->with.empty() || std::ranges::any_of(words, [&](Word const& word) {
            return (word.text == command->with && (word.is_option || &word < words.data() + 2))
                || (command->with == "-b" && word.is_option && text::contains(word.text, 'b'));
        });
        if (!is_meant || command->place == Place::Read)
            continue;
        if (command->place == Place::Word || command->place == Place::Slash)
            read_word(words, size_t(command->options[0] - '0'), command->place == Place::Slash);
        else {
            for (std::string_view const option : text::split(command->options, " "))
                read_option(words, option, command->place);
        }
    }
    if (program.name != "sudo")
        m_done = words.back().end;
}

// "echo … | sudo -S ls"
void CommandSecrets::read_echo(std::span<Word const> words)
{
    constexpr size_t REACH = 80;
    std::string_view const behind = text::trim_start_chars(m_text.substr(words.back().end, REACH), " ");
    std::string_view const reader = behind.substr(0, behind.find_first_of("|;&\n", 1));
    if (reader.starts_with('|') && reads_password(reader.substr(1)))
        cut(words[words[0].is_option && words.size() > 1].begin, words.back().end);
}

// "htpasswd -b users ann …", "sqlplus ann/…@db"
void CommandSecrets::read_word(std::span<Word const> words, size_t number, bool is_behind_slash)
{
    auto const is_word = [&, plain = size_t(0)](
                             Word const& word) mutable { return !word.is_option && ++plain == number; };
    auto const word = std::ranges::find_if(words, is_word);
    if (word == words.end())
        return;
    if (!is_behind_slash) {
        cut(word->begin, word->end);
        return;
    }
    size_t const slash = word->text.find('/');
    if (slash != word->text.npos)
        cut(word->begin + slash + 1, word->begin + std::min(word->text.rfind('@'), word->text.size()));
}

void CommandSecrets::read_option(std::span<Word const> words, std::string_view option, Place place)
{
    for (size_t i = 0; i < words.size(); ++i) {
        if (!words[i].text.starts_with(option))
            continue;
        std::string_view const joined = words[i].text.substr(option.size());
        bool const is_apart = joined.empty();
        if ((is_apart && (place == Place::Joined || i + 1 == words.size()))
            || (!is_apart && option.starts_with("--") && joined[0] != '='))
            continue;
        if (place == Place::Last) {
            auto const last =
                std::ranges::find_if(words.rbegin(), words.rend(), [](Word const& word) { return !word.is_option; });
            if (last != words.rend())
                cut(last->begin, last->end);
            return;
        }
        size_t const from = is_apart ? 0 : option.size() + (joined[0] == '=');
        Word const& value = words[i + is_apart];
        size_t sign = value.text.npos;
        if (place == Place::Login)
            sign = value.text.find_first_of(":,", from);
        else if (place == Place::Percent)
            sign = value.text.find('%', from);
        else if (place == Place::Assigned)
            sign = value.text.find('=', from);
        else {
            cut(value.begin + from, value.end);
            if (option == "--encrypt" && i + 2 < words.size())
                cut(words[i + 2].begin, words[i + 2].end);
            continue;
        }
        if (sign != value.text.npos)
            cut_rest(value, sign + 1);
    }
}

} // namespace vembra::rules
