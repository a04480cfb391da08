// What the window shows: the place, kept in the address so that it survives a reload.
import { signal } from "@preact/signals";
import { call, listen, windowName } from "./program";
import type { VembraNavigationPayload } from "./program_types";

export type Place = "ask" | "today" | "meetings" | "memory" | "projects" | "shield" | "settings";

export const place = signal((location.hash.slice(1) || "ask") as Place);
/** Who opens a place goes on by typing. */
export const focusPlace = () => document.querySelector<HTMLElement>("main [autofocus]")?.focus();

/** Does it now, and again when the user comes back from another window or has forgotten something. */
export function keepFresh(look: () => void) {
  look();
  addEventListener("focus", look);
  addEventListener("forgotten", look);
}

addEventListener("hashchange", () => {
  place.value = location.hash.slice(1) as Place;
});

// Links from outside name places in words of their own.
const PLACES_OF_LINKS: Record<string, Place> = {
  chat: "ask",
  timeline: "today",
  activity: "today",
  workstream: "today",
  documents: "memory",
  decisions: "memory",
  decision: "memory",
  knowledge: "memory",
  meeting: "meetings",
  project: "projects",
  projects: "projects",
  shield: "shield",
  compliance: "shield",
  settings: "settings",
};

/** A meeting that a link or an answer leads to. */
export const wantedMeeting = signal("");

function follow({ route, title, meetingId }: VembraNavigationPayload) {
  if (meetingId) wantedMeeting.value = meetingId;
  const named = PLACES_OF_LINKS[route === "tab" ? (title ?? "") : route];
  if (named) location.hash = named;
}

if (windowName === "main") {
  listen("vembra://navigate", follow);
  call("take_pending_deep_links").then((waiting) => waiting.forEach(follow));
}
