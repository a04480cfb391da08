// The day as one band of time, and beneath it what was worked on.
import { computed, signal } from "@preact/signals";
import { longWeekday, shortDay } from "../parts/dates";
import { duration, minuteOfDay, timeOfDay } from "../parts/durations";
import { call, listen } from "../program";
import type { ActivitySession, AdrSuggestionEvent, OpenLoopItem, StandupReport, WorkAction } from "../program_types";
import { type DayDocument, type DayProject, projectsOfDay, projectsOfReport } from "./day";

const sessions = signal<ActivitySession[] | null>(null);
const projects = computed(() => projectsOfDay(sessions.value ?? []));
const opened = signal<{ document: DayDocument; actions: WorkAction[] } | null>(null);
const pointedAt = signal<DayDocument | null>(null);

const REPORTS = { "Hand-off": "get_evening_handoff", "Stand-up": "generate_live_standup" } as const;
type ReportName = keyof typeof REPORTS;
const reportName = signal<ReportName>("Hand-off");
const report = signal<StandupReport | null>(null);
const openEnds = signal<OpenLoopItem[]>([]);
const copied = signal(false);
const outcome = signal(""); // of going on with earlier work

async function load() {
  sessions.value = await call("get_today_sessions");
  openEnds.value = await call("list_open_loops");
}
async function loadReport() {
  const name = reportName.value;
  const written = await call(REPORTS[name]);
  if (name === reportName.value) report.value = written;
}
load();
loadReport();
listen("recent-activity-updated", load);
listen("morning-standup-ready", (standup) => {
  reportName.value = "Stand-up";
  report.value = standup;
});

// After long work something was decided that is worth a line.
const suggestion = signal<AdrSuggestionEvent | null>(null);
listen("adr-suggestion-triggered", (now) => {
  suggestion.value = now;
});
async function keepSuggestion({ projectName, suggestedTitle, suggestedRationale }: AdrSuggestionEvent) {
  await call("record_decision", { projectName, title: suggestedTitle, content: suggestedRationale });
  suggestion.value = null;
}

async function copyReport() {
  await loadReport();
  await navigator.clipboard.writeText(report.value?.markdownContent ?? "");
  copied.value = true;
  setTimeout(() => {
    copied.value = false;
  }, 2000);
}

/** The files and the folder of that time are opened again, in the editor where they were. */
async function goOn({ id }: ActivitySession) {
  outcome.value = (await call("restore_session_context", { sessionId: id })).message;
}

async function open(document: DayDocument) {
  outcome.value = "";
  const lists = await Promise.all(
    document.sessions.map(({ id }) => call("get_recent_work_actions", { sessionId: id, limit: 20 })),
  );
  opened.value = { document, actions: lists.flat().sort((a, b) => a.timestampMs - b.timestampMs) };
}

const isChosen = (document: DayDocument) =>
  (pointedAt.value ?? opened.value?.document)?.title === document.title &&
  (pointedAt.value ?? opened.value?.document)?.project === document.project;

export function Today() {
  const now = new Date();
  if (projects.value.length === 0)
    return (
      <main>
        <div class="row">
          <h1>{longWeekday(now)}</h1>
        </div>
        {sessions.value && <p class="grey">Nothing yet. What you work on comes here by itself.</p>}
      </main>
    );
  return (
    <>
      <main>
        <div class="row">
          <h1>{longWeekday(now)}</h1>
        </div>
        {suggestion.value && <Suggestion {...suggestion.value} />}
        <section class="groups">
          <Band projects={projects.value} />
          {projects.value.map((project) => (
            <Project key={project.name ?? ""} {...project} />
          ))}
        </section>
      </main>
      {opened.value ? <OpenedDocument {...opened.value} /> : <Report />}
    </>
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
        <title>{longWeekday(new Date())}</title>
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
        <b>{name ?? "Other"}</b>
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
  const isOpened = opened.value?.document.title === document.title;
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

function OpenedDocument({ document, actions }: { document: DayDocument; actions: WorkAction[] }) {
  const [first] = document.sessions;
  const last = document.sessions.at(-1) ?? first;
  return (
    <aside aria-label={document.title}>
      <div class="row">
        <h2>
          <b>{document.title}</b>
        </h2>
        <button type="button" class="do" onClick={() => goOn(last)}>
          Go on
        </button>
        <button
          type="button"
          class="do"
          onClick={() => {
            opened.value = null;
          }}
        >
          Close
        </button>
      </div>
      {outcome.value && <p role="status">{outcome.value}</p>}
      <p class="grey">
        {timeOfDay(first.startTime)} to {timeOfDay(last.endTime)} in {first.appName}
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
    </aside>
  );
}

function Report() {
  return (
    <aside aria-label={reportName.value}>
      <div class="row">
        {(Object.keys(REPORTS) as ReportName[]).map((name) =>
          name === reportName.value ? (
            <h2 key={name}>
              <b>{name}</b>
            </h2>
          ) : (
            <button
              key={name}
              type="button"
              class="grey"
              onClick={() => {
                reportName.value = name;
                loadReport();
              }}
            >
              {name}
            </button>
          ),
        )}
        <button type="button" class="do" onClick={copyReport}>
          {copied.value ? "Copied" : "Copy"}
        </button>
      </div>
      {projectsOfReport(report.value?.projectSummaries ?? []).map(({ name, seconds, achievements }) => (
        <p key={name}>
          <span class="note">{duration(seconds)}</span>
          <b>{name}</b>
          <br />
          {achievements.join(", ")}
        </p>
      ))}
      {openEnds.value.length > 0 && (
        <section>
          <h2 class="row grey">Open ends</h2>
          <ul>
            {openEnds.value.map((item) => (
              <li key={item.id} class="row">
                <span class="note">{shortDay(item.createdAtMs)}</span>
                <span>{item.title}</span>
              </li>
            ))}
          </ul>
        </section>
      )}
    </aside>
  );
}
