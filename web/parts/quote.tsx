import { readable } from "./passages";
import type { Found } from "./sources";

/** What stands in a source, with the words that were looked for. */
export function Quote({ citation, text }: Found) {
  const parts = readable(text, citation.sourceKind).split(/<\/?b>/);
  return (
    <p class={`kept ${citation.sourceKind.toLowerCase()}`}>
      {parts.map((part, index) => (index % 2 ? <b key={index}>{part}</b> : part))}
    </p>
  );
}

export const plain = (text: string) => text.replace(/<\/?b>/g, "");
