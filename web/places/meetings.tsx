// Meetings: the one that is written down now, with the user's own notes beside it, and what earlier ones came to.
import { signal, useSignal } from "@preact/signals";
import { useLayoutEffect, useRef } from "preact/hooks";
import { AnswerText } from "../parts/answer_text";
import { Beside } from "../parts/beside";
import { longDay, shortDay } from "../parts/dates";
import { duration, timeOfDay } from "../parts/durations";
import { Line } from "../parts/line";
import { LongList } from "../parts/long_list";
import { decisionsOf, markdownOf, minute, type Note, notesIn, summaryOf } from "../parts/meeting_notes";
import { number } from "../parts/sizes";
import { call, listen, windowName } from "../program";
import type {
  Helper as ActionItemRecord,
  DetectedCallPayload,
  MeetingDetailPayload,
  MeetingSummary,
  MeetingUtteranceRecord,
  RunningMeeting,
} from "../program_types";
import { focusPlace, keepFresh, wantedMeeting } from "../state";
import { forgetMeeting } from "./forget";
import { GiveToTeam } from "./publish";
import { canHear, lookForSpeechModels, SpeechModels } from "./speech";

const running = signal<RunningMeeting | null>(null);
const said = signal<MeetingUtteranceRecord[]>([]); // in the running one
const notes = signal<Note[]>([]); // of the user, in the running one
const earlier = signal<MeetingSummary[] | null>(null);
const opened = signal<MeetingDetailPayload | null>(null);
const seenCall = signal<DetectedCallPayload | null>(null);
const typed = signal("");
const changing = signal(-1); // which note the typed text replaces
const isEnding = signal(false);
const isChoosingModel = signal(false);
const problem = signal("");

// An answer may arrive after news of what became of the meeting since.
let changes = 0;

async function load() {
  const before = changes;
  const [now, list] = await Promise.all([
    call("get_running_meeting"),
    call("list_meetings", { limit: 200 }),
    lookForSpeechModels(),
  ]);
  earlier.value = list.filter(({ endedAtMs }) => endedAtMs !== null);
  if (before === changes) await follow(now);
}
keepFresh(load);
addEventListener("forgotten", () => {
  opened.value = null;
});

async function follow(now: RunningMeeting | null) {
  const change = ++changes;
  if (now && now.id !== running.value?.id) await loadRunning(now.id);
  if (change === changes) running.value = now;
}
async function loadRunning(meetingId: string) {
  const detail = await call("get_meeting_detail", { meetingId });
  said.value = detail.utterances;
  notes.value = notesIn(detail.meeting.userBulletsMd);
}
listen("running-meeting-changed", follow);
listen("meeting-utterance", (now) => {
  if (now.meetingId !== running.value?.id) return;
  const others = said.value.filter(({ id }) => id !== now.id);
  said.value = [...others, now].sort((a, b) => a.startOffsetMs - b.startOffsetMs);
});
listen("meeting-synthesized", (now) => {
  if (opened.value?.meeting.id === now.meeting.id) opened.value = now;
  load();
});
listen("meeting-call-detected", (now) => {
  seenCall.value = now;
});
listen("meeting-call-ended", () => {
  seenCall.value = null;
});

async function attempt(work: () => Promise<unknown>) {
  problem.value = "";
  try {
    await work();
  } catch (error) {
    problem.value = (error as Error).message;
  }
}

function start(title?: string) {
  seenCall.value = null;
  opened.value = null;
  location.hash = "meetings";
  return attempt(async () => {
    await call("start_meeting_capture", { title });
  });
}

async function stop({ id }: RunningMeeting) {
  isEnding.value = true;
  await attempt(async () => {
    writeNote();
    opened.value = await call("stop_and_synthesize_meeting", {
      meetingId: id,
      userBulletsMd: markdownOf(notes.value),
    });
  });
  isEnding.value = false;
}

function save(changed: Note[]) {
  notes.value = changed.filter(({ text }) => text);
  const meetingId = running.value?.id;
  if (meetingId) attempt(() => call("save_meeting_bullets", { meetingId, userBulletsMd: markdownOf(notes.value) }));
}

function writeNote() {
  const text = typed.value.trim();
  const index = changing.value;
  typed.value = "";
  changing.value = -1;
  if (index >= 0) save(notes.value.map((note, other) => (other === index ? { ...note, text } : note)));
  else if (text && running.value)
    save([...notes.value, { minute: minute(Date.now() - running.value.startedAtMs), text }]);
}

// The key that begins and ends a meeting from anywhere. All windows hear it, one answers.
if (windowName === "main")
  listen("toggle-meeting-shortcut", async () => {
    const now = await call("get_running_meeting");
    await follow(now); // its notes go with it
    await (now ? stop(now) : start(seenCall.value?.suggestedTitle));
  });

const openMeeting = (meetingId: string) =>
  attempt(async () => {
    opened.value = await call("get_meeting_detail", { meetingId });
  });
wantedMeeting.subscribe((meetingId) => {
  if (!meetingId) return;
  location.hash = "meetings";
  openMeeting(meetingId);
});

