// Without a model, an answer is put together from what was found, with remarks on how that was done. The page shows the
// same without them. What a model wrote is left as it is.
import type { ChatCitation } from "../program_types";

const isPutTogether = (text: string) => /^\[⚡ /m.test(text);

export const saysNothing = (text: string) =>
  /^(I could not find |### (💡 General Assistant|💡 Local Neural Engine|🔍 No Relevant Evidence))/.test(text);

/** What a model has written so far. Other answers come at once, and are shown when all is known about them. */
export const writtenSoFar = (text: string) => (isPutTogether(text) || saysNothing(text) ? "…" : `${text} …`);

export const withoutRemarks = (text: string) =>
  (isPutTogether(text) ? withoutFrame(text) : text)
    .replace(/^\*(Answers come in whole sentences once|Permanently stored in) .*\*$/m, "")
    .replace(/^(#+ |\*\*)\p{Extended_Pictographic}\uFE0F? /gmu, "$1");

/** The sources stand beneath the answer, so that it needn't name them, too. */
const withoutFrame = (text: string) =>
  text
    .replace(/^\[⚡ .*\]\n\n/m, "")
    .replace(/^### Grounded Synthesis for "[\s\S]*?"\n\n/, "")
    .replace(/^#### ⏱️ [\s\S]*?(?=^---)/m, "") // when the documents were open
    .replace(/^#### .*\n\n/gm, "")
    .replace(/^\*\*\[(\d+)\] .*\*\*.*\n\n((?:> .*\n)*> .*)/gm, "$2 [$1]")
    .replace(/^\*Source file:\* `.*`\n\n?/gm, "")
    .replace(/^---\n\*Grounded offline synthesis .*\*\n*/m, "")
    .replace("| Ref | Source | Locator | Key Evidence |\n| :--- | :--- | :--- | :--- |", "| | |\n| --- | --- |")
    .replace(/^\| (\[\d+\]) \| (\*\*.*?\*\*) \| (?:[^|\\]|\\.)*\| (.*) \|$/gm, "| $2 | $3 $1 |")
    .replace(/^\*\*Key Takeaways:\*\*\n(- .*\n)*/m, "") // the same again, at greater length
    .replace(/^> (.*)\n\n(?=> )/, (quote, said, at, all) => (all.indexOf(said, at + quote.length) < 0 ? quote : ""))
    .replaceAll(" <[REDACTED_EMAIL]>", "");

/** Whether an answer tells when something was done, and nothing else. */
export const listsTime = (text: string) =>
  isPutTogether(text) && [...text.matchAll(/^#### (.*)$/gm)].map(([, heading]) => heading).join() === TIMELINE;
const TIMELINE = "⏱️ Recorded Activity Timeline";

/** What an answer says of each source, by its number, where it has a line for each. */
export function listIn(text: string, citations: ChatCitation[]) {
  if (!isPutTogether(text) || listsTime(text)) return null;
  const answer = withoutRemarks(text);
  if (answer.startsWith("### Recorded Decisions"))
    return new Map(citations.map(({ citationIndex, snippet }) => [citationIndex, snippet.replaceAll("**", "")]));
  const places = [...answer.matchAll(/^- \*\*\[(\d+)\] .*\*\*:\n {2}`(.*)`$/gm)]; // "where is it"
  if (places.length > 0) return new Map(places.map(([, index, place]) => [Number(index), place]));
  const lines = answer.split("\n").filter(Boolean);
  const entries = lines.map((line) => /^- \*\*\[(\d+)\] .*?:\*\* (.*)/.exec(line));
  if (lines.length === 0 || entries.includes(null)) return null;
  return new Map(entries.map((entry) => [Number(entry?.[1]), entry?.[2] ?? ""]));
}
