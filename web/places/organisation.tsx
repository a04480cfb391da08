// What an organisation may do on this computer. Nothing of it is there without one.

import { signal } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { longDay } from "../parts/dates";
import { timeOfDay } from "../parts/durations";
import { call, listen } from "../program";
import type { OrganisationErasure, OrganisationOverview } from "../program_types";

export const organisation = signal<OrganisationOverview | null>(null);
const problem = signal("");

async function load() {
  organisation.value = await call("get_organisation_overview");
}
load();
listen("enterprise-policy-synced", load);

const erasure = signal<OrganisationErasure | null>(null);
const READ = "erasure-read";

async function lookForErasure() {
  const last = await call("get_last_erasure");
  erasure.value = last?.id === localStorage.getItem(READ) ? null : last;
}
lookForErasure();
listen("auth-state-changed", lookForErasure);

/** Stays until somebody has read it: a memory is gone from the column of places, or another one is open. */
export function Erasure() {
  const last = erasure.value;
  if (!last) return null;
  return (
    <p role="status">
      Your organization erased {last.isOfEverything ? "its memory" : "a team’s memory"} on this computer,{" "}
      {longDay(last.atMs)} at {timeOfDay(last.atMs)}. Your own is untouched.{" "}
      <button
        type="button"
        class="do"
        onClick={() => {
          localStorage.setItem(READ, last.id);
          erasure.value = null;
        }}
      >
        Close
      </button>
    </p>
  );
}

async function askAnew() {
  try {
    await call("trigger_enterprise_policy_sync");
    problem.value = "";
  } catch (error) {
    problem.value = (error as Error).message;
  }
}

const MOST_NAMED = 4;
const isEachNamed = signal(false);
function several(names: string[]) {
  const more = isEachNamed.value ? 0 : names.length - MOST_NAMED;
  return names.slice(0, more > 0 ? MOST_NAMED : undefined).join(", ") + (more > 0 ? ` and ${more} more` : "");
}

const isCutShort = (names: string[]) => names.length > MOST_NAMED;

function forbidden(by: OrganisationOverview) {
  return [
    by.forbidsCopying && "copying text between its memory and yours",
    by.forbidsClouds && "asking a cloud about its work",
    by.forbidsPersonalVault && "switching to your own memory",
    by.keepsNothingOnDisk && "keeping its work on this disk",
  ].filter((one) => one !== false);
}

export function Organisation() {
  useEffect(() => {
    load(); // its memory may have been closed since
  }, []);
  const by = organisation.value;
  if (!by) return null;
  const own = [...by.ownSites, ...by.ownRepositories, ...by.ownFolders];
  const forbids = forbidden(by);
  return (
    <section>
      <h2 class="row grey">{by.name}</h2>
      <ul>
        <li class="row">
          <span>
            Sees how this computer is protected, and what you publish in its spaces
            <small>Nothing of your own memory ever reaches it.</small>
          </span>
        </li>
        <li class="row">
          <span>
            {own.length > 0 ? `Gets a memory of its own for your work in ${several(own)}` : "Claims none of your work"}{" "}
            {!isEachNamed.value && [own, ...by.earlier.map(({ claims }) => claims)].some(isCutShort) && (
              <button type="button" class="do" onClick={() => (isEachNamed.value = true)}>
                Name each
              </button>
            )}
            <small>It stays on this computer.</small>
          </span>
        </li>
        {by.earlier.map(({ name, claims }) => (
          <li class="row" key={name}>
            <span>
              {name} still gets one for your work in {several(claims)}
              <small>This computer was set up with it before.</small>
            </span>
          </li>
        ))}
        <li class="row">
          <span>{forbids.length > 0 ? `Forbids ${forbids.join(", ")}` : "Forbids nothing"}</span>
        </li>
        <li class="row">
          <span>
            May copy and erase that memory and its spaces here
            <small>Yours stays, whatever it orders.</small>
          </span>
        </li>
        <li class="row">
          <span>
            {by.hasTpmKeys ? "Its keys open with this computer’s security chip only" : "Software protects its keys"}
            {by.whyNoTpm && <small>{by.whyNoTpm}.</small>}
          </span>
        </li>
        <li class="row">
          <span>
            {by.isDiskEncrypted ? "The disk is encrypted" : "The disk isn’t encrypted"}
            {by.isManaged && <small>This computer belongs to {by.name}.</small>}
          </span>
        </li>
        <li class="row">
          <span>
            {by.isClosed ? "Its memory is closed until it answers" : "Its memory is open"}
            {by.lastHeardUnix > 0 && (
              <small>
                Last word {longDay(by.lastHeardUnix * 1000)} at {timeOfDay(by.lastHeardUnix * 1000)}
              </small>
            )}
          </span>
          <button type="button" class="do waits" onClick={askAnew}>
            Ask now
          </button>
        </li>
      </ul>
      {problem.value && <p role="alert">{problem.value}</p>}
    </section>
  );
}