// The window may be opened in the middle of a call.
if (windowName === "main")
  call("get_active_call_detection").then((now) => {
    seenCall.value = now;
  });

/** Stands in every place while a call is on that nobody writes down. */
export function CallOffer() {
  const now = seenCall.value;
  if (!now || running.value) return null;
  return (
    <div class="row" role="status">
      <span>You are in a call in {now.displayLabel}.</span>
      <button type="button" class="do" onClick={() => start(now.suggestedTitle)}>
        Write it down
      </button>
      <button
        type="button"
        class="do"
        onClick={() => {
          seenCall.value = null;
        }}
      >
        Not now
      </button>
    </div>
  );
}

export function Meetings() {
  const now = running.value;
  if (!earlier.value) return <main />;
  return (
    <>
      <main>
        {now ? <Running {...now} /> : <NothingRuns />}
        {problem.value && <p role="alert">{problem.value}</p>}
        {!now && earlier.value.length > 0 && (
          <section>
            <h2 class="row grey">Earlier</h2>
            <LongList items={earlier.value} row={MeetingRow} />
          </section>
        )}
      </main>
      <AtTheSide />
    </>
  );
}

function AtTheSide() {
  if (isChoosingModel.value)
    return (
      <SpeechModels
        onClose={() => {
          isChoosingModel.value = false;
        }}
      />
    );
  if (running.value) return <OwnNotes />;
  return opened.value && <Finished {...opened.value} />;
}

const NothingRuns = () => (
  <>
    <div class="row">
      <h1>No meeting now</h1>
      <button type="button" class="do" autofocus onClick={() => start()}>
        Start one
      </button>
    </div>
    <p class="grey">
      When you are in a call, Vembra offers to write it down. <Hearing />
    </p>
  </>
);

/** What becomes of what is said. */
const Hearing = () => (
  <>
    {canHear.value
      ? "What is said is written down on this machine. "
      : "Without a speech model only your notes are kept. "}
    <button
      type="button"
      class="do"
      onClick={() => {
        isChoosingModel.value = true;
      }}
    >
      {canHear.value ? "Models" : "Choose one"}
    </button>
  </>
);

function Running(now: RunningMeeting) {
  const end = useRef<HTMLDivElement>(null);
  const isFollowing = !end.current || end.current.getBoundingClientRect().top <= innerHeight;
  useLayoutEffect(() => {
    if (isFollowing) end.current?.scrollIntoView({ block: "nearest" });
  }, [said.value.length]);
  return (
    <>
      <div class="row">
        <h1>
          <button
            type="button"
            onClick={() => {
              title.value = now.title;
              isNaming.value = true;
            }}
          >
            {now.title}
          </button>
        </h1>
        <button type="button" class="do" disabled={isEnding.value} onClick={() => stop(now)}>
          {isEnding.value ? "Writing the note …" : "End and write the note"}
        </button>
      </div>
      {isNaming.value && <Title {...now} />}
      {now.hasCallEnded && (
        <p role="status">The call has ended.{now.isHeard && " What is said is still written down."}</p>
      )}
      <p class="grey">
        Since {timeOfDay(now.startedAtMs)}. {now.isHeard && "What is said is written down, and no sound is kept."}
        {!now.isHeard && !canHear.value && <Hearing />}
      </p>
      {now.trouble && <p role="alert">{now.trouble}</p>}
      <section>
        <Said utterances={said.value} goesOn />
      </section>
      <div ref={end} />
    </>
  );
}

const isNaming = signal(false);
const title = signal("");

const Title = ({ id }: RunningMeeting) => (
  <form
    onSubmit={(event) => {
      event.preventDefault();
      isNaming.value = false;
      const userBulletsMd = markdownOf(notes.value);
      attempt(() => call("save_meeting_bullets", { meetingId: id, title: title.value.trim(), userBulletsMd }));
    }}
  >
    <Line
      name="What is it about?"
      text={title}
      autofocus
      onEscape={() => {
        isNaming.value = false;
      }}
    />
  </form>
);

const naming = signal<MeetingUtteranceRecord | null>(null);
const name = signal("");

async function nameSpeaker({ meetingId, speakerId }: MeetingUtteranceRecord) {
  const newLabel = name.value.trim();
  naming.value = null;
  if (!newLabel) return;
  await attempt(async () => {
    await call("rename_meeting_speaker", { meetingId, speakerId, newLabel });
    await (running.value?.id === meetingId ? loadRunning(meetingId) : openMeeting(meetingId));
  });
}

