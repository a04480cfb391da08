// What the window shows: the place, kept in the address so that it survives a reload.
import { signal } from "@preact/signals";
import { windowName } from "./program";

export type Place = "ask" | "today" | "meetings" | "memory" | "projects" | "shield" | "settings";

export const place = signal((location.hash.slice(1) || "ask") as Place);
/** Who opens a place goes on by typing. */
export const focusPlace = () => document.querySelector<HTMLElement>("main [autofocus]")?.focus();

/**
 * Does it now, and again when the user comes back from another window or has forgotten something. The small windows show
 * no places.
 */
export function keepFresh(look: () => void) {
  if (windowName !== "main") return;
  look();
  addEventListener("focus", look);
  addEventListener("forgotten", look);
}

addEventListener("hashchange", () => {
  place.value = location.hash.slice(1) as Place;
});

/** A meeting that a link or an answer leads to. */
export const wantedMeeting = signal("");
