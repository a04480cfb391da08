// A day as one band of time, and beneath it what was worked on.
import { computed, signal } from "@preact/signals";
import { useLayoutEffect } from "preact/hooks";
import { Beside } from "../parts/beside";
import { longDay, longWeekday } from "../parts/dates";
import { duration, minuteOfDay, timeOfDay } from "../parts/durations";
import { call, listen } from "../program";
import type { ActivitySession, AdrSuggestionEvent, CalendarEventRecord, WorkAction, WorkDay } from "../program_types";
import { focusPlace, keepFresh } from "../state";
import { type DayDocument, type DayProject, projectsOfDay, staysIn } from "./day";
import { forgetTime, KeepOut } from "./forget";
import { Nudges } from "./nudges";
import { Report, showReport } from "./report";
import { SessionCard, type SessionCardDetails } from "./session_card";

const day = signal<(WorkDay & { timeMs: number }) | null>(null);
const projects = computed(() => projectsOfDay(day.value?.sessions ?? []));
interface Opened {
  document: DayDocument;
  actions: WorkAction[];
  card: SessionCardDetails; // of the last time
}
const opened = signal<Opened | null>(null);
const pointedAt = signal<DayDocument | null>(null);
const outcome = signal(""); // of going on with earlier work

async function show(timeMs: number) {
  const shown = { ...(await call("get_day", { timeMs })), timeMs };
  if (shown.timeMs !== day.value?.timeMs) opened.value = null;
  day.value = shown;
  await showReport(timeMs);
}
// The day that is shown stays, and today goes on after midnight.
const load = () => show(day.value?.laterMs ? day.value.timeMs : Date.now());
keepFresh(load);
listen("recent-activity-updated", load);
listen("connectors-status-changed", load); // a calendar may have brought a meeting
addEventListener("forgotten", () => {
  opened.value = null;
});
listen("morning-standup-ready", () => showReport(Date.now(), "Stand-up"));

// After long work something was decided that is worth a line.
const suggestion = signal<AdrSuggestionEvent | null>(null);
listen("adr-suggestion-triggered", (now) => {
  suggestion.value = now;
});
async function keepSuggestion({ projectName, suggestedTitle, suggestedRationale }: AdrSuggestionEvent) {
  await call("record_decision", { projectName, title: suggestedTitle, content: suggestedRationale });
  suggestion.value = null;
}

/** The files and the folder of that time are opened again, in the editor where they were. */
async function goOn({ id }: ActivitySession) {
  outcome.value = (await call("restore_session_context", { sessionId: id })).message;
}

// What was read at that time is opened again, too.
listen("vembra://restore-document", ({ filePath }) => call("open_target_path_or_url", { target: filePath }));

async function open(document: DayDocument) {
  outcome.value = "";
  const [card, ...lists] = await Promise.all([
    call("get_session_card_details", { sessionId: lastOf(document).id }),
    ...document.sessions.map(({ id }) => call("get_recent_work_actions", { sessionId: id, limit: 20 })),
  ]);
  opened.value = { document, card, actions: lists.flat().sort((a, b) => a.timestampMs - b.timestampMs) };
}

const lastOf = ({ sessions }: DayDocument) => sessions.at(-1) ?? sessions[0];
const isSame = (a: DayDocument | undefined, b: DayDocument) => a?.title === b.title && a.project === b.project;
const isChosen = (document: DayDocument) => isSame(pointedAt.value ?? opened.value?.document, document);

export function Today() {
  const shown = day.value;
  useLayoutEffect(focusPlace, [shown?.timeMs]);
  if (!shown) return <main />;
  const lastEnd = shown.sessions[0]?.endTime ?? 0;
  return (
    <>
      <main>
        <div class="row">
          <h1>{longWeekday(new Date(shown.timeMs))}</h1>
          {shown.earlierMs !== null && <Day timeMs={shown.earlierMs} autofocus />}
          {shown.laterMs !== null && <Day timeMs={shown.laterMs} autofocus={shown.earlierMs === null} />}
        </div>
        <Nudges />
        {suggestion.value && <Suggestion {...suggestion.value} />}
        {shown.meetings.length > 0 && <Meetings meetings={shown.meetings} />}
        {projects.value.length === 0 ? (
          shown.meetings.length === 0 && <p class="grey">Nothing yet. What you work on comes here by itself.</p>
        ) : (
          <section class="groups">
            <Band projects={projects.value} />
            {projects.value.map((project) => (
              <Project key={project.name} {...project} />
            ))}
            <button type="button" class="row do" onClick={() => forgetTime(lastEnd - 3_600_000, lastEnd)}>
              Forget a time
            </button>
          </section>
        )}
      </main>
      {opened.value ? (
        <OpenedDocument {...opened.value} />
      ) : (
        projects.value.length > 0 && <Report timeMs={shown.timeMs} />
      )}
    </>
  );
}

/** The way to the nearest day on which something was noted. */
const Day = ({ timeMs, autofocus }: { timeMs: number; autofocus?: boolean }) => (
  <button type="button" class="grey name" autofocus={autofocus} onClick={() => show(timeMs)}>
    {longDay(timeMs)}
  </button>
);

const names = (people: string[]) =>
  people.slice(0, 3).join(", ") + (people.length > 3 ? ` and ${people.length - 3} more` : "");

