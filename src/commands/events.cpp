#include "commands/events.h"

#include "records/documents.h"

#include <fmt/format.h>

namespace vembra::commands {

namespace {
struct Event {
    std::string_view name;
    std::string (*payload)(std::vector<records::RecordTable const*>& met);
};
template <typename T> constexpr Event event(std::string_view name)
{
    return {name, records::ScriptType<T>::of};
}
} // namespace

static constexpr Event EVENTS[] = {
    event<records::DocumentArtifact>("document-ingested"),
    event<bool>("storage-recovered"),
};

std::string event_script_types(std::vector<records::RecordTable const*>& met)
{
    std::string result;
    for (auto const& [name, payload] : EVENTS)
        result += fmt::format("    \"{}\": {};\n", name, payload(met));
    return result;
}

} // namespace vembra::commands
