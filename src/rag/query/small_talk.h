#pragma once

#include <string>
#include <string_view>

// Messages that need no look into the memory.
namespace vembra::rag {

bool is_small_talk_query(std::string_view message); // any of these, or a greeting
bool is_thanks_message(std::string_view message);
bool is_farewell_message(std::string_view message);
bool is_assistant_help_question(std::string_view message); // what can you do?

bool mentions_file_or_scope(std::string_view message);
std::string normalize_small_talk(std::string_view message); // lower-case words, without the assistant's name

} // namespace vembra::rag