function Meetings({ meetings }: { meetings: CalendarEventRecord[] }) {
  return (
    <section>
      <h2 class="row grey">Meetings</h2>
      <ul>
        {meetings.map(({ eventId, title, startMs, endMs, attendees, meetingUrl }) => (
          <li key={eventId} class="row">
            <span class="note">{timeOfDay(startMs)}</span>
            <span>
              {title}
              {attendees.length > 0 && <small>{names(attendees)}</small>}
            </span>
            {meetingUrl && endMs > Date.now() && (
              <button type="button" class="do" onClick={() => call("open_target_path_or_url", { target: meetingUrl })}>
                Join
              </button>
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}

function Suggestion(event: AdrSuggestionEvent) {
  return (
    <section role="status">
      <p class="grey">Worth writing down?</p>
      <p>{event.suggestedTitle}</p>
      <div class="row">
        <button type="button" class="do" onClick={() => keepSuggestion(event)}>
          Keep as a decision
        </button>
        <button
          type="button"
          class="do"
          onClick={() => {
            suggestion.value = null;
          }}
        >
          Not now
        </button>
      </div>
    </section>
  );
}

// True to the minute. It shows the usual hours, and more only when something happened then, so that days can be compared.
// The list beneath says the same to those who can't see it.
function Band({ projects }: { projects: DayProject[] }) {
  const spans = projects.flatMap(({ colour, documents }) =>
    documents.flatMap((document) =>
      document.sessions.map((session) => {
        const start = minuteOfDay(session.startTime);
        return { document, colour, start, width: Math.max(0.5, session.durationSeconds / 60) };
      }),
    ),
  );
  const first = Math.floor(Math.min(8 * 60, ...spans.map(({ start }) => start)) / 60);
  const end = Math.min(24, Math.ceil(Math.max(18 * 60, ...spans.map(({ start, width }) => start + width)) / 60));
  return (
    <div aria-hidden="true">
      <svg class="band" viewBox={`${first * 60} 0 ${(end - first) * 60} 1`} preserveAspectRatio="none">
        <title>The day</title>
        {spans.map(({ document, colour, start, width }) => (
          // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has the list
          <rect
            key={`${start} ${document.title}`}
            class={`${colour} ${isChosen(document) ? "chosen" : ""}`}
            x={start}
            width={width}
            onClick={() => open(document)}
          />
        ))}
      </svg>
      <ol class="hours">
        {Array.from({ length: end - first }, (_, index) => (
          <li key={index}>{first + index}</li>
        ))}
      </ol>
    </div>
  );
}

function Project({ name, colour, documents }: DayProject) {
  return (
    <section>
      <h2 class="row">
        <i class={`note key ${colour}`} />
        <b>{name}</b>
      </h2>
      <ul>
        {documents.map((document) => (
          <DocumentRow key={document.title} document={document} />
        ))}
      </ul>
    </section>
  );
}

function DocumentRow({ document }: { document: DayDocument }) {
  const isOpened = isSame(opened.value?.document, document);
  const times = document.sessions.length;
  return (
    <li>
      <button
        type="button"
        class="row"
        aria-current={isOpened || undefined}
        onClick={() => open(document)}
        onMouseEnter={() => {
          pointedAt.value = document;
        }}
        onMouseLeave={() => {
          pointedAt.value = null;
        }}
      >
        <span class="note">{timeOfDay(document.sessions[0].startTime)}</span>
        <span>{isOpened ? <mark>{document.title}</mark> : document.title}</span>
        <span class="grey">
          {duration(document.seconds)}
          {times > 1 && `, ${times}\u00a0times`}
        </span>
      </button>
    </li>
  );
}

const MOST_STAYS = 4;
const HALF_A_MINUTE = 30_000; // 10:59:59 is eleven
function timesOf(document: DayDocument) {
  const stays = staysIn(document);
  const times = stays
    .slice(0, MOST_STAYS)
    .map(({ start, end }) => `${timeOfDay(start)} to ${timeOfDay(end + HALF_A_MINUTE)}`);
  return times.join(", ") + (stays.length > MOST_STAYS ? " and later" : "");
}

function OpenedDocument({ document, actions, card }: Opened) {
  const last = lastOf(document);
  const programs = new Set(document.sessions.map(({ appName }) => appName));
  return (
    <Beside
      name={document.title}
      verbs={
        <button type="button" class="do" onClick={() => goOn(last)}>
          Go on
        </button>
      }
      onClose={() => {
        opened.value = null;
      }}
    >
      {outcome.value && <p role="status">{outcome.value}</p>}
      <p class="grey">
        {timesOf(document)} in {[...programs].join(" and ")}
        {document.project && `, for ${document.project}`}
      </p>
      {actions.length > 0 && (
        <section>
          <h2 class="row grey">What you did</h2>
          <ul>
            {actions.map((action) => (
              <li key={action.actionId} class="row">
                <span class="note">{timeOfDay(action.timestampMs)}</span>
                <span>{action.summary}</span>
              </li>
            ))}
          </ul>
        </section>
      )}
      <SessionCard title={document.title} card={card} />
      <KeepOut target={last.filePath || last.browserUrl} program={last.appName} />
      <button type="button" class="row do" onClick={() => forgetTime(last.startTime, last.endTime)}>
        Forget this time
      </button>
    </Beside>
  );
}
