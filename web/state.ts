// What the window shows: the place, kept in the address so that it survives a reload.
import { signal } from "@preact/signals";

export type Place = "ask" | "today" | "memory" | "projects" | "shield" | "settings";

export const place = signal((location.hash.slice(1) || "ask") as Place);
addEventListener("hashchange", () => {
  place.value = location.hash.slice(1) as Place;
});
