#include "rules/places.h"

#include "base/lists.h"
#include "base/text.h"
#include "base/time.h"
#include "platform/data_folders.h"
#include "platform/file_mark.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <unordered_map>

namespace vembra::rules {

namespace fs = std::filesystem;

bool is_place(std::string_view pattern)
{
    bool const has_drive = pattern.size() > 2 && text::is_ascii_letter(pattern[0]) && pattern[1] == ':';
    return pattern.starts_with('/') || (has_drive && text::contains("/\\", pattern[2]));
}

static std::string folded_path(std::string_view path)
{
    return text::folded(text::replace_all(path, "\\", "/"));
}

// "~/diary" stands in "a.txt (~/diary/2027)" and not in "~/diary2".
static bool holds_name(std::string_view text, std::string_view name)
{
    for (size_t at = 0; (at = text.find(name, at)) != text.npos; ++at) {
        size_t const end = at + name.size();
        if (end == text.size() || !text::is_letter_or_number(text::character_at(text, end).value))
            return true;
    }
    return false;
}

bool names_place(std::string_view title, std::string_view place)
{
    std::string const shown = folded_path(title);
    std::string const whole = folded_path(place);
    std::string const home = folded_path(platform::home_folder().value_or("").native()) + "/";
    return holds_name(shown, whole) || (whole.starts_with(home) && holds_name(shown, "~/" + whole.substr(home.size())));
}

bool begins_with_name(std::string_view title, std::string_view place)
{
    std::string const shown = text::folded(title);
    std::string const name = text::folded(text::file_name(place));
    return shown == name || shown.starts_with(name + " - ") || shown.starts_with(name + " — ");
}

bool Whereabouts::lies_in(std::string_view place, std::string_view mark_of_place)
{
    std::string const outer = folded_path(place) + "/";
    return (folded_path(m_path.native()) + "/").starts_with(outer)
        || (folded_path(without_links()) + "/").starts_with(outer) || has_mark(mark_of_place);
}

bool Whereabouts::has_mark(std::string_view mark)
{
    if (mark.empty() || !m_path.is_absolute())
        return false;
    if (m_marks.empty()) {
        for (fs::path around = without_links(); around.has_relative_path(); around = around.parent_path())
            m_marks.push_back(platform::lasting_mark(around));
    }
    return is_one_of(mark, m_marks);
}

std::string const& Whereabouts::without_links()
{
    std::error_code error;
    if (!m_without_links)
        m_without_links = fs::weakly_canonical(m_path, error).native();
    return *m_without_links;
}

static std::string below(fs::path const& home, std::string const& path)
{
    std::string const outer = home.native() + "/";
    return path.starts_with(outer) ? path.substr(outer.size()) : path;
}

std::string Whereabouts::names()
{
    if (!is_place(m_path.native()))
        return {}; // it lies nowhere
    fs::path const home = platform::home_folder().value_or("");
    std::string names = below(home, m_path.native());
    if (m_path.is_absolute() && without_links() != m_path.native()) {
        std::error_code error;
        names += "\n" + below(fs::weakly_canonical(home, error), without_links());
    }
    return names;
}

namespace {
// Searches places for all names in them. A folder is read again only when something in it was made, moved or removed.
class NamesInPlaces : public std::enable_shared_from_this<NamesInPlaces> {
public:
    std::optional<fs::path> find(std::vector<fs::path> const& places, std::vector<std::string> const& names)
    {
        constexpr auto PATIENCE = std::chrono::milliseconds(200);
        constexpr int64_t REST = 100; // the same names are looked for again after so many times as long as that took
        std::unique_lock lock(m_mutex);
        bool const is_known = m_places == places && m_question.names == names;
        if (!is_known || (is_answered() && system_clock().monotonic_ns() > m_searched_ns + REST * m_took_ns)) {
            m_places = places;
            m_question = {names, ++m_wanted};
            if (!std::exchange(m_is_searching, true))
                std::thread([self = shared_from_this()] {
                    self->search();
                }).detach(); // a dead disk may hold it for ever
            m_searched.wait_for(lock, PATIENCE, [&] { return is_answered(); });
        }
        if (!is_answered())
            return places.front() / names.front();
        for (std::string const& name : names) {
            if (auto const found = m_names.find(std::hash<std::string_view>()(name)); found != m_names.end())
                return places[found->second] / name;
        }
        return std::nullopt;
    }

private:
    struct Folder {
        fs::file_time_type changed_at; // as it was before the folder was read
        std::vector<size_t> names; // hashed
        std::vector<fs::path> folders;
        size_t place = 0; // that it lies in
    };
    struct Question {
        std::vector<std::string> names;
        uint64_t search = 0; // that answers it: one that began later
    };
    bool is_answered() const { return m_done >= m_question.search; }

