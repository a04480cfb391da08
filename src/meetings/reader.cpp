#include "meetings/reader.h"

#include "base/log.h"
#include "base/text.h"
#include "llm/documents/analysis.h"
#include "llm/engines/engines.h"
#include "records/record.h"

#include <fmt/format.h>

namespace vembra::meetings {

static constexpr std::string_view TARGET = "vembra_meetings";

static constexpr std::string_view SYSTEM_PROMPT = R"__(You write the minutes of a meeting from its transcript.
Write in the language of the transcript. Report only what was said; invent nothing.
You MUST output ONLY a valid JSON object matching this exact schema:
{
  "summary": "What the meeting was about and what came out of it, in 1-3 sentences",
  "decisions": ["Each thing that was decided, in one sentence"],
  "tasks": [{"task": "What somebody promised or was asked to do", "owner": "Who does it, as the transcript calls them"}]
}
Leave a list empty when there is nothing for it.)__";

namespace {
struct WrittenTask {
    std::string task;
    std::optional<std::string> owner;

    static records::RecordTable const& record()
    {
        using T = WrittenTask;
        static records::RecordTable const table(
            "WrittenTask", "", {records::field(&T::task, "task"), records::field(&T::owner, "owner").or_default()});
        return table;
    }
};
struct Minutes {
    std::string summary;
    std::vector<std::string> decisions;
    std::vector<WrittenTask> tasks;

    static records::RecordTable const& record()
    {
        using M = Minutes;
        static records::RecordTable const table("Minutes", "",
            {records::field(&M::summary, "summary").or_default(),
                records::field(&M::decisions, "decisions").or_default(),
                records::field(&M::tasks, "tasks").or_default()});
        return table;
    }
};
} // namespace

// As much at a time as small models still read with care.
static std::vector<std::string> parts_of(Conversation const& conversation)
{
    constexpr size_t LONGEST = 6000;
    std::vector<std::string> parts(1);
    auto const add = [&](std::string line) {
        if (!parts.back().empty() && parts.back().size() + line.size() > LONGEST)
            parts.emplace_back();
        parts.back() += line;
    };
    for (records::MeetingUtteranceRecord const& said : conversation.utterances)
        add(fmt::format("{}: {}\n", said.speaker_label, said.text));
    for (rules::KeyNote const& note : conversation.notes)
        add(fmt::format("(noted) {}\n", note.text));
    return parts;
}

std::optional<Outcome> outcome_by_model(
    llm::Analyst const& analyst, Conversation const& conversation, int64_t now_ms, std::stop_token const& stop)
{
    if (conversation.utterances.empty() && conversation.notes.empty())
        return std::nullopt;
    Outcome outcome;
    for (std::string const& part : parts_of(conversation)) {
        auto const answer = llm::ask_for_json(analyst,
            {SYSTEM_PROMPT, fmt::format("Meeting: {}\n\nTranscript:\n{}", conversation.title, part), true}, stop);
        if (!answer || stop.stop_requested())
            return std::nullopt;
        auto const minutes = *answer ? records::deserialize<Minutes>(llm::json_in_answer(**answer).value_or(""))
                                     : Result<Minutes>(fail(answer->error()));
        if (!minutes) {
            log::warn(TARGET, "The model's minutes can't be used: {}", llm::cause_for_log(minutes.error()));
            return std::nullopt;
        }
        if (std::string_view const summary = text::trim(minutes->summary); !summary.empty())
            outcome.summary += (outcome.summary.empty() ? "" : "\n\n") + text::collapse_white_space(summary);
        for (std::string const& decision : minutes->decisions)
            outcome.decisions.push_back({text::collapse_white_space(decision), {}});
        for (WrittenTask const& task : minutes->tasks)
            outcome.action_items.push_back({text::collapse_white_space(task.task), task.owner, {}});
    }
    return grounded(std::move(outcome), conversation, now_ms, TimeZone::local());
}

} // namespace vembra::meetings
