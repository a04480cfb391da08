#pragma once

#include "rag/query/scope_parser.h"
#include "storage/search/question_words.h"

#include <string_view>

// Questions about what the user did: their time, and what is left to look for without the words that only ask.
namespace vembra::rag {

bool asks_about_own_work(std::string_view question); // "what did I …", "have I …", "my sessions"

// "Yesterday afternoon", "on 29 December", "2026-12-30" or "before lunch" become the time of the scope; "from 9 to 10"
// only in what is about the user's work.
void take_named_times(int64_t now_ms, TimeZone const&, ScopeDirectives&, bool is_about_own_work = false);

// Whether nothing but a time and the user's work is asked for: "What did I do yesterday?"
bool lists_own_time(std::string_view question);

bool names_only_time(std::string_view question); // "and on Tuesday?"

// Leaves out the words for times, and those for working where the question is about the user's work. Nothing may be
// left: then the question asks for all of its time.
void drop_time_and_work(bool is_about_own_work, storage::QuestionWords&);

// "Decision", "meeting" or "edited" tell what to look at more than what to look for. True when there are no other
// words.
bool weigh_kinds_less(storage::QuestionWords&);

} // namespace vembra::rag
