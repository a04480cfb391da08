// What lies elsewhere: the services that the user has connected, and what they have brought.
import { signal } from "@preact/signals";
import type { FunctionComponent } from "preact";
import { useEffect } from "preact/hooks";
import { Beside } from "../parts/beside";
import { longDay } from "../parts/dates";
import { timeOfDay } from "../parts/durations";
import { Line } from "../parts/line";
import { close, Opens } from "../parts/opened";
import { number } from "../parts/sizes";
import { waiting } from "../parts/waiting";
import { call, listen } from "../program";
import type { ConnectorStatus } from "../program_types";
import { forgetService } from "./forget";

type Kind = ConnectorStatus["kind"];

export const services = signal<ConnectorStatus[]>([]);
const secret = signal("");
const part = signal("");
const outcome = signal("");
const { isBusy, problem, busily: waitFor } = waiting();
const busily = (work: () => Promise<void>) => {
  outcome.value = "";
  return waitFor(work);
};
const clipperToken = signal("");

export async function loadServices() {
  services.value = await call("list_connectors_status");
}
listen("connectors-status-changed", (now) => {
  services.value = now;
});
addEventListener("forgotten", loadServices);
listen("connector-oauth-complete", ({ kind }) => bring(kind));
listen("connector-oauth-error", (message) => {
  problem.value = message;
});

/** What each is good for. */
const BRINGS: Record<Kind, string> = {
  google_calendar: "Your meetings stand in Today.",
  outlook_calendar: "Your meetings stand in Today.",
  github: "Issues and pull requests of a repository.",
  obsidian: "Your notes, or any folder of Markdown files.",
  notion: "The pages that you share with it.",
  linear: "Your team’s issues.",
  jira: "Issues that change.",
  slack: "What is said in your channels.",
  mv3_clipper: "Pages that you hand over with an extension.",
};

/** What a service is opened with by hand, and which part of it counts. */
const KEYS: Partial<Record<Kind, { secret: string; help: string; part?: string; member?: string }>> = {
  github: {
    secret: "Token",
    help: "A token that may read the issues and pull requests of a repository. GitHub makes one under Settings, Developer settings.",
    part: "Repository, as owner/name",
    member: "workspaceName",
  },
  notion: {
    secret: "Secret of an integration",
    help: "Notion makes one under Settings, Connections. It sees the pages that you share with it.",
  },
  linear: { secret: "Personal API key", help: "Linear makes one under Settings, Security & access." },
  jira: {
    secret: "E-mail:token",
    help: "Your address and a token, with a colon between them. Atlassian makes tokens under Account settings, Security.",
    part: "Site, as https://name.atlassian.net",
    member: "workspaceUrl",
  },
  slack: {
    secret: "Token",
    help: "A token that may read the channels that you are in. Slack makes one for an app of yours.",
  },
  obsidian: {
    secret: "Folder of your notes",
    help: "Notes are read where they are. What you change there changes here.",
  },
};

const bring = (kind: Kind) =>
  busily(async () => {
    try {
      const count = await call("sync_connector", { kind });
      outcome.value = count === 0 ? "Nothing is new." : `${number(count)} new or changed.`;
    } finally {
      await loadServices();
    }
  });

const connect = (kind: Kind) =>
  busily(async () => {
    const member = KEYS[kind]?.member;
    const given = member
      ? JSON.stringify({ accessToken: secret.value.trim(), [member]: part.value.trim() })
      : secret.value;
    services.value = await call("configure_connector", { kind, secret: given });
    secret.value = "";
    part.value = "";
    await bring(kind);
  });

const signIn = (kind: Kind) =>
  busily(async () => {
    await call("start_connector_oauth", { provider: kind });
    outcome.value = "Your browser goes on from here.";
  });

const choosePart = (kind: Kind) =>
  busily(async () => {
    services.value = await call("choose_connector_workspace", { kind, workspace: part.value });
    part.value = "";
    await bring(kind);
  });

const disconnect = (kind: Kind) =>
  busily(async () => {
    services.value = await call("disconnect_connector", { kind });
  });

const isCalendar = (kind: Kind) => kind.endsWith("_calendar");
const things = ({ kind, items }: ConnectorStatus) =>
  `${number(items)} ${isCalendar(kind) ? "meeting" : "document"}${items === 1 ? "" : "s"}`;

function lastGain({ broughtMs }: ConnectorStatus) {
  if (!broughtMs) return "Has brought nothing yet.";
  const day = longDay(broughtMs);
  return `Brought something ${day === "today" ? `at ${timeOfDay(broughtMs)}` : day === "yesterday" ? day : `on ${day}`}.`;
}

/** Where a build has no account portal, nothing opens a calendar. */
const canConnect = ({ kind, configured, signsIn }: ConnectorStatus) => !configured && (signsIn || !isCalendar(kind));

const isOfThisMachine = (kind: Kind) => kind === "obsidian" || kind === "mv3_clipper";
/** Whether anybody elsewhere is asked. */
export const isAnyAsked = () => services.value.some(({ kind, configured }) => configured && !isOfThisMachine(kind));