    void search()
    {
        std::unique_lock lock(m_mutex);
        while (m_done < m_wanted) {
            uint64_t const number = m_wanted;
            std::vector<fs::path> const places = m_places;
            lock.unlock();
            int64_t const begin_ns = system_clock().monotonic_ns();
            m_has_changed = std::exchange(m_searched_places, places) != places;
            std::unordered_map<std::string, Folder> folders;
            for (size_t i = 0; i < places.size(); ++i)
                read(places[i], i, folders);
            m_folders = std::move(folders);
            auto names = m_has_changed ? names_in_folders() : std::unordered_map<size_t, size_t>();
            lock.lock();
            if (m_has_changed)
                m_names = std::move(names);
            m_done = number;
            m_searched_ns = system_clock().monotonic_ns();
            m_took_ns = m_searched_ns - begin_ns;
            m_searched.notify_all();
        }
        m_is_searching = false;
    }

    std::unordered_map<size_t, size_t> names_in_folders() const
    {
        std::unordered_map<size_t, size_t> names;
        for (size_t i = 0; i < m_searched_places.size(); ++i)
            names.emplace(std::hash<std::string_view>()(m_searched_places[i].filename().native()), i);
        for (auto const& [path, folder] : m_folders) {
            for (size_t const name : folder.names)
                names.emplace(name, folder.place);
        }
        return names;
    }

    void read(fs::path const& place, size_t number, std::unordered_map<std::string, Folder>& folders)
    {
        std::vector<fs::path> waiting {place};
        while (!waiting.empty()) {
            fs::path const path = std::move(waiting.back());
            waiting.pop_back();
            if (folders.contains(path.native())) // one place lies in another
                continue;
            Folder folder = read_folder(path);
            folder.place = number;
            waiting.insert(waiting.end(), folder.folders.begin(), folder.folders.end());
            folders.emplace(path.native(), std::move(folder));
        }
    }

    Folder read_folder(fs::path const& path)
    {
        constexpr auto COARSE = std::chrono::seconds(3); // some file systems date no finer
        std::error_code error;
        Folder folder {.changed_at = fs::last_write_time(path, error)};
        auto const known = m_folders.find(path.native());
        if (known != m_folders.end() && known->second.changed_at == folder.changed_at
            && fs::file_time_type::clock::now() - folder.changed_at > COARSE)
            return std::move(known->second); // each is read once in a search
        m_has_changed = true;
        for (fs::directory_iterator entry(path, error); !error && entry != fs::end(entry); entry.increment(error)) {
            folder.names.push_back(std::hash<std::string_view>()(entry->path().filename().native()));
            std::error_code ignored;
            if (entry->symlink_status(ignored).type() == fs::file_type::directory)
                folder.folders.push_back(entry->path());
        }
        return folder;
    }

    std::mutex m_mutex;
    std::condition_variable m_searched;
    std::vector<fs::path> m_places;
    Question m_question;
    uint64_t m_wanted = 0; // the last search that somebody needs, and the last that is done
    uint64_t m_done = 0;
    bool m_is_searching = false;
    int64_t m_searched_ns = 0;
    int64_t m_took_ns = 0;
    std::unordered_map<size_t, size_t> m_names; // hashed, and the place that holds it
    std::unordered_map<std::string, Folder> m_folders; // this and what follows belong to the thread that searches
    std::vector<fs::path> m_searched_places;
    bool m_has_changed = false;
};
} // namespace

std::optional<fs::path> find_in_places(std::vector<fs::path> const& places, std::vector<std::string> const& names)
{
    static std::shared_ptr<NamesInPlaces> const searched = std::make_shared<NamesInPlaces>();
    return places.empty() || names.empty() ? std::nullopt : searched->find(places, names);
}

static bool has_ending(std::string_view name)
{
    size_t const dot = name.rfind('.');
    return dot != name.npos && dot > 0 && std::ranges::any_of(name.substr(dot + 1), text::is_ascii_letter)
        && text::file_name(name) == name;
}

std::vector<std::string> file_names_in(std::string_view title)
{
    constexpr size_t MOST_WORDS = 24;
    std::vector<std::string_view> const words = text::words(title);
    std::vector<std::string> names;
    for (size_t last = 0; last < std::min(words.size(), MOST_WORDS); ++last) {
        if (!text::contains(words[last], '.'))
            continue;
        for (size_t first = 0; first <= last; ++first) {
            char const* const begin = words[first].data();
            std::string_view const run(begin, size_t(words[last].data() + words[last].size() - begin));
            for (std::string_view const name : {run, text::trim_chars(run, "\"'*[](),;:")}) {
                if (has_ending(name))
                    add_new(names, std::string(name));
            }
        }
    }
    return names;
}

std::vector<std::string> folder_names_in(std::string_view title)
{
    std::vector<std::string> names {std::string(text::trim(title))};
    for (std::string_view const separator : {" - ", " — ", " – "}) {
        for (size_t at = 0; (at = title.find(separator, at)) != title.npos; ++at)
            names.emplace_back(text::trim(title.substr(0, at)));
    }
    return names;
}

bool is_ending(std::string_view pattern)
{
    return pattern.starts_with("*.");
}

bool names_ending(std::string_view text, std::string_view pattern)
{
    return holds_name(text::folded(text), text::folded(pattern.substr(1)));
}

} // namespace vembra::rules
