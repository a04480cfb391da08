// Links from outside, "vembra:…", open what they name. They name places in words of their own.
import { offerKeys } from "./places/handed_keys";
import { openDecision } from "./places/memory";
import { openProject } from "./places/projects";
import { call, listen } from "./program";
import type { VembraNavigationPayload } from "./program_types";
import { type Place, wantedMeeting } from "./state";

const PLACES: Record<string, Place> = {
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
  "import-byok": "settings",
};

function follow({ route, title, decisionId, meetingId, projectName }: VembraNavigationPayload) {
  if (meetingId) wantedMeeting.value = meetingId;
  const place = PLACES[route === "tab" ? (title ?? "") : route];
  if (place) location.hash = place;
  if (decisionId) openDecision(decisionId);
  if (route === "project" && projectName) openProject(projectName);
  if (route === "import-byok" && title) offerKeys(title);
}

export async function followLinks() {
  listen("vembra://navigate", follow);
  for (const link of await call("take_pending_deep_links")) follow(link);
}
