// What the program says by itself about the rhythm of work, above the day. The newest of each kind stays until it is
// answered.
import { signal } from "@preact/signals";
import { duration } from "../parts/durations";
import { OpenButton } from "../parts/open_button";
import { listen } from "../program";
import { fileName } from "./day";

interface Nudge {
  about: string;
  text: string;
  target?: string; // a file to go on with
}
type Kind = "rest" | "focus" | "recall";
const nudges = signal<Partial<Record<Kind, Nudge>>>({});
const set = (kind: Kind, nudge?: Nudge) => {
  nudges.value = { ...nudges.value, [kind]: nudge };
};

listen("fatigue-alert-triggered", ({ switchCount, avgDwellSecs }) =>
  set("rest", {
    about: "A restless moment",
    text: `${switchCount} changes of window in five minutes, ${Math.round(avgDwellSecs)} seconds in each.`,
  }),
);
listen("deep-focus-shield-triggered", ({ active, durationSeconds }) =>
  set("focus", active ? { about: "In deep focus", text: `${duration(durationSeconds)} without a break.` } : undefined),
);
listen("memory-recall-triggered", ({ projectName, lastFile, inactiveDurationSecs }) =>
  set("recall", {
    about: `Back at ${projectName}`,
    text: `You left it ${duration(inactiveDurationSecs)} ago, at ${fileName(lastFile)}.`,
    target: lastFile,
  }),
);

export function Nudges() {
  const shown = (Object.entries(nudges.value) as [Kind, Nudge | undefined][]).filter(([, nudge]) => nudge);
  if (shown.length === 0) return null;
  return (
    <section role="status">
      {shown.map(([kind, nudge]) => nudge && <OneNudge key={kind} {...nudge} onDone={() => set(kind)} />)}
    </section>
  );
}

function OneNudge({ about, text, target, onDone }: Nudge & { onDone: () => void }) {
  return (
    <div class="row">
      <span>
        {about}
        <small>
          {text} {target && <OpenButton target={target} />}
          {target && "\u2002"}
          <button type="button" class="do" onClick={onDone}>
            All right
          </button>
        </small>
      </span>
    </div>
  );
}
