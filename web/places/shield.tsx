// What may be seen and kept.

import { computed, signal } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { Beside } from "../parts/beside";
import { hasOthers, loadSharing } from "../parts/computers";
import { longDay } from "../parts/dates";
import { duration, shortTime, timeOfDay } from "../parts/durations";
import { Line } from "../parts/line";
import { number } from "../parts/sizes";
import { call, listen } from "../program";
import type {
  Commands,
  ComplianceStatusSnapshot,
  DaemonStatus,
  PrivacyGateSnapshot,
  PrivacyRule,
  VaultProfile,
} from "../program_types";
import { forgetAndKeepOut, forgetEverything, forgetOld, forgetSince, keepFor } from "./forget";
import { Organisation, organisation } from "./organisation";
import { PutAside } from "./put_aside";

export type Mode = Commands["get_content_capture_mode"]["answer"];

const status = signal<DaemonStatus | null>(null);
const privacy = signal<PrivacyGateSnapshot | null>(null);
const mode = signal<Mode | null>(null);
const record = signal<ComplianceStatusSnapshot | null>(null);
const unseenMinutes = signal(0);
const withoutPages = signal<string[]>([]); // browsers that say nothing of what they show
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
async function check() {
  record.value = await call("get_compliance_status");
}
listen("storage-degraded", load);
listen("storage-recovered", load);
listen("daemon-status-changed", (now) => {
  status.value = now;
});
listen("privacy-state-changed", (now) => {
  privacy.value = now;
});
addEventListener("forgotten", check);
listen("workstream-tick", (now) => {
  unseenMinutes.value = Math.floor(now.unseenSeconds / 60);
});
listen("browser-tells-no-pages", (name) => {
  withoutPages.value = [...new Set([...withoutPages.value, name])];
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
  const [meaning, refusal] =
    pattern.trim().length > 1
      ? await call("explain_privacy_rule", { pattern }).then(
          (told) => [told, ""] as const,
          (error: Error) => [null, error.message] as const,
        )
      : ([null, ""] as const);
  if (pattern !== typed.value) return;
  written.value = meaning;
  problem.value = refusal;
}

const namesFiles = /^(\/|\*\.|[a-z]:[\\/])/i; // "/home/me/diary", "*.pdf"
const words = ({ kind, pattern }: PrivacyRule) =>
  kind === "titleKeyword" && !namesFiles.test(pattern) ? `“${pattern}” in the title` : pattern;

async function add() {
  try {
    const { kind, pattern } = await call("explain_privacy_rule", { pattern: typed.value });
    privacy.value = await call("add_privacy_rule", { kind, pattern, purgeExisting: false });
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
  return at && Date.now() - at < TOLD_FOR_MS ? longDay(at) : "";
});

export function Shield() {
  useEffect(() => {
    check();
    loadSharing(false);
  }, []);
  return (
    <>
      <main>
        <div class="row">
          <h1>{headline}</h1>
          <button type="button" class="do" autofocus onClick={() => call("toggle_tracking_pause")}>
            {status.value?.trackingPaused ? "Go on" : "Pause"}
          </button>
        </div>

        {mended.value && (
          <p role="status">
            Part of the memory was damaged and has been mended on {mended}. If a text of that day is missing, add its
            file again.
          </p>
        )}

        {unseenMinutes.value > 0 && (
          <p role="status">
            For {duration(unseenMinutes.value * 60)} Vembra didn’t see what was in front. This desktop names only
            windows that describe themselves to screen readers. Chromium does so if it is started after Vembra.
          </p>
        )}

        {withoutPages.value.map((name) => (
          <p key={name} role="status">
            {name} tells nobody which page it shows. So Vembra notes only when you used it.
          </p>
        ))}

        <section>
          <h2 class="row grey">Keeps</h2>
          <CaptureModes chosen={mode.value} onChoose={(mode) => call("set_content_capture_mode", { mode })} />
        </section>

        {privacy.value && <LeftOut {...privacy.value} />}

        <Organisation />
        <PutAside mayKeep={!organisation.value?.forbidsCopying} />

        <section>
          <h2 class="row grey">Forget</h2>
          <button type="button" class="row do" onClick={() => forgetSince(Date.now() - 3_600_000, "the last hour")}>
            The last hour
          </button>
          <button type="button" class="row do" onClick={() => forgetSince(new Date().setHours(0, 0, 0, 0), "today")}>
            Today
          </button>
          <button type="button" class="row do" onClick={forgetEverything}>
            Everything
          </button>
          {record.value && <WhatGetsOld {...record.value.vaultProfile} />}
        </section>
      </main>
      {record.value && <TheRecord {...record.value} />}
    </>
  );
}

function WhatGetsOld(profile: VaultProfile) {
  const change = () => forgetOld(profile);
  if (profile.retentionDays === 0)
    return (
      <button type="button" class="row do" onClick={change}>
        What gets old
      </button>
    );
  return (
    <div class="row">
      <span>
        What is older than {profile.retentionDays === 1 ? "a day" : `${number(profile.retentionDays)} days`} goes by
        itself
      </span>
      <button type="button" class="do" onClick={change}>
        Change
      </button>
      <button
        type="button"
        class="do"
        onClick={async () => {
          record.value = await keepFor(profile, 0);
        }}
      >
        Keep it
      </button>
    </div>
  );
}

// What was done with the memory, as people would say it. Of the rest, only the count is shown.
const DONE: Record<string, string> = {
  PRIVACY_RULE_ADDED: "Something is kept out",
  PRIVACY_RULE_REMOVED: "Something isn’t kept out any more",
  GDPR_ART17_CASCADING_PURGE: "A part was forgotten",
  GDPR_ART17_CRYPTO_SHRED: "Everything was forgotten",
  RETENTION_TTL_PRUNED: "What was old was forgotten",
  CLOUD_LLM_DISPATCH_APPROVED: "A cloud was asked",
  MCP_TOOL_INVOKED: "An assistant asked",
  SYNC_FORMER_PLACE_KEPT: "Files may still lie at a former place",
  DATA_EXPORTED: "All was written to a file",
  BACKUP_EXPORTED: "A backup was made",
  BACKUP_IMPORTED: "A backup was read",
};

function TheRecord({ auditVerification, recentAuditEntries }: ComplianceStatusSnapshot) {
  const { valid, checkedEntries, verifiedAtMs } = auditVerification;
  return (
    <Beside
      name={valid ? "Nobody changed the record" : "The record was changed"}
      verbs={
        <button type="button" class="do" onClick={check}>
          Check
        </button>
      }
    >
      <p class="grey">
        {valid
          ? checkedEntries === 1
            ? "One entry, sealed."
            : `${number(checkedEntries)} entries, each sealed with the one before it.`
          : `${number(checkedEntries)} entries are as they were written. The next one isn’t.`}{" "}
        Checked at {timeOfDay(verifiedAtMs)}.
      </p>
      <ul>
        {recentAuditEntries
          .filter(({ eventType }) => eventType in DONE)
          .map((entry) => (
            <li key={entry.seq} class="row">
              <span class="note">{shortTime(entry.timestampMs)}</span>
              {DONE[entry.eventType]}
            </li>
          ))}
      </ul>
    </Beside>
  );
}

/** The first start asks this, too. */
export function CaptureModes({ chosen, onChoose }: { chosen: Mode | null; onChoose: (mode: Mode) => void }) {
  return (
    <>
      {MODES.map((one) => (
        <label key={one.mode} class="row">
          <input
            class="note"
            type="radio"
            name="mode"
            checked={one.mode === chosen}
            onChange={() => onChoose(one.mode)}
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

const Times = ({ count = 0 }: { count: number | undefined }) =>
  count > 0 ? <span class="note">{number(count)}</span> : null;

function LeftOut({ customRules, timesLeftOut, redactedTokensCount }: PrivacyGateSnapshot) {
  const all = timesLeftOut.reduce((sum, times) => sum + times, 0);
  return (
    <section>
      <h2 class="row grey">
        Leaves out
        {all > 0 && `, so far ${number(all)} ${all === 1 ? "time" : "times"}`}
      </h2>
      <ul>
        {customRules.map((rule, index) => (
          <li key={rule.id} class="row">
            <Times count={timesLeftOut[index]} />
            <span>{words(rule)}</span>
            <button type="button" class="do waits" onClick={() => call("remove_privacy_rule", { ruleId: rule.id })}>
              Remove
            </button>
          </li>
        ))}
        <li class="row">
          <Times count={timesLeftOut.at(-1)} />
          <span>Private windows, and what it recognises as passwords or as your health and money</span>
          {redactedTokensCount > 0 && <small>{number(redactedTokensCount)} secrets taken out of texts</small>}
        </li>
      </ul>
      {hasOthers.value && (
        <p class="grey">Your other computers share what they keep. Tell each of them what to leave out.</p>
      )}
      <form
        onSubmit={(event) => {
          event.preventDefault();
          add();
        }}
      >
        <Line name="Leave out" hint="A program, a site, a folder or a word" text={typed} onWrite={explain} />
        {written.value && <Meaning {...written.value} />}
        {typed.value.trim() && (
          <div class="row">
            <button type="submit" class="do">
              Leave out from now on
            </button>
            <button
              type="button"
              class="do"
              onClick={async () => {
                const { kind, pattern } = await call("explain_privacy_rule", { pattern: typed.value });
                forgetAndKeepOut(kind, pattern);
              }}
            >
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
