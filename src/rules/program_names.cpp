#include "rules/program_names.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <span>

namespace vembra::rules {

namespace {
struct OtherName {
    std::string_view name;
    std::string_view known_as;
};

// What a program is called elsewhere, and which well-known program it does the work of.
constexpr OtherName OTHER_NAMES[] = {
    {"firefox-esr", "firefox"},
    {"firefox-bin", "firefox"},
    {"librewolf", "firefox"},
    {"tor browser", "firefox"},
    {"firefox.real", "firefox"},
    {"epiphany-browser", "epiphany"},
    {"google-chrome", "chrome"},
    {"google-chrome-stable", "chrome"},
    {"chromium-browser", "chromium"},
    {"microsoft-edge", "msedge"},
    {"microsoft-edge-stable", "msedge"},
    {"brave-browser", "brave"},
    {"vivaldi-bin", "vivaldi"},
    {"vivaldi-stable", "vivaldi"},
    {"zen-bin", "zen"},

    {"code-oss", "code"},
    {"code-insiders", "code - insiders"},
    {"jetbrains-idea", "idea"},
    {"jetbrains-idea-ce", "idea"},
    {"jetbrains-pycharm", "pycharm"},
    {"jetbrains-pycharm-ce", "pycharm"},
    {"jetbrains-webstorm", "webstorm"},
    {"jetbrains-clion", "clion"},
    {"jetbrains-goland", "goland"},
    {"jetbrains-rider", "rider"},
    {"jetbrains-rustrover", "rustrover"},
    {"jetbrains-phpstorm", "phpstorm64"},
    {"jetbrains-rubymine", "rubymine64"},
    {"jetbrains-datagrip", "datagrip64"},
    {"jetbrains-studio", "studio64"},
    {"zed-editor", "zed"},
    {"subl", "sublime_text"},
    {"geany", "notepad++"},
    {"kate", "notepad++"},
    {"emacs-gtk", "emacs"},
    {"emacs-lucid", "emacs"},
    {"vim.gtk3", "gvim"},

    {"xterm", "terminal"},
    {"uxterm", "terminal"},
    {"urxvt", "terminal"},
    {"rxvt", "terminal"},
    {"st", "terminal"},
    {"foot", "terminal"},
    {"ghostty", "terminal"},
    {"gnome-terminal-server", "terminal"},
    {"gnome-terminal", "terminal"},
    {"kgx", "terminal"},
    {"ptyxis", "terminal"},
    {"konsole", "terminal"},
    {"yakuake", "terminal"},
    {"guake", "terminal"},
    {"tilix", "terminal"},
    {"terminator", "terminal"},
    {"xfce4-terminal", "terminal"},
    {"mate-terminal", "terminal"},
    {"lxterminal", "terminal"},
    {"qterminal", "terminal"},

    {"gimp", "photoshop"},
    {"gimp-2.10", "photoshop"},
    {"krita", "photoshop"},
    {"inkscape", "illustrator"},
    {"figma-linux", "figma"},
    {"telegram-desktop", "telegram"},
    {"thunderbird-bin", "thunderbird"},
    {"evolution", "outlook"},
    {"claws-mail", "outlook"},
    {"geary", "outlook"},
    {"kmail", "outlook"},
    {"kontact", "outlook"},
    {"mpv", "vlc"},
    {"totem", "vlc"},

    {"libreoffice-writer", "winword"},
    {"libreoffice-calc", "excel"},
    {"libreoffice-impress", "powerpnt"},
    {"libreoffice-draw", "illustrator"},
    {"abiword", "winword"},
    {"gnumeric", "excel"},
    {"gedit", "notepad"},
    {"gnome-text-editor", "notepad"},
    {"mousepad", "notepad"},
    {"pluma", "notepad"},
    {"xed", "notepad"},
    {"kwrite", "notepad"},
    {"featherpad", "notepad"},
    {"leafpad", "notepad"},
    {"evince", "sumatrapdf"},
    {"papers", "sumatrapdf"},
    {"okular", "sumatrapdf"},
    {"atril", "sumatrapdf"},
    {"xreader", "sumatrapdf"},
    {"zathura", "sumatrapdf"},
    {"qpdfview", "sumatrapdf"},
    {"mupdf", "sumatrapdf"},
    {"xpdf", "sumatrapdf"},

    {"org.gnome.nautilus", "nautilus"},
    {"nemo", "nautilus"},
    {"caja", "nautilus"},
    {"pcmanfm", "nautilus"},
    {"pcmanfm-qt", "nautilus"},
    {"gnome-system-monitor", "taskmgr"},
    {"plasma-systemmonitor", "taskmgr"},
    {"xfce4-taskmanager", "taskmgr"},
    {"gnome-control-center", "systemsettings"},
    {"xfce4-settings-manager", "systemsettings"},

    // These ask for passwords or keep them.
    {"pinentry", "credentialuibroker"},
    {"pinentry-gtk-2", "credentialuibroker"},
    {"pinentry-gnome3", "credentialuibroker"},
    {"pinentry-qt", "credentialuibroker"},
    {"pinentry-qt5", "credentialuibroker"},
    {"pinentry-fltk", "credentialuibroker"},
    {"pinentry-x11", "credentialuibroker"},
    {"gcr-prompter", "credentialuibroker"},
    {"gcr4-ssh-askpass", "credentialuibroker"},
    {"ssh-askpass", "credentialuibroker"},
    {"x11-ssh-askpass", "credentialuibroker"},
    {"gnome-ssh-askpass", "credentialuibroker"},
    {"gnome-ssh-askpass3", "credentialuibroker"},
    {"ksshaskpass", "credentialuibroker"},
    {"lxqt-openssh-askpass", "credentialuibroker"},
    {"kwalletd5", "credentialuibroker"},
    {"kwalletd6", "credentialuibroker"},
    {"polkit-gnome-authentication-agent-1", "consent"},
    {"polkit-mate-authentication-agent-1", "consent"},
    {"polkit-kde-authentication-agent-1", "consent"},
    {"lxpolkit", "consent"},
    {"lxqt-policykit-agent", "consent"},
    {"xfce-polkit", "consent"},
    {"seahorse", "keepass"},
    {"kwalletmanager5", "keepass"},
    {"kwalletmanager", "keepass"},
    {"org.gnome.world.secrets", "keepass"},
    {"gnome-passwordsafe", "keepass"},
    {"keepassx", "keepass"},
    {"revelation", "keepass"},
    {"qtpass", "keepass"},
    {"password-gorilla", "keepass"},
    {"pwsafe", "keepass"},
    {"gnome-authenticator", "authy"},
    {"com.belmoussaoui.authenticator", "authy"},
    {"proton-pass", "protonpass"},
    {"bitwarden-app", "bitwarden"},
    {"zulucrypt-gui", "veracrypt"},
};

constexpr std::string_view CODE_EDITORS[] = {
    "code", "code - insiders", "codium", "vscodium", "cursor", "windsurf", "antigravity"};
constexpr std::string_view JETBRAINS[] = {"idea64", "idea", "pycharm64", "pycharm", "webstorm64", "webstorm", "clion64",
    "clion", "goland64", "goland", "rider64", "rider", "rustrover64", "rustrover", "phpstorm64", "rubymine64",
    "datagrip64", "studio64", "fleet"};
constexpr std::string_view OTHER_EDITORS[] = {
    "zed", "devenv", "sublime_text", "notepad++", "nvim", "nvim-qt", "neovide", "vim", "gvim", "emacs"};
constexpr std::string_view TERMINALS[] = {"windowsterminal", "wt", "powershell", "pwsh", "cmd", "wezterm-gui",
    "wezterm", "alacritty", "mintty", "wsl", "bash", "warp", "hyper", "iterm2", "terminal"};
constexpr std::string_view DESIGN_TOOLS[] = {"figma", "photoshop", "illustrator", "indesign", "sketch", "blender",
    "canva", "affinitydesigner2", "affinityphoto2", "mspaint", "draw.io", "acad", "revit", "sldworks", "fusion360",
    "inventor", "catia", "kicad", "altium", "qgis", "arcgis", "freecad"};
constexpr std::string_view COMMUNICATION[] = {
    "slack", "ms-teams", "teams", "discord", "zoom", "telegram", "whatsapp", "outlook", "olk", "thunderbird"};
constexpr std::string_view MEDIA[] = {
    "spotify", "vlc", "wmplayer", "audacity", "premiere", "afterfx", "davinciresolve", "obs64"};
constexpr std::string_view DEVELOPER_TOOLS[] = {
    "docker", "postman", "insomnia", "putty", "kitty", "mobaxterm", "wireshark"};
constexpr std::string_view DATA_TOOLS[] = {"excel", "powerpnt", "datagrip", "datagrip64", "dbeaver", "pgadmin",
    "pgadmin4", "tableau", "powerbi", "workbench", "quickbooks", "qbw32", "bloomberg", "factset", "saplogon", "matlab",
    "simulink", "ansys"};
constexpr std::string_view WRITING[] = {"winword", "word", "notepad", "wordpad", "obsidian", "notion", "onenote",
    "typora", "iawriter", "ulysses", "scrivener", "finaldraft", "finaldraft12", "finaldraft13", "litera"};
constexpr std::string_view READERS[] = {"acrobat", "acrord32", "sumatrapdf", "foxitpdfreader", "foxitreader", "calibre",
    "zotero", "mendeley", "jabref", "hyperspace", "powerchart", "cerner", "osirix", "horos", "radiant", "relativity",
    "imanage"};
constexpr std::string_view BROWSERS[] = {"chrome", "msedge", "firefox", "brave", "arc", "opera", "vivaldi", "chromium",
    "waterfox", "thorium", "zen", "safari", "epiphany", "falkon", "konqueror", "qutebrowser", "midori", "seamonkey",
    "palemoon", "icecat", "floorp"};
constexpr std::string_view FILE_MANAGERS[] = {"explorer", "finder", "nautilus", "dolphin", "thunar"};

// In the order of ProgramFamily. A program that stands in two belongs to the first.
constexpr std::span<std::string_view const> FAMILIES[] = {CODE_EDITORS, JETBRAINS, OTHER_EDITORS, TERMINALS,
    DESIGN_TOOLS, COMMUNICATION, MEDIA, DEVELOPER_TOOLS, DATA_TOOLS, WRITING, READERS, BROWSERS, FILE_MANAGERS};
static_assert(std::size(FAMILIES) == size_t(ProgramFamily::None));
} // namespace

std::string normalize_app_name(std::string_view name_or_path)
{
    std::string_view name = text::file_name(text::trim(name_or_path));
    for (std::string_view const ending : {".exe", ".EXE", ".app"}) {
        if (name.ends_with(ending)) {
            name.remove_suffix(ending.size());
            break;
        }
    }
    std::string const lowered = text::lower(text::trim(name));
    for (auto const& [other, known_as] : OTHER_NAMES) {
        if (lowered == other)
            return std::string(known_as);
    }
    return lowered;
}

ProgramFamily family_of(std::string_view name)
{
    auto const* found = std::ranges::find_if(FAMILIES, [&](auto const& members) { return is_one_of(name, members); });
    return ProgramFamily(found - std::begin(FAMILIES));
}

bool is_browser(std::string_view name_or_path)
{
    std::string const name = normalize_app_name(name_or_path);
    return family_of(name) == ProgramFamily::Browser && name != "safari";
}

} // namespace vembra::rules
