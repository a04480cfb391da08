// A day's work, told for others: shown beside the day, and copied as it is shown.
import { signal } from "@preact/signals";
import { Fragment } from "preact";
import { Beside } from "../parts/beside";
import { longWeekday, shortDay } from "../parts/dates";
import { duration, timeOfDay } from "../parts/durations";
import { Listed } from "../parts/listed";
import { call } from "../program";
import type { OpenLoopItem } from "../program_types";
import { type DayProject, projectsOfDay } from "./day";

interface Report {
  days: { name: string; projects: DayProject[] }[];
  openEnds: OpenLoopItem[];
  lists: { name: string; items: string[] }[];
}
const NAMES = ["Hand-off", "Stand-up", "Brief"] as const;
type Name = (typeof NAMES)[number];

const name = signal<Name>("Hand-off");
const report = signal<Report | null>(null);
const isCopied = signal(false);

/** What helps at the start of a day, or before a meeting. */
async function loadBrief(): Promise<Report> {
  const brief = await call("get_morning_brief");
  const { upcomingMeeting: meeting, attendees } = brief;
  const lists = [
    { name: "Next meeting", items: meeting ? [`${timeOfDay(meeting.startMs)} ${meeting.title}`, ...attendees] : [] },
    {
      name: "Go on with",
      items: brief.resumableWorkspaces.map(({ name, gitBranch }) =>
        gitBranch ? `${name}, branch ${gitBranch}` : name,
      ),
    },
    { name: "Opened last", items: brief.topRecentDocsAndPrs },
  ];
  return { days: [], openEnds: brief.openCommitments, lists: lists.filter(({ items }) => items.length > 0) };
}

/** A stand-up also tells of the last day before on which something was done. */
async function load(wanted: Name, timeMs: number): Promise<Report> {
  if (wanted === "Brief") return loadBrief();
  const day = await call("get_day", { timeMs });
  const days = [{ timeMs, sessions: day.sessions }];
  if (wanted === "Stand-up" && day.earlierMs !== null)
    days.unshift({ timeMs: day.earlierMs, sessions: (await call("get_day", { timeMs: day.earlierMs })).sessions });
  return {
    days: days.map((one) => ({ name: longWeekday(new Date(one.timeMs)), projects: projectsOfDay(one.sessions) })),
    openEnds: day.laterMs === null ? await call("list_open_loops") : [],
    lists: [],
  };
}

const titlesOf = ({ documents }: DayProject) => documents.map(({ title }) => title).join(", ");

function textOf({ days, openEnds, lists }: Report) {
  const parts = days.flatMap((day) => [
    day.name,
    ...day.projects.map((project) => `${project.name}, ${duration(project.seconds)}\n${titlesOf(project)}`),
  ]);
  const open = { name: "Open ends", items: openEnds.map(({ title }) => title) };
  for (const { name, items } of [...lists, open]) {
    if (items.length > 0) parts.push([name, ...items.map((item) => `- ${item}`)].join("\n"));
  }
  return parts.join("\n\n");
}

/** The text may still come: only in the moment of a click may a page write to the clipboard. */
const copy = (text: Promise<string>) => navigator.clipboard.write([new ClipboardItem({ "text/plain": text })]);

export const copyReport = (wanted: Name) => copy(load(wanted, Date.now()).then(textOf));

export async function showReport(timeMs: number, wanted = name.value) {
  name.value = wanted;
  const loaded = await load(wanted, timeMs);
  if (wanted === name.value) report.value = loaded;
}

async function copyShown(shown: Report) {
  await copy(Promise.resolve(textOf(shown)));
  isCopied.value = true;
  setTimeout(() => {
    isCopied.value = false;
  }, 2000);
}

export function Report({ timeMs }: { timeMs: number }) {
  const shown = report.value;
  if (!shown) return null;
  const verbs = (
    <>
      {NAMES.filter((one) => one !== name.value).map((one) => (
        <button key={one} type="button" class="grey" onClick={() => showReport(timeMs, one)}>
          {one}
        </button>
      ))}
      <button type="button" class="do" onClick={() => copyShown(shown)}>
        {isCopied.value ? "Copied" : "Copy"}
      </button>
    </>
  );
  return (
    <Beside name={name.value} verbs={verbs}>
      {shown.days.map((day) => (
        <Fragment key={day.name}>
          {shown.days.length > 1 && <h3 class="row grey">{day.name}</h3>}
          {day.projects.map((project) => (
            <p key={project.name}>
              <span class="note">{duration(project.seconds)}</span>
              <b>{project.name}</b>
              <br />
              {titlesOf(project)}
            </p>
          ))}
        </Fragment>
      ))}
      {shown.lists.map(({ name, items }) => (
        <Listed key={name} name={name} items={items} />
      ))}
      {shown.openEnds.length > 0 && (
        <section>
          <h2 class="row grey">Open ends</h2>
          <ul>
            {shown.openEnds.map((item) => (
              <li key={item.id} class="row">
                <span class="note">{shortDay(item.createdAtMs)}</span>
                <span>{item.title}</span>
              </li>
            ))}
          </ul>
        </section>
      )}
    </Beside>
  );
}
