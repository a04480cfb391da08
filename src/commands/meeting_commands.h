#pragma once

#include <cstdint>
#include <string>

namespace vembra::records {
class RecordTable;
}

namespace vembra::commands {

class CommandRegistry;

void add_meeting_commands(CommandRegistry&); // writing one down, and what is kept of earlier ones
void add_speech_commands(CommandRegistry&);

// How far the download of a recogniser is.
struct SpeechModelProgress {
    std::string id;
    uint64_t done_bytes = 0;
    uint64_t total_bytes = 0;

    static records::RecordTable const& record();
};

} // namespace vembra::commands
