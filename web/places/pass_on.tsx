// An answer becomes a ticket, a message or a note elsewhere. What would leave is shown word for word before it does.
import { signal } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { Beside } from "../parts/beside";
import { Line } from "../parts/line";
import { plain } from "../parts/quote";
import { nameOf } from "../parts/sources";
import { call } from "../program";
import type { ConnectorStatus, WriteBackRequest, WriteBackResponse } from "../program_types";
import type { Exchange } from "./conversation";
import { loadServices, services } from "./services";

interface Way {
  kind: WriteBackRequest["kind"];
  verb: string;
  place?: { name: string; member: keyof WriteBackRequest }; // where to; some services have a usual one
  isMessage?: boolean; // without a title, and only to a place that is named
}
const WAYS: Partial<Record<ConnectorStatus["kind"], Way>> = {
  github: { kind: "draft_pr", verb: "Make an issue", place: { name: "Another repository", member: "targetRepo" } },
  obsidian: { kind: "save_obsidian", verb: "Save as a note" },
  notion: {
    kind: "notion_page",
    verb: "Make a page",
    place: { name: "Page above it, or else the first that is shared", member: "parentPageId" },
  },
  linear: {
    kind: "linear_ticket",
    verb: "Make a ticket",
    place: { name: "Team, or else the first", member: "targetProjectKey" },
  },
  jira: {
    kind: "jira_issue",
    verb: "Make an issue",
    place: { name: "Key of a project, or else the first", member: "targetProjectKey" },
  },
  slack: { kind: "slack_follow_up", verb: "Post it", place: { name: "Channel", member: "channelId" }, isMessage: true },
};

export const passedOn = signal<Exchange | null>(null);
const chosen = signal<ConnectorStatus["kind"] | null>(null);
const title = signal("");
const target = signal("");
const draft = signal<{ request: WriteBackRequest; response: WriteBackResponse } | null>(null);
const isWritten = signal(false); // the draft is of what stands in the lines above it
const outcome = signal<WriteBackResponse | null>(null);
const problem = signal("");
const isSending = signal(false);

const places = () => services.value.filter(({ kind, configured }) => configured && WAYS[kind]);
loadServices();
export const canPassOn = () => places().length > 0;

export function passOn(exchange: Exchange) {
  passedOn.value = exchange;
  title.value = exchange.question;
  outcome.value = null;
  choose(chosen.value ?? places()[0].kind);
}
const close = () => {
  passedOn.value = null;
};

/** Where no model has written an answer, the places that come nearest stand for it. */
const MOST_PLACES = 3;
const isOfPlaces = ({ shown }: Exchange) => shown?.layout === "places";
const wordsOf = (exchange: Exchange) =>
  isOfPlaces(exchange)
    ? (exchange.shown?.quotes ?? [])
        .slice(0, MOST_PLACES)
        .map(({ text }) => plain(text))
        .join("\n\n")
    : exchange.shown?.text || exchange.text;

let written = 0; // times, since answers may overtake each other

async function write() {
  const turn = ++written;
  isWritten.value = false;
  const exchange = passedOn.value;
  const way = chosen.value && WAYS[chosen.value];
  if (!exchange || !way) return;
  const { activeVaultId: vaultId } = await call("get_vault_state");
  if (turn !== written) return;
  const request = {
    kind: way.kind,
    vaultId,
    title: title.value,
    content: wordsOf(exchange),
    citations: [...new Set(exchange.citations.slice(0, isOfPlaces(exchange) ? MOST_PLACES : undefined).map(nameOf))],
    ...(way.place && target.value.trim() && { [way.place.member]: target.value.trim() }),
  } as WriteBackRequest;
  problem.value = "";
  try {
    const response = await call("execute_writeback", { req: request });
    if (turn !== written) return;
    draft.value = { request, response };
    isWritten.value = true;
  } catch (error) {
    if (turn !== written) return;
    draft.value = null;
    problem.value = (error as Error).message;
  }
}

function choose(kind: ConnectorStatus["kind"]) {
  chosen.value = kind;
  draft.value = null;
  target.value = "";
  write();
}

async function send(request: WriteBackRequest) {
  isSending.value = true;
  problem.value = "";
  try {
    outcome.value = await call("execute_writeback", { req: { ...request, confirmExecute: true } });
  } catch (error) {
    problem.value = (error as Error).message;
  }
  isSending.value = false;
}

export function PassOn() {
  useEffect(() => close, []);
  const way = chosen.value && WAYS[chosen.value];
  const done = outcome.value;
  if (done)
    return (
      <Beside name="Passed on" onClose={close}>
        <p role="status">{done.message}</p>
        {done.targetUri && (
          <button
            type="button"
            class="row do"
            onClick={() => call("open_target_path_or_url", { target: done.targetUri ?? "" })}
          >
            Open it
          </button>
        )}
      </Beside>
    );
  return (
    <Beside name="Pass it on" onClose={close}>
      <section>
        {places().map(({ kind, name, detail }) => (
          <label key={kind} class="row">
            <input class="note" type="radio" name="way" checked={kind === chosen.value} onChange={() => choose(kind)} />
            <span>
              {name}
              {detail && <small>{detail}</small>}
            </span>
          </label>
        ))}
      </section>
      {!way?.isMessage && <Line name="Title" text={title} onWrite={write} />}
      {way?.place && <Line name={way.place.name} text={target} onWrite={write} />}
      {draft.value && way && (
        <section>
          <h2 class="row grey">Word for word</h2>
          {!way.isMessage && way.kind !== "save_obsidian" && <p>{draft.value.response.title}</p>}
          <p class="kept">{draft.value.response.formattedMarkdown}</p>
          {(!way.isMessage || target.value.trim()) && (
            <div class="row">
              <button
                type="button"
                class="do"
                disabled={isSending.value || !isWritten.value}
                onClick={() => draft.value && send(draft.value.request)}
              >
                {isSending.value ? "On its way …" : way.verb}
              </button>
            </div>
          )}
        </section>
      )}
      {problem.value && <p role="alert">{problem.value}</p>}
    </Beside>
  );
}
