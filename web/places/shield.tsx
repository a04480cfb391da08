// What may be seen and kept.

import { computed, signal } from "@preact/signals";
import { timeOfDay } from "../parts/durations";
import { Line } from "../parts/line";
import { call, listen } from "../program";
import type { Commands, DaemonStatus, PrivacyGateSnapshot, PrivacyRule } from "../program_types";

type Mode = Commands["get_content_capture_mode"]["answer"];

const status = signal<DaemonStatus | null>(null);
const privacy = signal<PrivacyGateSnapshot | null>(null);
const mode = signal<Mode | null>(null);
const typed = signal("");
const problem = signal("");

async function load() {
  [status.value, privacy.value, mode.value] = await Promise.all([
    call("get_daemon_status"),
    call("get_privacy_state"),
    call("get_content_capture_mode"),
  ]);
}
load();
listen("storage-degraded", load);
listen("storage-recovered", load);
listen("daemon-status-changed", (now) => {
  status.value = now;
});
listen("privacy-state-changed", (now) => {
  privacy.value = now;
});
listen("content-capture-mode-changed", (now) => {
  mode.value = now;
});

const MODES: { mode: Mode; name: string; meaning: string }[] = [
  { mode: "metadataOnly", name: "Names and times", meaning: "Which program, window and file, and for how long." },
  { mode: "localFilesAndDocs", name: "Documents too", meaning: "And the text of the files that you open." },
  { mode: "fullDeepMemory", name: "All that you read", meaning: "And the text of windows in which you stay." },
];

/** What the rule that is being written would leave out, as the program understands it. */
const written = signal<Commands["explain_privacy_rule"]["answer"] | null>(null);

async function explain(pattern: string) {
  const meaning = pattern.trim().length > 1 ? await call("explain_privacy_rule", { pattern }).catch(() => null) : null;
  if (pattern === typed.value) written.value = meaning;
}

const words = (rule: PrivacyRule) => (rule.kind === "titleKeyword" ? `“${rule.pattern}” in the title` : rule.pattern);

async function add(purgeExisting: boolean) {
  try {
    const { kind, pattern } = await call("explain_privacy_rule", { pattern: typed.value });
    privacy.value = await call("add_privacy_rule", { kind, pattern, purgeExisting });
    typed.value = "";
    written.value = null;
    problem.value = "";
  } catch (error) {
    problem.value = (error as Error).message;
  }
}

const headline = computed(() => {
  if (!status.value) return "";
  if (status.value.storageDegraded) return "Nothing can be kept: the disk takes no more.";
  if (status.value.trackingPaused) return "Paused. Nothing is noted.";
  return `Taking notes since ${timeOfDay(status.value.startedAtMs)}`;
});

const TOLD_FOR_MS = 7 * 24 * 60 * 60 * 1000;
const mended = computed(() => {
  const at = privacy.value?.storage.mendedAtMs;
  return at && Date.now() - at < TOLD_FOR_MS ? new Date(at).toLocaleDateString() : "";
});

export function Shield() {
  return (
    <main>
      <div class="row">
        <h1>{headline}</h1>
        <button type="button" class="do" onClick={() => call("toggle_tracking_pause")}>
          {status.value?.trackingPaused ? "Go on" : "Pause"}
        </button>
      </div>

      <section>
        <h2 class="row grey">Keeps</h2>
        <CaptureModes />
      </section>

      {mended.value && (
        <p role="status">
          Part of the memory was damaged and has been mended on {mended}. If a text of that day is missing, add its file
          again.
        </p>
      )}
      {privacy.value && <LeftOut {...privacy.value} />}
    </main>
  );
}

export function CaptureModes() {
  return (
    <>
      {MODES.map((one) => (
        <label key={one.mode} class="row">
          <input
            class="note"
            type="radio"
            name="mode"
            checked={one.mode === mode.value}
            onChange={() => call("set_content_capture_mode", { mode: one.mode })}
          />
          <span>
            {one.name}
            <small>{one.meaning}</small>
          </span>
        </label>
      ))}
    </>
  );
}

function LeftOut({ customRules, blockedEventsCount, redactedTokensCount }: PrivacyGateSnapshot) {
  return (
    <section>
      <h2 class="row grey">
        Leaves out
        {blockedEventsCount > 0 && `, so far ${blockedEventsCount.toLocaleString()} times`}
      </h2>
      <ul>
        {customRules.map((rule) => (
          <li key={rule.id} class="row">
            <span>{words(rule)}</span>
            <button type="button" class="do waits" onClick={() => call("remove_privacy_rule", { ruleId: rule.id })}>
              Remove
            </button>
          </li>
        ))}
        <li class="row">
          <span>Passwords, private windows and patients’ records</span>
          {redactedTokensCount > 0 && <small>{redactedTokensCount.toLocaleString()} secrets taken out of texts</small>}
        </li>
      </ul>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          add(false);
        }}
      >
        <Line name="Leave out" hint="A program, a site or a word in the title" text={typed} onWrite={explain} />
        {written.value && <Meaning {...written.value} />}
        {typed.value.trim() && (
          <div class="row">
            <button type="submit" class="do">
              Leave out from now on
            </button>
            <button type="button" class="do" onClick={() => add(true)}>
              And forget what is kept of it
            </button>
          </div>
        )}
        {problem.value && <p role="alert">{problem.value}</p>}
      </form>
    </section>
  );
}

function Meaning({ meaning, leftOutToday }: Commands["explain_privacy_rule"]["answer"]) {
  const [first, ...others] = leftOutToday;
  return (
    <p>
      {meaning}
      <small>
        {first ? `Today that would have left out “${first}”` : "Nothing of today"}
        {others.length > 0 && ` and ${others.length} more`}
      </small>
    </p>
  );
}
