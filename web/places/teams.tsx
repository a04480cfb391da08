// The teams that the user shares a memory with. Nothing of it is there on a computer without an organisation.
import { signal } from "@preact/signals";
import { useEffect, useLayoutEffect } from "preact/hooks";
import { Beside } from "../parts/beside";
import { Line } from "../parts/line";
import { close, Opens, open } from "../parts/opened";
import { call, listen } from "../program";
import type { LocalTeamSpaceRecord } from "../program_types";
import { keepFresh } from "../state";
import { session } from "./account";

export const teams = signal<LocalTeamSpaceRecord[]>([]);
export const hasOrganisation = signal(false);
const asked = signal<LocalTeamSpaceRecord | null>(null); // that somebody is invited to
const typed = signal("");
const role = signal("member");
const told = signal("");
const problem = signal("");

async function load() {
  const [known, { configured }] = await Promise.all([
    call("list_team_spaces"),
    call("get_enterprise_policy_sync_status"),
  ]);
  teams.value = known;
  hasOrganisation.value = configured;
}
keepFresh(load);
listen("enterprise-policy-synced", load);

async function attempt(work: () => Promise<string>) {
  problem.value = "";
  told.value = "";
  try {
    told.value = await work();
    typed.value = "";
  } catch (error) {
    problem.value = (error as Error).message;
  }
}

const ROLES: Record<LocalTeamSpaceRecord["role"], string> = {
  viewer: "You read there",
  member: "You read and write there",
  admin: "You decide who reads and writes there.",
};

/** The one whose memory is open, unless nobody shares it. */
export const openTeam = () =>
  teams.value.find((team) => team.controlPlaneUrl && `space:${team.spaceId}` === session.value?.activeVaultId);
export const givesToTeams = () => teams.value.some((team) => team.controlPlaneUrl && team.role !== "viewer");

export function Teams() {
  useEffect(() => {
    load(); // the organisation may have made the user a member since
  }, []);
  if (!hasOrganisation.value) return null;
  return (
    <section>
      <div class="row">
        <h2 class="grey">Teams</h2>
        <Opens what={NewTeam}>Make a team</Opens>
      </div>
      {teams.value.map((team) => (
        <div class="row" key={team.spaceId}>
          <span>
            {team.displayName}
            <small>
              {team.controlPlaneUrl ? ROLES[team.role] : "On this computer only"}{" "}
              {team.controlPlaneUrl && team.role === "admin" && (
                <button
                  type="button"
                  class="do"
                  onClick={() => {
                    asked.value = team;
                    open(Invite);
                  }}
                >
                  Invite somebody
                </button>
              )}
            </small>
          </span>
        </div>
      ))}
    </section>
  );
}

const Outcome = () => (
  <>
    {told.value && <p role="status">{told.value}</p>}
    {problem.value && <p role="alert">{problem.value}</p>}
  </>
);

function startAnew() {
  typed.value = "";
  told.value = "";
  problem.value = "";
}

function NewTeam() {
  useLayoutEffect(startAnew, []);
  const make = () =>
    attempt(async () => {
      const { displayName } = await call("create_team_space", { slug: typed.value, displayName: typed.value });
      [session.value] = await Promise.all([call("get_auth_state"), load()]); // it lists the memories at the left
      return `“${displayName}” is there. It stands beside your own memory, at the left.`;
    });
  return (
    <Beside name="A new team" onClose={close}>
      <p>It gets a memory of its own. Its members read what each of them puts there, and nothing else of yours.</p>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          if (typed.value.trim()) make();
        }}
      >
        <Line name="What it is called" text={typed} autofocus />
        {typed.value.trim() && (
          <div class="row">
            <button type="submit" class="do">
              Make it
            </button>
          </div>
        )}
      </form>
      <Outcome />
    </Beside>
  );
}

const MAY: [string, string][] = [
  ["viewer", "Reads"],
  ["member", "Reads and writes"],
  ["admin", "Decides who does"],
];

function Invite() {
  useLayoutEffect(startAnew, []);
  const team = asked.value;
  if (!team) return null;
  const invite = () =>
    attempt(async () => {
      const { email } = await call("invite_team_space_member", {
        spaceId: team.spaceId,
        email: typed.value,
        role: role.value,
      });
      return `${email} is invited.`;
    });
  return (
    <Beside name={`Invite somebody to “${team.displayName}”`} onClose={close}>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          if (typed.value.trim()) invite();
        }}
      >
        <Line name="Mail address" text={typed} autofocus />
        {MAY.map(([name, words]) => (
          <label key={name} class="row">
            <input
              class="note"
              type="radio"
              name="role"
              checked={name === role.value}
              onChange={() => {
                role.value = name;
              }}
            />
            <span>{words}</span>
          </label>
        ))}
        {typed.value.trim() && (
          <div class="row">
            <button type="submit" class="do">
              Invite
            </button>
          </div>
        )}
      </form>
      <Outcome />
    </Beside>
  );
}
