#pragma once

#include "base/result.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// Where this user's data lies. The desktop program and the server that an assistant starts with little more than HOME
// and PATH must come to the same answers.
namespace vembra::platform {

std::optional<std::filesystem::path> local_data_folder(); // holds one folder for each program

std::optional<std::filesystem::path> home_folder();
std::optional<std::filesystem::path> settings_folder(); // holds the settings of all programs
// "Documents", "Music", as they are called in the user's language.
std::vector<std::string> names_of_shared_folders();
std::optional<std::filesystem::path> program_path(); // the file of the running program
std::filesystem::path program_folder(); // where that lies; empty when the system doesn't tell
std::filesystem::path models_folder(); // VEMBRA_MODELS_DIR, or a part of the data; not made yet

// For the secrets that open everything else.
std::optional<std::filesystem::path> secrets_folder();

// For sockets and locks that live as long as the session. Only the user may enter it.
Result<std::filesystem::path> runtime_folder();

// A user may have moved all data by setting XDG_DATA_HOME, which assistants don't pass on. So each program that the
// user starts leaves a note of it in the home folder once its data are there, and the server, before it has threads,
// sets the variable from that note if nobody else has.
Result<void> note_data_home();
Result<void> follow_noted_data_home();

} // namespace vembra::platform
