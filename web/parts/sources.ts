// What was found, as people would call it.
import { call } from "../program";
import type { ChatCitation } from "../program_types";
import { withoutProgram } from "./titles";

export interface Found {
  sentence: string;
  citation: ChatCitation;
}

/** All that was found for a question, whether it answers, and the sentence that does if a single one can. */
export async function search(question: string, limit: number) {
  const { citations, isAnswered, sentence } = await call("answer_quickly", { question, limit });
  const citation = citations.find(({ citationIndex }) => citationIndex === sentence?.citationIndex);
  const answer: Found | null = sentence && citation ? { sentence: sentence.text, citation } : null;
  return { citations, isAnswered, answer };
}

/** A window's title begins with the name of its program, and time at one thing ends with its minutes. */
export function nameOf({ title, sourceKind }: ChatCitation) {
  const [program, ...rest] = title.split(" - ");
  if (sourceKind === "Session" && rest.length > 0) return withoutProgram(rest.join(" - "), program);
  return title.replace(/^Focus Episode: (.*) \((\d+)m\)$/, "$1, $2\u00a0min");
}

/** A row of a table, or a line of a list, as a sentence. The passage that it stands in names the columns. */
export function asSentence(text: string, passage = "") {
  const line = text.replace(/^(#+|[-*•]) /, "").replace(/^\| | \|$/g, "");
  const separator = line.includes(" | ") ? " | " : ",";
  const cells = line.split(separator);
  const names = passage.split("\n")[0].split(separator);
  if (cells.length < 3 || cells.length !== names.length || line.includes('"')) return line.replaceAll(" | ", ", ");
  const others = cells.slice(1).map((cell, index) => cell && `${names[index + 1]} ${cell}`);
  return `${cells[0]}: ${others.filter(Boolean).join(", ")}`;
}
