// Models on this machine: those that are there, and those that could be loaded.
import { computed, signal } from "@preact/signals";
import { size } from "../parts/sizes";
import { call, listen } from "../program";
import type {
  DiscoveredSystemModel,
  GgufCatalogEntry,
  GgufDownloadProgress,
  LlmSettings,
  RerankerCatalogEntry,
} from "../program_types";

const found = signal<DiscoveredSystemModel[] | null>(null);
const offered = signal<GgufCatalogEntry[]>([]);
const loading = signal<GgufDownloadProgress | null>(null);
const problem = signal("");
const FIRST_OFFERS = 4; // the best of them come first
const showsAll = signal(false);
let giveUp: AbortController | null = null;

listen("gguf-download-progress", (now) => {
  if (giveUp) loading.value = now;
});

export async function lookForModels() {
  [found.value, offered.value, [judge.value]] = await Promise.all([
    call("discover_system_models"),
    call("get_gguf_catalog"),
    call("get_reranker_status"),
  ]);
}

async function load({ filename, sizeBytes }: GgufCatalogEntry, onChange: (settings: LlmSettings) => void) {
  const asked = new AbortController();
  giveUp = asked;
  problem.value = "";
  loading.value = {
    filename,
    downloadedBytes: 0,
    totalBytes: sizeBytes,
    percentage: 0,
    percent: 0,
    progressFraction: 0,
  };
  try {
    onChange(await call("setup_system_model", { modelId: filename }, { signal: asked.signal }));
    await lookForModels();
  } catch (error) {
    if (!asked.signal.aborted) problem.value = (error as Error).message;
  } finally {
    giveUp = null;
    loading.value = null;
  }
}

export const hasModel = computed(() => (found.value?.length ?? 0) > 0);

const isUsed = (model: DiscoveredSystemModel, settings: LlmSettings) =>
  settings.activeTier === "local" && settings.activeModel === model.id && settings.activeProvider === model.provider;

const judge = signal<RerankerCatalogEntry | null>(null); // the first is the small one
const isLoadingJudge = signal(false);

async function loadJudge(modelId: string) {
  isLoadingJudge.value = true;
  problem.value = "";
  try {
    await call("provision_reranker_model", { modelId });
  } catch (error) {
    problem.value = (error as Error).message;
  }
  isLoadingJudge.value = false;
  await lookForModels();
}

/** What reads a question with a sentence tells better than words can whether one answers the other. */
export function Judge() {
  if (!judge.value) return null;
  const { modelId, sizeBytes, isInstalled } = judge.value;
  if (isInstalled) return <>A small model checks it.</>;
  if (isLoadingJudge.value) return <>The model that checks it is loading.</>;
  return (
    <>
      A small model can check it.{" "}
      <button
        type="button"
        class="do"
        onClick={(event) => {
          event.preventDefault(); // it doesn't choose who answers
          loadJudge(modelId);
        }}
      >
        Load {size(sizeBytes)}
      </button>
      {problem.value && ` ${problem.value}`}
    </>
  );
}

/** Which model writes, or how far its loading is. */
export function ModelInUse({ settings }: { settings: LlmSettings }) {
  if (loading.value) {
    const { downloadedBytes, totalBytes } = loading.value;
    return (
      <>
        {size(downloadedBytes)} {totalBytes && `of ${size(totalBytes)} `}loaded. Until then your own sentences answer.{" "}
        <button type="button" class="do" onClick={() => giveUp?.abort()}>
          Stop
        </button>
      </>
    );
  }
  const used = found.value?.find((model) => isUsed(model, settings));
  if (used) return <>{used.name}.</>;
  return found.value && !hasModel.value ? <>None is here yet. Until then your own sentences answer.</> : null;
}

export function Models({ settings, onChange }: { settings: LlmSettings; onChange: (settings: LlmSettings) => void }) {
  const missing = offered.value.filter((entry) => !entry.isInstalled);
  const shown = showsAll.value ? missing : missing.slice(0, FIRST_OFFERS);
  return (
    <aside aria-label="Models">
      <div class="row">
        <h2>
          <b>A model on this machine</b>
        </h2>
      </div>
      <p class="grey">It writes answers out of your own sentences. Nothing of them leaves the machine.</p>
      {found.value && found.value.length > 0 && (
        <section>
          <h2 class="row grey">Found here</h2>
          <ul>
            {found.value.map((model) => (
              <li key={`${model.provider} ${model.id}`}>
                <button
                  type="button"
                  class="row"
                  aria-current={isUsed(model, settings) || undefined}
                  onClick={async () => onChange(await call("activate_system_model", { model }))}
                >
                  {model.sizeBytes > 0 && <span class="note">{size(model.sizeBytes)}</span>}
                  <span>{isUsed(model, settings) ? <mark>{model.name}</mark> : model.name}</span>
                </button>
              </li>
            ))}
          </ul>
        </section>
      )}
      {missing.length > 0 && (
        <section>
          <h2 class="row grey">Can be loaded</h2>
          <ul>
            {shown.map((entry) => (
              <li key={entry.filename} class="row">
                <span class="note">{size(entry.sizeBytes)}</span>
                <span>{entry.displayName}</span>
                {!loading.value && (
                  <button type="button" class="do" onClick={() => load(entry, onChange)}>
                    Load
                  </button>
                )}
                <small>{entry.description}</small>
              </li>
            ))}
          </ul>
          {shown.length < missing.length && (
            <button
              type="button"
              class="row do"
              onClick={() => {
                showsAll.value = true;
              }}
            >
              {missing.length - shown.length} more
            </button>
          )}
        </section>
      )}
      {problem.value && <p role="alert">{problem.value}</p>}
    </aside>
  );
}
