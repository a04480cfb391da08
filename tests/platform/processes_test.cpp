#include "platform/processes.h"
#include "support/temporary_home.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

using namespace vembra;
namespace fs = std::filesystem;

TEST(Processes, are_known_by_what_the_desktop_says_of_them)
{
    test::TemporaryHome const home;
    fs::path const entries = home.path() / ".local/share/applications";
    fs::create_directories(entries);
    struct Program {
        char const* name;
        char const* says;
        bool keeps_secrets = false;
        bool is_browser = false;
        bool shows_letters = false;
    };
    Program const programs[] = {
        {"quokka", "Name=Quokka\nCategories=Utility;Security;", true},
        {"wombat", "Name=Wombat\nGenericName=Bitcoin Wallet\nCategories=Finance;", true},
        {"numbat", "Name=Numbat\nComment=One-time codes\nKeywords=totp;2FA;", true},
        {"potoroo", "Name=Potoroo\nComment=A cut & paste history utility\nCategories=Utility;", true},
        {"bilby", "Name=Bilby\nComment=Surf the web, with passwords\nCategories=Network;WebBrowser;", false, true},
        {"pigeon", "Name=Pigeon\nCategories=Network;Email;", false, false, true},
        {"parrot", "Name=Parrot\nCategories=Network;InstantMessaging;", false, false, true},
        {"editor", "Name=Editor (Mail)\nCategories=Network;Email;\nNoDisplay=true"},
        {"dugong", "Name=Sea Cow\nComment=Write letters\nCategories=Office;"},
    };
    for (Program const& program : programs) {
        fs::path const file = home.path() / program.name;
        std::ofstream(file) << "#!/bin/sh\n";
        fs::permissions(file, fs::perms::owner_all);
        std::ofstream(entries / ("org.example." + std::string(program.name) + ".desktop"))
            << "[Desktop Entry]\nType=Application\nExec=env LAMP=1 " << file.native() << " %f\n"
            << program.says << "\n";
    }
    std::string const starter = home.path() / "gapplication";
    fs::copy(home.path() / "dugong", starter);
    std::ofstream(entries / "org.example.Emu.desktop")
        << "[Desktop Entry]\nType=Application\nName=Big Bird\nExec=" << starter << " launch org.example.Emu %U\n";
    for (Program const& program : programs) {
        EXPECT_EQ(platform::keeps_secrets(program.name), program.keeps_secrets) << program.name;
        EXPECT_EQ(platform::is_web_browser(program.name), program.is_browser) << program.name;
        EXPECT_EQ(platform::shows_letters(program.name), program.shows_letters) << program.name;
    }
    for (std::string const& name : {std::string("sea cow"), std::string("Dugong"),
             std::string("org.example.dugong.desktop"), (home.path() / "dugong").native()})
        EXPECT_EQ(platform::program_called(name), "dugong") << name;
    EXPECT_EQ(platform::program_called("/usr/bin/gone"), "gone");
    EXPECT_EQ(platform::program_with_windows_of("org.example.dugong"), "dugong");
    EXPECT_EQ(platform::program_called("big bird"), "org.example.Emu");
    EXPECT_EQ(platform::program_called("org.example.Gone"), "org.example.Gone");
    EXPECT_EQ(platform::program_called("notes.txt"), std::nullopt);
}
