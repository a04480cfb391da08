// What was found, as people would call it.
import { call } from "../program";
import type { ChatCitation } from "../program_types";
import { withoutProgram } from "./titles";

/** What comes nearest to a question, the nearest first, and of each the part that does. */
export const search = (question: string, limit: number) => call("answer_quickly", { question, limit });

/** A window's title begins with the name of its program, and time at one thing ends with its minutes. */
export function nameOf({ title, sourceKind }: ChatCitation) {
  const [program, ...rest] = title.split(" - ");
  if (sourceKind === "Session" && rest.length > 0) return withoutProgram(rest.join(" - "), program);
  return title.replace(/^Focus Episode: (.*) \((\d+)m\)$/, "$1, $2\u00a0min");
}
