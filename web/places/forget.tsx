// Forgetting asks once, at the right, and says what will be gone before it goes.
import { signal } from "@preact/signals";
import type { FunctionComponent } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import { Beside, isAsking } from "../parts/beside";
import { duration, timeOfDay } from "../parts/durations";
import { Line } from "../parts/line";
import { number } from "../parts/sizes";
import { call } from "../program";
import type { ConnectorStatus, ErasurePreview, PrivacyRule, VaultProfile } from "../program_types";
import { place } from "../state";
import { session } from "./account";
import { fileName } from "./day";
import { openTeam } from "./teams";

interface Wish {
  name: string;
  look: () => Promise<Partial<ErasurePreview>>; // what would be gone
  forget: () => Promise<unknown>;
  remark?: string;
  Choice?: FunctionComponent; // what can still be changed
}
const wish = signal<Wish | null>(null);
const preview = signal<Partial<ErasurePreview> | null>(null);
const isForgetting = signal(false);
const problem = signal("");
wish.subscribe((now) => {
  isAsking.value = now !== null;
});
place.subscribe(() => {
  wish.value = null;
});

export async function ask(asked: Wish) {
  wish.value = asked;
  preview.value = null;
  problem.value = "";
  try {
    const told = await asked.look();
    if (wish.value === asked) preview.value = told;
  } catch (error) {
    problem.value = (error as Error).message;
  }
}

async function forget({ forget }: Wish) {
  isForgetting.value = true;
  try {
    await forget();
    wish.value = null;
    dispatchEvent(new Event("forgotten")); // every list looks anew
  } catch (error) {
    problem.value = (error as Error).message;
  }
  isForgetting.value = false;
}

function fromAll() {
  const team = openTeam();
  if (team)
    return `It goes from ${team.role === "viewer" ? "this computer only" : `everybody in “${team.displayName}”`}.`;
}

const purge = (name: string, chosen: { sinceMs?: number; untilMs?: number; projectName?: string }): Wish => ({
  name,
  look: () => call("preview_purge", chosen),
  forget: () => call("gdpr_purge_data", chosen),
  remark: fromAll(),
});

export const forgetProject = (projectName: string) => ask(purge(`Forget “${projectName}”?`, { projectName }));
export const forgetSince = (sinceMs: number, words: string) =>
  ask(purge(`Forget ${words}?`, { sinceMs, untilMs: Date.now() }));
export const forgetEverything = () =>
  ask({
    name: "Forget everything?",
    look: () => call("preview_purge"),
    forget: () => call("crypto_shred_memory"),
    remark:
      "The key that opens it is destroyed, so that no copy can be read either. Other computers that share it keep theirs.",
  });
export const forgetDecision = (id: string, title: string) =>
  ask({
    name: `Forget “${title}”?`,
    look: async () => ({ decisions: 1 }),
    forget: () => call("delete_decision", { id }),
    remark: fromAll(),
  });
interface Forgettable {
  artifactId: string;
  title: string;
}
const forgetDocument = ({ artifactId, title }: Forgettable) =>
  ask({
    name: `Forget “${title}”?`,
    look: async () => ({ documents: [title] }),
    forget: () => call("delete_document", { artifactId }),
    remark: fromAll(),
  });

export const forgetMeeting = (meetingId: string, title: string) =>
  ask({
    name: `Forget “${title}”?`,
    look: () => call("preview_delete_meeting", { meetingId }),
    forget: () => call("delete_meeting", { meetingId }),
  });

/** What a service has brought goes; what lies there stays. */
export const forgetService = (kind: ConnectorStatus["kind"], name: string) =>
  ask({
    name: `Forget what ${name} has brought?`,
    look: () => call("preview_connector_items", { kind }),
    forget: () => call("forget_connector_items", { kind }),
    remark: "While it is connected, it brings its newest things again.",
  });

/** What the rule would have kept out goes, and it is kept out from now on. */
export const forgetAndKeepOut = (kind: PrivacyRule["kind"], pattern: string) =>
  ask({
    name: `Forget “${pattern}” and keep it out?`,
    look: () => call("preview_privacy_rule", { kind, pattern }),
    forget: () => call("add_privacy_rule", { kind, pattern, purgeExisting: true }),
    remark: "From now on nothing is noted of it. Shield lists what is kept out.",
  });

const day = signal(0);
const from = signal("");
const until = signal("");

/** A time of one day, which can still be changed. */
export function forgetTime(startMs: number, endMs: number) {
  day.value = startMs;
  from.value = timeOfDay(startMs);
  until.value = timeOfDay(endMs + 59_999); // a minute that has begun belongs to it
  askForTimes();
}

function askForTimes() {
  const [sinceMs, untilMs] = [from.value, until.value].map((typed) => {
    const [hours, minutes = "0"] = typed.split(/[:.]/);
    return new Date(day.value).setHours(Number(hours), Number(minutes), 0, 0);
  });
  const wanted = { ...purge("Forget a time", { sinceMs, untilMs }), Choice: Times };
  if (sinceMs < untilMs) ask(wanted);
  else preview.value = null;
}

