import { readable } from "./passages";

/** A text in which the words that were looked for stand out. */
export function FoundWords({ text, words }: { text: string; words: string[] }) {
  if (words.length === 0) return <>{text}</>;
  const escaped = words.map((word) => word.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"));
  // Split at a group: what was found stands at the odd places.
  const parts = text.split(new RegExp(`(${escaped.join("|")})`, "gi"));
  return <>{parts.map((part, index) => (index % 2 ? <b key={index}>{part}</b> : part))}</>;
}

export const wordsOf = (text: string) => text.toLowerCase().split(/\s+/).filter(Boolean);

const SENTENCES = new Intl.Segmenter(undefined, { granularity: "sentence" });

/** The sentence that has most of the words, or nothing where none has any. */
export function sentenceWith(text: string, words: string[]) {
  const count = (sentence: string) => words.filter((word) => sentence.toLowerCase().includes(word)).length;
  const sentences = [...SENTENCES.segment(readable(text))].map(({ segment }) => segment.trim());
  return sentences.reduce((best, one) => (count(one) > count(best) ? one : best), "");
}