export function Services() {
  useEffect(() => {
    loadServices();
  }, []);
  if (!services.value.length) return null;
  const connected = services.value.filter(({ configured }) => configured);
  return (
    <section>
      <h2 class="row grey">What lies elsewhere</h2>
      {connected.map((service) => (
        <div key={service.kind} class="row">
          <span>
            {service.name}
            <small>
              {service.problem ?? lastGain(service)} <Opens what={pageOf(service.kind)}>Change</Opens>
            </small>
          </span>
        </div>
      ))}
      <div class="row">
        <span>Nothing {connected.length > 0 && "else "}is read there</span>
        <Opens what={Choice}>Connect a service</Opens>
      </div>
    </section>
  );
}

const Choice = () => (
  <Beside name="Connect a service" onClose={close}>
    <p class="grey">What is new there comes here by itself and stays on this machine.</p>
    <ul>
      {services.value.filter(canConnect).map(({ kind, name }) => (
        <li key={kind} class="row">
          <Opens what={pageOf(kind)}>{name}</Opens>
          <small>{BRINGS[kind]}</small>
        </li>
      ))}
    </ul>
  </Beside>
);

const pages = new Map<Kind, FunctionComponent>();
function pageOf(kind: Kind) {
  const page = pages.get(kind) ?? (() => <Service kind={kind} />);
  pages.set(kind, page);
  return page;
}

function Service({ kind }: { kind: Kind }) {
  useEffect(() => {
    for (const text of [secret, part, problem, outcome, clipperToken]) text.value = "";
  }, []);
  const service = services.value.find((one) => one.kind === kind);
  if (!service) return null;
  const { name, configured, detail } = service;
  const keys = KEYS[kind];
  return (
    <Beside name={name} onClose={close}>
      {(configured || service.problem) && (
        <p>
          {detail && `${detail}. `}
          {service.problem ?? lastGain(service)}
        </p>
      )}
      {kind === "mv3_clipper" && <Clipper />}
      {!configured && service.signsIn && (
        <div class="row">
          <button type="button" class="do" disabled={isBusy.value} onClick={() => signIn(kind)}>
            Sign in with your browser
          </button>
        </div>
      )}
      {configured && kind === "github" && !detail?.includes("/") && (
        <form
          onSubmit={(event) => {
            event.preventDefault();
            choosePart(kind);
          }}
        >
          <Line name="Repository, as owner/name" text={part} />
          <div class="row">
            <button type="submit" class="do">
              Use it
            </button>
          </div>
        </form>
      )}
      {!configured && keys && <p class="grey">{keys.help}</p>}
      {!configured && keys && (
        <form
          onSubmit={(event) => {
            event.preventDefault();
            connect(kind);
          }}
        >
          <Line key={kind} name={keys.secret} text={secret} isSecret={kind !== "obsidian"} />
          {keys.part && <Line name={keys.part} text={part} />}
          <div class="row">
            {secret.value.trim() && (!keys.part || part.value.trim()) && (
              <button type="submit" class="do" disabled={isBusy.value}>
                Connect
              </button>
            )}
          </div>
        </form>
      )}
      {configured && kind !== "mv3_clipper" && (
        <div class="row">
          <button type="button" class="do" disabled={isBusy.value} onClick={() => bring(kind)}>
            {isBusy.value ? "Looking …" : "Look for something new"}
          </button>
          <button type="button" class="do" onClick={() => disconnect(kind)}>
            Disconnect
          </button>
        </div>
      )}
      {outcome.value && <p aria-live="polite">{outcome.value}</p>}
      {problem.value && <p role="alert">{problem.value}</p>}
      {service.items > 0 && (
        <div class="row">
          <span class="grey">{things(service)} of it</span>
          <button type="button" class="do" onClick={() => forgetService(kind, name)}>
            Forget
          </button>
        </div>
      )}
    </Beside>
  );
}

/** What an extension must send, as a command that can be tried. */
function Clipper() {
  const pair = () =>
    busily(async () => {
      clipperToken.value = await call("pair_mv3_browser_clipper");
      await loadServices();
    });
  const clip = {
    canonicalUrl: "https://example.org/ferries",
    title: "Ferries",
    extractedText: "The last one leaves at nine.",
  };
  return (
    <>
      <p class="grey">
        An extension of your browser can hand over the page in front of you. It sends the page’s address, title and text
        to this machine, with a token that you give it.
      </p>
      <div class="row">
        <button type="button" class="do" disabled={isBusy.value} onClick={pair}>
          Make a token
        </button>
      </div>
      {clipperToken.value && (
        <>
          <p class="grey">It is shown only now, and earlier ones end. This is what an extension sends:</p>
          <p class="kept code">
            {`curl http://127.0.0.1:39184/v1/clip -H 'Authorization: Bearer ${clipperToken.value}' -H 'Content-Type: application/json' -d '${JSON.stringify(clip)}'`}
          </p>
          <p class="grey">
            “selectedHighlight” and “siteName” may come with it. Pages that Shield keeps out are refused.
          </p>
        </>
      )}
    </>
  );
}
