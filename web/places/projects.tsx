// Where each project stands.
import { computed, signal } from "@preact/signals";
import { Beside } from "../parts/beside";
import { shortDay } from "../parts/dates";
import { duration } from "../parts/durations";
import { Listed } from "../parts/listed";
import { OpenButton } from "../parts/open_button";
import { number } from "../parts/sizes";
import { call, listen } from "../program";
import type {
  DecisionOrNote,
  GitRepoContext,
  NeuralWorkspaceIntelligence,
  OpenLoopItem,
  ProjectRecord,
} from "../program_types";
import { keepFresh } from "../state";
import { type DayDocument, projectsOfDay } from "./day";
import { forgetProject } from "./forget";

const MOST_SESSIONS = 1000;
const lately = signal<Map<string, DayDocument[]>>(new Map()); // what was worked on for each, the newest first
const projects = signal<ProjectRecord[] | null>(null);
interface Opened {
  project: ProjectRecord;
  decisions: DecisionOrNote[];
  openEnds: OpenLoopItem[];
  repository: GitRepoContext | null;
}
const opened = signal<Opened | null>(null);
const isDescribing = signal(false);
const problem = signal("");

async function load() {
  const sessions = await call("get_recent_sessions", { limit: MOST_SESSIONS });
  lately.value = new Map(
    projectsOfDay(sessions).map(({ name, documents }) => [name, documents.toSorted((a, b) => lastOf(b) - lastOf(a))]),
  );
  projects.value = await call("get_tracked_projects");
}
const lastOf = ({ sessions }: DayDocument) => sessions.at(-1)?.endTime ?? 0;
keepFresh(load);
addEventListener("forgotten", () => {
  opened.value = null;
});
listen("project-intelligence-updated", load);

/** What was worked out about a project; nothing before its first description. */
function described(project: ProjectRecord): NeuralWorkspaceIntelligence | null {
  return project.neuralMetadataJson ? JSON.parse(project.neuralMetadataJson) : null;
}

const isOf = (project: ProjectRecord) => (item: { projectName: string | null }) =>
  item.projectName?.trim().toLowerCase() === project.name.toLowerCase();

async function open(project: ProjectRecord) {
  const [decisions, openEnds, repository] = await Promise.all([
    call("list_decisions", { projectName: project.name, limit: 20 }),
    call("list_open_loops", { limit: 200 }),
    project.rootPath ? call("inspect_git_workspace", { path: project.rootPath }) : null,
  ]);
  const ends = openEnds.filter(isOf(project));
  const isOpenEnd = new Set(ends.map(({ id }) => id));
  opened.value = { project, decisions: decisions.filter(({ id }) => !isOpenEnd.has(id)), openEnds: ends, repository };
  problem.value = "";
}

export async function openProject(name: string) {
  await load();
  const named = projects.value?.find((one) => one.name.toLowerCase() === name.toLowerCase());
  if (named) await open(named);
}

async function describe(project: ProjectRecord) {
  isDescribing.value = true;
  try {
    await call("analyze_workspace_intelligence", { projectName: project.name });
    await load();
    const now = projects.value?.find(({ id }) => id === project.id);
    if (now && opened.value?.project.id === now.id) await open(now);
  } catch (error) {
    problem.value = (error as Error).message;
  } finally {
    isDescribing.value = false;
  }
}

const worked = computed(() => (projects.value ?? []).filter(({ sessionCount }) => sessionCount > 0));
const others = computed(() => (projects.value ?? []).filter(({ sessionCount }) => sessionCount === 0));

export function Projects() {
  if (!projects.value) return <main />;
  if (projects.value.length === 0)
    return (
      <main>
        <div class="row">
          <h1>No project is known yet.</h1>
        </div>
        <p class="grey">A folder or repository that you work in becomes one by itself.</p>
      </main>
    );
  const count = projects.value.length;
  return (
    <>
      <main>
        <div class="row">
          <h1>{count === 1 ? "One project" : `${number(count)} projects`}</h1>
        </div>
        <section>
          <ul class="groups">
            {worked.value.map((project) => (
              <ProjectRow key={project.id} {...project} />
            ))}
          </ul>
        </section>
        {others.value.length > 0 && (
          <section>
            <h2 class="row grey">Known from documents</h2>
            <ul>
              {others.value.map((project) => (
                <ProjectRow key={project.id} {...project} />
              ))}
            </ul>
          </section>
        )}
      </main>
      {opened.value && <OpenedProject {...opened.value} />}
    </>
  );
}

