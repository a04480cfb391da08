import type { ChatCitation } from "../program_types";
import { readable } from "./passages";

/** What stands in a source. The words that were looked for are between <b> and </b>. */
export function Quote({ sourceKind, text }: { sourceKind: ChatCitation["sourceKind"]; text: string }) {
  const parts = readable(text, sourceKind).split(/<\/?b>/);
  return (
    <p class={`kept ${sourceKind.toLowerCase()}`}>
      {parts.map((part, index) => (index % 2 ? <b key={index}>{part}</b> : part))}
    </p>
  );
}

export const plain = (text: string) => text.replace(/<\/?b>/g, "");
