/** A text in which the words that were looked for stand out. */
export function FoundWords({ text, words }: { text: string; words: string[] }) {
  if (words.length === 0) return <>{text}</>;
  const escaped = words.map((word) => word.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"));
  // Split at a group: what was found stands at the odd places.
  const parts = text.split(new RegExp(`(${escaped.join("|")})`, "gi"));
  return <>{parts.map((part, index) => (index % 2 ? <b key={index}>{part}</b> : part))}</>;
}

export const wordsOf = (text: string) => text.toLowerCase().split(/\s+/).filter(Boolean);