const Times = () => (
  <div class="row">
    <span class="grey">From</span>
    <Line name="From" text={from} size={5} onWrite={askForTimes} />
    <span class="grey">to</span>
    <Line name="to" text={until} size={5} onWrite={askForTimes} />
  </div>
);

/** How long the memory keeps what it notes. */
export const keepFor = ({ complianceMode, allowCloudLlm }: VaultProfile, retentionDays: number) =>
  call("update_compliance_settings", { complianceMode, allowCloudLlm, retentionDays });

const days = signal("");
const ofVault = signal<VaultProfile | null>(null);

/** What gets older than some days goes at once, and later by itself. */
export function forgetOld(profile: VaultProfile) {
  ofVault.value = profile;
  days.value = String(profile.retentionDays || 365);
  askForDays();
}

function askForDays() {
  const profile = ofVault.value;
  const count = Number(days.value);
  if (profile && Number.isInteger(count) && count > 0)
    ask({
      name: "Forget what gets old",
      look: () => call("preview_purge", { untilMs: Date.now() - count * 86_400_000 }),
      forget: () => keepFor(profile, count),
      remark: "From then on, what gets that old goes by itself.",
      Choice: Days,
    });
  else preview.value = null;
}

const Days = () => (
  <div class="row">
    <span class="grey">After</span>
    <Line name="Days" text={days} size={5} onWrite={askForDays} />
    <span class="grey">days</span>
  </div>
);

const MOST_NAMES = 3;
const counted = (count: number, one: string, more: string): [number, string][] =>
  count > 0 ? [[count, count === 1 ? one : more]] : [];

function linesOf(gone: Partial<ErasurePreview>) {
  const { sessions = 0, seconds = 0, documents = [], answers = 0, decisions = 0, meetings = 0 } = gone;
  const names = documents.slice(0, MOST_NAMES).join(", ");
  const others = documents.length > MOST_NAMES ? ` and ${documents.length - MOST_NAMES} more` : "";
  return [
    ...counted(sessions, `session, ${duration(seconds)}`, `sessions, ${duration(seconds)}`),
    ...counted(documents.length, `document, ${names}`, `documents, ${names}${others}`),
    ...counted(answers, "answer", "answers"),
    ...counted(decisions, "decision", "decisions"),
    ...counted(meetings, "meeting", "meetings"),
  ];
}

interface Noticed {
  target: string | null;
  program: string | null;
  document?: Forgettable;
}
/** What stood in a window can be kept out by its file or its site, or with all that its program shows. */
export function KeepOut({ target, program, document }: Noticed) {
  if (document && session.value?.activeVaultId.startsWith("space:"))
    // what others gave lies nowhere here
    return (
      <button type="button" class="row do" onClick={() => forgetDocument(document)}>
        Forget
      </button>
    );
  const ways: [PrivacyRule["kind"], string][] = [];
  if (target?.startsWith("http")) ways.push(["urlDomain", new URL(target).hostname]);
  else if (target) ways.push(["titleKeyword", fileName(target)]);
  if (program) ways.push(["executable", program]);
  return (
    <section>
      {ways.map(([kind, pattern]) => (
        <button key={kind} type="button" class="row do" onClick={() => forgetAndKeepOut(kind, pattern)}>
          Forget {pattern} and keep it out
        </button>
      ))}
    </section>
  );
}

export function Forget() {
  const now = wish.value;
  const keep = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    keep.current?.focus();
  }, [now !== null]);
  if (!now) return null;
  const lines = preview.value && linesOf(preview.value);
  return (
    <Beside name={now.name} isQuestion>
      {now.Choice && <now.Choice />}
      {lines && (
        <section aria-live="polite">
          <h2 class="row grey">{lines.length > 0 ? "Will be gone" : "Nothing is kept of it."}</h2>
          <ul>
            {lines.map(([count, words]) => (
              <li key={words} class="row">
                <span class="note">{number(count)}</span>
                {words}
              </li>
            ))}
          </ul>
        </section>
      )}
      <section>
        {now.remark && <p class="grey">{now.remark}</p>}
        <p class="grey">Your files stay where they are. It takes a moment and can’t be undone.</p>
        {problem.value && <p role="alert">{problem.value}</p>}
        <div class="row">
          {lines && (
            <button type="button" class="do" disabled={isForgetting.value} onClick={() => forget(now)}>
              {isForgetting.value ? "Forgetting …" : "Forget"}
            </button>
          )}
          <button
            ref={keep}
            type="button"
            class="do"
            data-key="Escape"
            onClick={() => {
              wish.value = null;
            }}
          >
            Keep
          </button>
        </div>
      </section>
    </Beside>
  );
}
