// The first start. Its choices stay where they belong, in Shield for one. Nothing is noted before the first is made; the
// others can be skipped.
import { effect, signal } from "@preact/signals";
import { useEffect, useLayoutEffect } from "preact/hooks";
import { hasRestored, RestoreBackup } from "./parts/backup";
import { close, Opened } from "./parts/opened";
import { number } from "./parts/sizes";
import { AssistantChoices } from "./places/assistants";
import { ask } from "./places/conversation";
import { Add, documents, isAdding } from "./places/memory";
import { AnswerSources, loadSettings } from "./places/settings";
import { CaptureModes, type Mode } from "./places/shield";
import { call } from "./program";
import type { DocumentArtifact } from "./program_types";
import { focusPlace } from "./state";

const mode = signal<Mode>("metadataOnly");
const Notes = () => (
  <CaptureModes
    chosen={mode.value}
    onChoose={(chosen) => {
      mode.value = chosen;
    }}
  />
);

const questions = signal<string[]>([]);

/** Questions about what was added that lead there. */
async function findQuestions(kept: DocumentArtifact[]) {
  const MOST = 3;
  const MOST_DOCUMENTS = 12;
  const found: string[] = [];
  for (const { artifactId, title } of kept.slice(0, MOST_DOCUMENTS)) {
    const about = await call("get_document_intelligence", { artifactId });
    const topics = (about?.keyTopics ?? []).filter((topic) => topic.includes(" "));
    const possible = [
      ...topics.slice(0, 2).map((topic) => `What is said about ${topic}?`),
      `What is “${title}” about?`,
    ];
    for (const question of possible) {
      const [nearest] = await call("answer_quickly", { question, limit: 4 });
      const saysSomething = /(\S+\s+){6,}\S+[.!?]/.test(nearest?.snippet ?? ""); // a salutation doesn't
      if (nearest?.artifactId !== artifactId || !saysSomething || found.includes(question)) continue;
      found.push(question);
      break;
    }
    if (found.length === MOST) break;
  }
  questions.value = found;
}

function FirstDocuments() {
  const kept = documents.value ?? [];
  useEffect(() => {
    if (!isAdding.value) findQuestions(kept);
  }, [kept, isAdding.value]);
  return (
    <>
      <p class="grey">Answers come from documents that you add. They stay where they are.</p>
      <div class="row">
        <Add />
        {kept.length > 0 && (
          <span class="grey">{kept.length === 1 ? "One document" : `${number(kept.length)} documents`}</span>
        )}
      </div>
      {questions.value.length > 0 && (
        <section>
          <h2 class="row grey">Try it</h2>
          {questions.value.map((question) => (
            <button
              key={question}
              type="button"
              class="row do"
              onClick={async () => {
                await go(DONE);
                ask(question);
              }}
            >
              {question}
            </button>
          ))}
        </section>
      )}
    </>
  );
}

const STEPS = [
  { name: "Notes", question: "What may Vembra note?", Choices: Notes },
  { name: "Answers", question: "Where do answers come from?", Choices: AnswerSources },
  { name: "Assistants", question: "Who else may ask?", Choices: AssistantChoices },
  { name: "Documents", question: "Where is what you want to find?", Choices: FirstDocuments },
];
const DONE = STEPS.length;
const step = signal<number | null>(null); // until it is known
const hasBackup = signal(false);

export const isFirstStart = () => step.value !== DONE;
effect(() => {
  if (step.value === DONE && hasRestored()) location.reload();
});

call("is_first_start").then((isFirst) => {
  step.value = isFirst ? 0 : DONE;
  if (isFirst) loadSettings(); // before they are shown
});

let wanted = 0;
async function go(to: number) {
  wanted = to;
  if (step.value === 0) await call("set_content_capture_mode", { mode: mode.value });
  if (to !== wanted) return; // who is in a hurry has gone on
  if (to === DONE) location.hash = "ask";
  close();
  step.value = to;
}

export function FirstStart() {
  const now = step.value;
  useLayoutEffect(focusPlace, [now]);
  if (now === null) return null;
  const { question, Choices } = STEPS[now];
  return (
    <>
      <nav aria-label="Steps">
        {STEPS.map(({ name }, index) => (
          <button key={name} type="button" aria-current={index === now ? "step" : undefined} onClick={() => go(index)}>
            {index + 1} {name}
          </button>
        ))}
      </nav>
      <main>
        <div class="row">
          <h1>{question}</h1>
        </div>
        <section>
          <Choices />
        </section>
        <section class="row">
          <button key={now} type="button" class="do" autofocus onClick={() => go(now + 1)}>
            {now === DONE - 1 ? "Begin" : "Next"}
          </button>
          {now > 0 && now < DONE - 1 && (
            <button type="button" class="do" onClick={() => go(DONE)}>
              Skip
            </button>
          )}
          {now === 0 && !hasBackup.value && (
            <button
              type="button"
              class="do"
              onClick={() => {
                hasBackup.value = true;
              }}
            >
              I have a backup
            </button>
          )}
        </section>
      </main>
      {hasBackup.value ? <RestoreBackup isFirstStart /> : <Opened />}
    </>
  );
}
