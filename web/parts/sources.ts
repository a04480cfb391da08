// What was found, as people would call it.
import { call } from "../program";
import type { ChatCitation } from "../program_types";
import { withoutProgram } from "./titles";

export interface Found {
  citation: ChatCitation;
  text: string; // what stands there, the question's words between <b> and </b>
}

/** What comes nearest to a question, the nearest first. */
export async function search(question: string, limit: number): Promise<Found[]> {
  const { citations, quotes } = await call("answer_quickly", { question, limit });
  return citations.map((citation, index) => ({ citation, text: quotes[index].text }));
}

/** A window's title begins with the name of its program, and time at one thing ends with its minutes. */
export function nameOf({ title, sourceKind }: ChatCitation) {
  const [program, ...rest] = title.split(" - ");
  if (sourceKind === "Session" && rest.length > 0) return withoutProgram(rest.join(" - "), program);
  return title.replace(/^Focus Episode: (.*) \((\d+)m\)$/, "$1, $2\u00a0min");
}