/** Hours of speech are thousands of lines. The last ones are shown of what goes on, and the first of what is over. */
function Said({ utterances, goesOn }: { utterances: MeetingUtteranceRecord[]; goesOn?: boolean }) {
  const MOST = 100;
  const isWhole = useSignal(false);
  const shown = isWhole.value ? utterances : goesOn ? utterances.slice(-MOST) : utterances.slice(0, MOST);
  const others = shown.length < utterances.length && (
    <button
      type="button"
      class="row do"
      onClick={() => {
        isWhole.value = true;
      }}
    >
      {number(utterances.length - shown.length)} {goesOn ? "earlier" : "more"}
    </button>
  );
  return (
    <>
      {goesOn && others}
      <ul aria-live={goesOn ? "polite" : undefined}>
        {shown.map((one, index) => (
          <li key={one.id} class="row">
            <span class="note">{minute(one.startOffsetMs)}</span>
            {one.speakerId !== shown[index - 1]?.speakerId && <Speaker {...one} />}
            <span>{one.text}</span>
          </li>
        ))}
      </ul>
      {!goesOn && others}
    </>
  );
}

/** Who is chosen can be given a name, and is called so everywhere in the meeting. */
function Speaker(one: MeetingUtteranceRecord) {
  if (naming.value?.id === one.id)
    return (
      <form
        onSubmit={(event) => {
          event.preventDefault();
          nameSpeaker(one);
        }}
      >
        <Line
          name="Who is it?"
          text={name}
          autofocus
          onEscape={() => {
            naming.value = null;
          }}
        />
      </form>
    );
  return (
    <button
      type="button"
      onClick={() => {
        naming.value = one;
        name.value = "";
      }}
    >
      <b>{one.speakerLabel}</b>
    </button>
  );
}

/** A note that is chosen can be changed; without text it goes. */
const OwnNotes = () => (
  <Beside name="Your notes">
    <ul>
      {notes.value.map((note, index) => (
        <li key={index}>
          <button
            type="button"
            class="row"
            onClick={() => {
              changing.value = index;
              typed.value = note.text;
              focusPlace();
            }}
          >
            <span class="note">{note.minute}</span>
            <span>{changing.value === index ? <mark>{note.text}</mark> : note.text}</span>
          </button>
        </li>
      ))}
    </ul>
    <form
      onSubmit={(event) => {
        event.preventDefault();
        writeNote();
      }}
    >
      <Line name="Write a note" text={typed} autofocus />
    </form>
  </Beside>
);

function MeetingRow({ id, title, startedAtMs, durationSeconds, openActionItemCount }: MeetingSummary) {
  const isOpened = opened.value?.meeting.id === id;
  return (
    <li key={id}>
      <button type="button" class="row" aria-current={isOpened || undefined} onClick={() => openMeeting(id)}>
        <span class="note">{shortDay(startedAtMs)}</span>
        <span>{isOpened ? <mark>{title}</mark> : title}</span>
        <span class="grey">
          {duration(durationSeconds)}
          {openActionItemCount > 0 && `, ${openActionItemCount}\u00a0open`}
        </span>
      </button>
    </li>
  );
}

function Finished(detail: MeetingDetailPayload) {
  const { meeting, utterances, actionItems, projectName } = detail;
  const summary = summaryOf(detail);
  const decisions = decisionsOf(detail);
  const own = notesIn(meeting.userBulletsMd);
  return (
    <Beside
      name={meeting.title}
      onClose={() => {
        opened.value = null;
      }}
    >
      <p class="grey name">
        {longDay(meeting.startedAtMs)}, {timeOfDay(meeting.startedAtMs)} to{" "}
        {timeOfDay(meeting.endedAtMs ?? meeting.startedAtMs)}
        {projectName && `, for ${projectName}`}
      </p>
      {summary && <AnswerText text={summary} />}
      {decisions.length > 0 && (
        <section>
          <h2 class="row grey">Decided</h2>
          <ul>
            {decisions.map((decision) => (
              <li key={decision} class="row">
                {decision}
              </li>
            ))}
          </ul>
        </section>
      )}
      {actionItems.length > 0 && (
        <section>
          <h2 class="row grey">Open ends</h2>
          {actionItems.map((item) => (
            <ActionItem key={item.id} {...item} />
          ))}
        </section>
      )}
      {own.length > 0 && (
        <section>
          <h2 class="row grey">Your notes</h2>
          <ul>
            {own.map((note, index) => (
              <li key={index} class="row">
                <span class="note">{note.minute}</span>
                {note.text}
              </li>
            ))}
          </ul>
        </section>
      )}
      {utterances.length > 0 && (
        <section>
          <h2 class="row grey">What was said</h2>
          <Said utterances={utterances} />
        </section>
      )}
      <section>
        {summary && <GiveToTeam itemKind="meeting" itemId={meeting.id} />}
        <button type="button" class="row do" onClick={() => forgetMeeting(meeting.id, meeting.title)}>
          Forget
        </button>
      </section>
    </Beside>
  );
}

function ActionItem({ id, description, ownerLabel, dueAtMs, status }: ActionItemRecord) {
  return (
    <label class="row">
      <input
        class="note"
        type="checkbox"
        checked={status !== "open"}
        onChange={async (event) => {
          await call("update_action_item_status", {
            actionItemId: id,
            status: event.currentTarget.checked ? "done" : "open",
          });
          await load();
        }}
      />
      <span>
        {description}
        <small>{[ownerLabel, dueAtMs && `by ${longDay(dueAtMs)}`].filter(Boolean).join(", ")}</small>
      </span>
    </label>
  );
}
