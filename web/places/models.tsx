// Models on this machine: those that are there, and those that could be loaded.
import { computed, signal } from "@preact/signals";
import { Beside } from "../parts/beside";
import { number, size } from "../parts/sizes";
import { call, listen } from "../program";
import type {
  DiscoveredSystemModel,
  GgufDownloadProgress,
  LlmSettings,
  RecommendedOfflineModel,
  RerankerCatalogEntry,
} from "../program_types";

const found = signal<DiscoveredSystemModel[] | null>(null);
const offered = signal<RecommendedOfflineModel[]>([]); // those that fit this machine, the best first
const loading = signal<GgufDownloadProgress | null>(null);
const problem = signal("");
const FIRST_OFFERS = 4;
const showsAll = signal(false);
let giveUp: AbortController | null = null;

listen("gguf-download-progress", (now) => {
  if (giveUp) loading.value = now;
});

export async function lookForModels() {
  const hardware = await call("probe_system_hardware");
  const prefs = { primaryUseCase: "general", priority: "balanced", multilingual: true, offlineOnly: true } as const;
  [found.value, offered.value, [judge.value]] = await Promise.all([
    call("discover_system_models"),
    call("recommend_offline_models", { hardware, prefs }),
    call("get_reranker_status"),
  ]);
}

async function load({ filename, sizeBytes }: RecommendedOfflineModel, onChange: (settings: LlmSettings) => void) {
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
    onChange(
      await call("setup_system_model", { modelId: filename, preferredProvider: "localGguf" }, { signal: asked.signal }),
    );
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
  if (isInstalled) return null;
  if (isLoadingJudge.value) return <>A small model that makes this more exact is loading.</>;
  return (
    <>
      A small model makes this more exact.{" "}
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
        {downloadedBytes > 0 ? `${size(downloadedBytes)} of ${size(totalBytes ?? 0)} loaded.` : "Loading …"} Until then
        your own sentences answer.{" "}
        <button type="button" class="do" onClick={() => giveUp?.abort()}>
          Stop
        </button>
      </>
    );
  }
  const used = found.value?.find((model) => isUsed(model, settings));
  if (used) return <>{plainName(used.name)}.</>;
  return found.value && !hasModel.value ? <>It reads what you keep and writes a whole answer.</> : null;
}

/** Without what its maker says of it. */
const plainName = (name: string) => name.split(" — ")[0].replace(/ \(.*\)$/, "");

interface ModelsProps {
  settings: LlmSettings;
  onChange: (settings: LlmSettings) => void;
  onClose: () => void;
}

export function Models({ settings, onChange, onClose }: ModelsProps) {
  const missing = offered.value.filter((entry) => !entry.isInstalled);
  const shown = showsAll.value ? missing : missing.slice(0, FIRST_OFFERS);
  return (
    <Beside name="A model on this machine" onClose={onClose}>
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
                  <span>{isUsed(model, settings) ? <mark>{plainName(model.name)}</mark> : plainName(model.name)}</span>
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
                <span>{plainName(entry.displayName)}</span>
                {!loading.value && (
                  <button type="button" class="do" onClick={() => load(entry, onChange)}>
                    Load
                  </button>
                )}
                <small>
                  {entry.isRecommended && "The best for this machine. "}
                  Writes about {number(Math.round(entry.estimatedTokensPerSec * 0.75))} words a second here.
                </small>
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
    </Beside>
  );
}
