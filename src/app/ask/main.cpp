// What a key of the desktop starts. The window's own libraries take a while to load, and what somebody types in that
// time would go to another window: so the program that runs already is told before anything else.
#include "app/start/command_line.h"
#include "app/start/instance.h"
#include "platform/data_folders.h"

#include <cstdio>
#include <unistd.h>

using namespace vembra;

int main(int count, char** arguments)
{
    if (app::read_command_line({arguments + 1, arguments + count}).help) {
        std::puts("vembra-ask  opens the question, for a key of the desktop");
        return 0;
    }
    if (app::SingleInstance::forward(app::database_path(), {.ask = true, .activation = app::activation_token()}))
        return 0;
    std::string const program = platform::program_folder() / "vembra";
    ::execl(program.c_str(), program.c_str(), "--ask", nullptr);
    std::perror(program.c_str());
    return 1;
}
