// A day's sessions as people think of them: documents under their projects, each once, at the time it was first opened.
import { withoutProgram } from "../parts/titles";
import type { ActivitySession, StandupProjectSummary } from "../program_types";

export interface DayDocument {
  title: string;
  project: string | null;
  sessions: ActivitySession[]; // in their order
  seconds: number;
}

export interface DayProject {
  name: string | null; // what belongs to none
  colour: string; // a class of the style sheet
  documents: DayDocument[];
  seconds: number;
}

const fileName = (path: string) => path.split(/[\\/]/).pop() ?? path;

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

export function projectsOfDay(newestFirst: ActivitySession[]): DayProject[] {
  const projects = new Map<string | null, Map<string, DayDocument>>();
  for (const session of [...newestFirst].reverse()) {
    if (session.durationSeconds <= 0) continue;
    const project = session.projectName ?? null;
    const documents = projects.get(project) ?? new Map<string, DayDocument>();
    projects.set(project, documents);
    const title = titleOf(session);
    const document = documents.get(title) ?? { title, project, sessions: [], seconds: 0 };
    documents.set(title, document);
    document.sessions.push(session);
    document.seconds += session.durationSeconds;
  }
  return [...projects]
    .map(([name, documents]) => ({
      name,
      colour: colourOf(name),
      documents: [...documents.values()],
      seconds: [...documents.values()].reduce((sum, document) => sum + document.seconds, 0),
    }))
    .sort((a, b) => Number(a.name === null) - Number(b.name === null));
}

/** The projects of a report, the longest first. Work on none goes by its program there: "firefox-esr (Browsing)". */
export function projectsOfReport(summaries: StandupProjectSummary[]) {
  const other = { name: "Other", seconds: 0, achievements: [] as string[] };
  const projects: (typeof other)[] = [];
  for (const { projectName, durationSeconds, workspacePath, achievements } of summaries) {
    const isProject = workspacePath !== null || !/ \([A-Z]\w+\)$/.test(projectName);
    if (isProject) projects.push({ name: projectName, seconds: durationSeconds, achievements });
    else {
      other.seconds += durationSeconds;
      const [program] = projectName.split(" (");
      other.achievements.push(...achievements.map((title) => withoutProgram(title, program)));
    }
  }
  projects.sort((a, b) => b.seconds - a.seconds);
  return other.seconds > 0 ? [...projects, other] : projects;
}