function ProjectRow(project: ProjectRecord) {
  const isOpened = opened.value?.project.id === project.id;
  const name = <b>{project.name}</b>;
  const about = described(project);
  const documents = lately.value.get(project.name) ?? [];
  // Only a model knows what a project is for; else what was worked on tells.
  const titles = documents.length > 0 ? documents.map(({ title }) => title) : (about?.componentsOrArtifacts ?? []);
  const focus = about?.primaryObjective ? about.activeFocusState : titles.slice(0, 3).join(", ");
  return (
    <li>
      <button type="button" class="row" aria-current={isOpened || undefined} onClick={() => open(project)}>
        {documents.length > 0 && <span class="note">{shortDay(lastOf(documents[0]))}</span>}
        <span>
          {isOpened ? <mark>{name}</mark> : name}
          {focus && (
            <>
              <br />
              {focus}
            </>
          )}
        </span>
      </button>
    </li>
  );
}

/** As it is now, or as it was last seen. */
function linesOfRepository({ lastBranch, gitRemote }: ProjectRecord, now: GitRepoContext | null) {
  const branch = now?.branchName ?? lastBranch;
  const staged = now?.stagedFiles.length ?? 0;
  return [
    branch && `On the branch ${branch}`,
    now?.lastCommitMessage && `Last commit: ${now.lastCommitMessage}`,
    staged > 0 && `Ready to commit: ${staged === 1 ? "one file" : `${number(staged)} files`}`,
    now?.gitRemote ?? gitRemote,
  ];
}

function OpenedProject({ project, decisions, openEnds, repository }: Opened) {
  const about = described(project);
  const documents = (lately.value.get(project.name) ?? []).slice(0, 8);
  const verbs = (
    <>
      {project.rootPath && <OpenButton target={project.rootPath} />}
      <button type="button" class="do" disabled={isDescribing.value} onClick={() => describe(project)}>
        {isDescribing.value ? "Describing …" : about ? "Describe again" : "Describe"}
      </button>
    </>
  );
  return (
    <Beside
      name={project.name}
      verbs={verbs}
      onClose={() => {
        opened.value = null;
      }}
    >
      {problem.value && <p role="alert">{problem.value}</p>}
      {about?.primaryObjective ? (
        <p>{about.executiveSummary}</p>
      ) : (
        project.totalDurationSeconds > 0 && <p class="grey">{duration(project.totalDurationSeconds)} of work</p>
      )}
      <Dated name="Lately" items={documents.map((one) => ({ id: one.title, title: one.title, at: lastOf(one) }))} />
      {openEnds.length > 0 ? (
        <Dated name="Next" items={openEnds.map(({ id, title, createdAtMs }) => ({ id, title, at: createdAtMs }))} />
      ) : (
        about && <Listed name="Next" items={about.nextStepsAndTodos} />
      )}
      <Dated name="Decided" items={decisions.map(({ id, title, createdAt }) => ({ id, title, at: createdAt }))} />
      {about && <Listed name="Files" items={about.componentsOrArtifacts} />}
      {about && <Listed name="Made with" items={[about.techStackAndTools.join(", ")]} />}
      <Listed name="Repository" items={linesOfRepository(project, repository)} />
      <section>
        <button type="button" class="row do" onClick={() => forgetProject(project.name)}>
          Forget this project
        </button>
      </section>
    </Beside>
  );
}

function Dated({ name, items }: { name: string; items: { id: string; title: string; at: number }[] }) {
  if (items.length === 0) return null;
  return (
    <section>
      <h2 class="row grey">{name}</h2>
      <ul>
        {items.map(({ id, title, at }) => (
          <li key={id} class="row">
            <span class="note">{shortDay(at)}</span>
            {title}
          </li>
        ))}
      </ul>
    </section>
  );
}
