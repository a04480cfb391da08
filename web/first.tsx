// The first start. Each step can be skipped; its choices stay where they belong, in Shield for one.
import { effect, signal } from "@preact/signals";
import { hasRestored, RestoreBackup } from "./parts/backup";
import { AssistantChoices, loadAssistants } from "./places/assistants";
import { AnswerSources, BesideSources, loadSettings } from "./places/settings";
import { CaptureModes } from "./places/shield";
import { call } from "./program";

const STEPS = [
  { name: "Notes", question: "What may Vembra note?", Choices: CaptureModes, Beside: null },
  { name: "Answers", question: "Where do answers come from?", Choices: AnswerSources, Beside: BesideSources },
  { name: "Assistants", question: "Who else may ask?", Choices: AssistantChoices, Beside: null },
];
const DONE = STEPS.length;
const step = signal(DONE);
const hasBackup = signal(false);

export const isFirstStart = () => step.value < DONE;
effect(() => {
  if (step.value === DONE && hasRestored()) location.reload();
});

call("take_first_start").then((isFirst) => {
  if (!isFirst) return;
  step.value = 0;
  loadSettings(); // before they are shown
  loadAssistants();
});

export function FirstStart() {
  const { question, Choices, Beside } = STEPS[step.value];
  return (
    <>
      <nav aria-label="Steps">
        {STEPS.map(({ name }, index) => (
          <button
            key={name}
            type="button"
            aria-current={index === step.value ? "step" : undefined}
            onClick={() => {
              step.value = index;
            }}
          >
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
          <button
            key={step.value}
            type="button"
            class="do"
            autofocus
            onClick={() => {
              step.value++;
            }}
          >
            {step.value === DONE - 1 ? "Begin" : "Next"}
          </button>
          {step.value < DONE - 1 && (
            <button
              type="button"
              class="do"
              onClick={() => {
                step.value = DONE;
              }}
            >
              Skip
            </button>
          )}
          {!hasBackup.value && (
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
      {hasBackup.value ? <RestoreBackup isFirstStart /> : Beside && <Beside />}
    </>
  );
}
