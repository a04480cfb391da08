// Writes what the page knows of the program into the file named: its commands, events and records, as TypeScript. A
// field that is renamed in C++ so fails the page's build.
#include "app/commands/window_commands.h"
#include "app/ipc/page_assets.h"
#include "app/ipc/page_events.h"
#include "commands/registry.h"

#include <fmt/format.h>
#include <fstream>
#include <set>

using namespace vembra;

// The commands could open windows, which would show the page that is only about to be built.
std::span<app::PageAsset const> app::page_assets()
{
    return {};
}

static std::string interface_of(records::RecordTable const& record, std::vector<records::RecordTable const*>& met)
{
    std::string members;
    for (records::Field const& field : record.fields) {
        if (field.key.empty())
            continue; // it is only stored
        members += fmt::format(
            "    {}{}: {};\n", field.key, field.left_out_when_empty ? "?" : "", field.type->script_type(met));
    }
    return fmt::format("\nexport interface {} {{\n{}}}\n", record.name, members);
}

int main(int count, char** arguments)
{
    if (count != 2)
        return 2;
    std::vector<records::RecordTable const*> met;
    std::string text = "// Written by the build from the program's own tables.\n"
                       "import type { Channel } from \"./program\";\n";
    text += fmt::format("\nexport interface Commands {{\n{}}}\n", app::page_commands().script_types(met));
    text += fmt::format("\nexport interface Events {{\n{}}}\n", app::event_script_types(met));
    std::set<std::string> written;
    for (size_t i = 0; i < met.size(); ++i) { // grows while records name others
        records::RecordTable const* record = met[i];
        if (written.insert(record->name).second)
            text += interface_of(*record, met);
    }
    std::ifstream old(arguments[1], std::ios::binary);
    if (std::string(std::istreambuf_iterator<char>(old), {}) == text)
        return 0; // so that the page isn't built anew
    std::ofstream file(arguments[1], std::ios::binary);
    file << text;
    return file.flush() ? 0 : 1;
}
