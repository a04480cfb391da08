// Something of one's own is given to a team. All that others will read, and who they are, is shown before it happens.
import { computed, signal } from "@preact/signals";
import { Beside, isAsking } from "../parts/beside";
import { longDay } from "../parts/dates";
import { call } from "../program";
import type { Commands, PublishingPreview, PublishToSpaceReceipt } from "../program_types";
import { place } from "../state";
import { session } from "./account";
import { openTeam, teams } from "./teams";

interface Item {
  itemKind: Commands["preview_publishing"]["arguments"]["itemKind"];
  itemId: string;
}

const spaces = computed(() => teams.value.filter(({ role }) => role !== "viewer")); // that the user may write in
const item = signal<Item | null>(null);
const chosen = signal("");
const preview = signal<PublishingPreview | null>(null);
const receipt = signal<PublishToSpaceReceipt | null>(null);
const isOnItsWay = signal(false);
const problem = signal("");

item.subscribe((now) => {
  isAsking.value = now !== null;
});
place.subscribe(() => {
  item.value = null;
});

async function look(spaceId: string) {
  const asked = item.value;
  chosen.value = spaceId;
  preview.value = null;
  problem.value = "";
  if (!asked) return;
  try {
    const told = await call("preview_publishing", { spaceId, ...asked });
    if (item.value === asked && chosen.value === spaceId) preview.value = told;
  } catch (error) {
    problem.value = (error as Error).message;
  }
}

async function publish({ digest }: PublishingPreview) {
  if (!item.value) return;
  isOnItsWay.value = true;
  problem.value = "";
  try {
    receipt.value = await call("publish_item_to_team_space", {
      spaceId: chosen.value,
      ...item.value,
      shownDigest: digest,
    });
  } catch (error) {
    problem.value = `It isn’t given. ${(error as Error).message}`;
  }
  isOnItsWay.value = false;
}

/** Nothing without a team, and nothing in a memory that isn't the user's own. */
export function GiveToTeam(given: Item) {
  if (spaces.value.length === 0 || session.value?.activeVaultId !== "personal") return null;
  return (
    <button
      type="button"
      class="row do"
      onClick={() => {
        receipt.value = null;
        item.value = given;
        look(spaces.value.find(({ spaceId }) => spaceId === chosen.value)?.spaceId ?? spaces.value[0].spaceId);
      }}
    >
      Give it to a team
    </button>
  );
}

/** In a team's own memory: what one adds there needs no other step to be read. */
export function ReadByOthers() {
  const team = openTeam();
  if (!team) return null;
  if (team.role === "viewer")
    return <p class="grey">You only read in “{team.displayName}”: what you add here stays on this computer.</p>;
  return (
    <p class="grey">
      Everybody in “{team.displayName}” gets the documents that you add here and what you decide. What you ask and copy
      stays yours.
    </p>
  );
}

const Readers = ({ spaceName, organisation, controlPlaneUrl }: PublishingPreview) => (
  <section>
    <h2 class="row grey">Who can read it</h2>
    {controlPlaneUrl ? (
      <ul>
        <li class="row">
          Everybody in “{spaceName}”, at {organisation}
        </li>
        <li class="row">
          <span>
            {new URL(controlPlaneUrl).hostname}
            <small>Your organisation’s server, which reads it so that others can search for it.</small>
          </span>
        </li>
      </ul>
    ) : (
      <p>Nobody else yet: “{spaceName}” is on this computer only.</p>
    )}
  </section>
);

const aboutIt = ({ notedAtMs, projectName, tags }: PublishingPreview) =>
  [notedAtMs !== null && longDay(notedAtMs), projectName, ...tags].filter(Boolean).join(", ");

export function Publish() {
  if (!item.value) return null;
  const shown = preview.value;
  const close = (
    <button
      type="button"
      class="do"
      data-key="Escape"
      onClick={() => {
        item.value = null;
      }}
    >
      {receipt.value ? "Close" : "Keep it to yourself"}
    </button>
  );
  if (receipt.value)
    return (
      <Beside name="Given" isQuestion>
        <p role="status">
          “{shown?.spaceName}”{" "}
          {shown?.controlPlaneUrl && !receipt.value.syncedToControlPlane
            ? "gets a copy as soon as your organisation’s server can be reached."
            : "has a copy now."}{" "}
          Forget it there, and it is gone for everybody.
        </p>
        <div class="row">{close}</div>
      </Beside>
    );
  return (
    <Beside name="Give it to a team?" isQuestion>
      {spaces.value.length > 1 && (
        <section>
          {spaces.value.map(({ spaceId, displayName }) => (
            <label key={spaceId} class="row">
              <input
                class="note"
                type="radio"
                name="space"
                checked={spaceId === chosen.value}
                onChange={() => look(spaceId)}
              />
              <span>{displayName}</span>
            </label>
          ))}
        </section>
      )}
      {shown && <Readers {...shown} />}
      {problem.value && <p role="alert">{problem.value}</p>}
      <div class="row">
        {shown && (
          <button type="button" class="do" disabled={isOnItsWay.value} onClick={() => publish(shown)}>
            {isOnItsWay.value ? "On its way …" : "Give it"}
          </button>
        )}
        {close}
      </div>
      {shown && (
        <section>
          <h2 class="row grey">Word for word</h2>
          <p>
            <b>{shown.title}</b>
            <small>{aboutIt(shown)}</small>
            {shown.address && <small>{shown.address}</small>}
          </p>
          {shown.passages.map(({ label, text }, index) => (
            <p key={index} class="kept">
              {label && !text.includes(label) && <small>{label}</small>}
              {text}
            </p>
          ))}
        </section>
      )}
    </Beside>
  );
}
