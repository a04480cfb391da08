// A day's sessions as people think of them: documents under their projects, each once, at the time it was first opened.
import { withoutProgram } from "../parts/titles";
import type { ActivitySession } from "../program_types";

export interface DayDocument {
  title: string;
  project: string | null;
  sessions: ActivitySession[]; // in their order
  seconds: number;
}

export interface DayProject {
  name: string; // "Other" is what belongs to none
  colour: string; // a class of the style sheet
  documents: DayDocument[];
  seconds: number;
}

export const fileName = (path: string) => path.split(/[\\/]/).pop() ?? path;

const titleOf = (session: ActivitySession) =>
  session.filePath
    ? fileName(session.filePath)
    : withoutProgram(session.windowTitle, session.appName) || session.appName;

// The five projects that were met first keep their colours from day to day.
const KEY = "project-colours";
function colourOf(project: string | null) {
  if (!project) return "";
  const known: string[] = JSON.parse(localStorage.getItem(KEY) ?? "[]");
  let index = known.indexOf(project);
  if (index < 0 && known.length < 5) {
    index = known.push(project) - 1;
    localStorage.setItem(KEY, JSON.stringify(known));
  }
  return index < 0 ? "" : `project${index + 1}`;
}

const SHORT_BREAK = 5 * 60_000;

/** When the document was in front, without the breaks: it may have been opened in the morning and again at night. */
export function staysIn({ sessions }: DayDocument) {
  const stays: { start: number; end: number }[] = [];
  for (const { startTime, endTime } of sessions) {
    const last = stays.at(-1);
    if (last && startTime - last.end < SHORT_BREAK) last.end = Math.max(last.end, endTime);
    else stays.push({ start: startTime, end: endTime });
  }
  return stays;
}

/** "index.ts", or "api/index.ts" where another file has that name. */
function shortPath(path: string, others: string[]) {
  const end = (whole: string, parts: number) => whole.split(/[\\/]/).slice(-parts).join("/");
  let parts = 1;
  while (end(path, parts) !== path && others.some((other) => end(other, parts) === end(path, parts))) parts += 1;
  return end(path, parts);
}

function withFolders(documents: Map<string, DayDocument>): DayDocument[] {
  const paths = [...documents.keys()];
  return [...documents].map(([path, document]) =>
    document.sessions[0]?.filePath
      ? {
          ...document,
          title: shortPath(
            path,
            paths.filter((other) => other !== path),
          ),
        }
      : document,
  );
}

// Programs show windows of their own for a moment while they start.
const GLANCE_SECONDS = 3;

export function projectsOfDay(newestFirst: ActivitySession[]): DayProject[] {
  const projects = new Map<string | null, Map<string, DayDocument>>();
  for (const session of [...newestFirst].reverse()) {
    if (session.durationSeconds <= 0) continue;
    const project = session.projectName ?? null;
    const documents = projects.get(project) ?? new Map<string, DayDocument>();
    projects.set(project, documents);
    const title = titleOf(session);
    const key = session.filePath ?? title;
    const document = documents.get(key) ?? { title, project, sessions: [], seconds: 0 };
    documents.set(key, document);
    document.sessions.push(session);
    document.seconds += session.durationSeconds;
  }
  for (const [project, documents] of projects) {
    for (const [key, { seconds }] of documents) if (seconds <= GLANCE_SECONDS) documents.delete(key);
    if (documents.size === 0) projects.delete(project);
  }
  return [...projects]
    .sort(([a], [b]) => Number(a === null) - Number(b === null))
    .map(([name, documents]) => ({
      name: name ?? "Other",
      colour: colourOf(name),
      documents: withFolders(documents),
      seconds: [...documents.values()].reduce((sum, document) => sum + document.seconds, 0),
    }));
}
