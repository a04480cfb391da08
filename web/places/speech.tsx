// Models that write down what is said: those that are there, and those that could be loaded.
import { computed, signal } from "@preact/signals";
import { Beside } from "../parts/beside";
import { size } from "../parts/sizes";
import { call, listen } from "../program";
import type { SpeechModel, SpeechModelProgress } from "../program_types";

const models = signal<SpeechModel[] | null>(null);
const loading = signal<SpeechModelProgress | null>(null);
const problem = signal("");
let giveUp: AbortController | null = null;

export const canHear = computed(() => models.value?.some(({ isInstalled }) => isInstalled) ?? true);

export async function lookForSpeechModels() {
  models.value = await call("get_speech_models");
}
listen("speech-model-progress", (now) => {
  if (giveUp) loading.value = now;
});

async function load({ id, sizeBytes }: SpeechModel) {
  const asked = new AbortController();
  giveUp = asked;
  problem.value = "";
  loading.value = { id, doneBytes: 0, totalBytes: sizeBytes };
  try {
    await call("install_speech_model", { id }, { signal: asked.signal });
  } catch (error) {
    if (!asked.signal.aborted) problem.value = (error as Error).message;
  } finally {
    giveUp = null;
    loading.value = null;
    await lookForSpeechModels();
  }
}

async function remove({ id }: SpeechModel) {
  await call("remove_speech_model", { id });
  await lookForSpeechModels();
}

export const SpeechModels = ({ onClose }: { onClose: () => void }) => (
  <Beside name="What writes down what is said" onClose={onClose}>
    <p class="grey">It listens on this machine alone, and only while you are in a meeting. No sound is kept.</p>
    <ul>
      {models.value?.map((model) => (
        <li key={model.id} class="row">
          <span class="note">{size(model.sizeBytes)}</span>
          <span>{model.displayName}</span>
          <Verb {...model} />
          <small>{model.description}</small>
        </li>
      ))}
    </ul>
    {problem.value && <p role="alert">{problem.value}</p>}
  </Beside>
);

function Verb(model: SpeechModel) {
  const now = loading.value;
  if (now?.id === model.id)
    return (
      <>
        <span class="grey">{now.doneBytes > 0 ? `${size(now.doneBytes)} loaded` : "Loading …"}</span>
        <button type="button" class="do" onClick={() => giveUp?.abort()}>
          Stop
        </button>
      </>
    );
  if (now) return null;
  return (
    <button type="button" class="do" onClick={() => (model.isInstalled ? remove(model) : load(model))}>
      {model.isInstalled ? "Remove" : "Load"}
    </button>
  );
}
