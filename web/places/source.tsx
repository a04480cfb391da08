// The document that an answer rests on, at the right, with the sentence marked.
import { signal } from "@preact/signals";
import { useLayoutEffect, useRef } from "preact/hooks";
import { AnswerText } from "../parts/answer_text";
import { longWeekday } from "../parts/dates";
import { timeOfDay } from "../parts/durations";
import { OpenButton } from "../parts/open_button";
import { passagesOf, readable } from "../parts/passages";
import { nameOf } from "../parts/sources";
import type { ChatCitation, DocumentChunkV2 } from "../program_types";

interface OpenedSource {
  citation: ChatCitation;
  chunks: DocumentChunkV2[];
  marked: RegExp | null;
}
export const source = signal<OpenedSource | null>(null);
let lastOpened = 0;

export function closeSource() {
  lastOpened++;
  source.value = null;
}

/** Finds a sentence whose line breaks may have become blanks. */
function patternOf(sentence: string) {
  const words = sentence.trim().split(/\s+/).filter(Boolean);
  if (words.length === 0) return null;
  return new RegExp(words.map((word) => word.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&")).join("\\s+"));
}

export async function openSource(citation: ChatCitation, sentence = citation.snippet) {
  const opened = ++lastOpened;
  const marked = patternOf(readable(sentence, citation.sourceKind));
  const all = citation.artifactId ? await passagesOf(citation.artifactId) : [];
  if (opened !== lastOpened) return; // another was opened meanwhile
  const at = all.findIndex(
    (chunk) => chunk.chunkId === citation.chunkId || marked?.test(readable(chunk.rawText, citation.sourceKind)),
  );
  source.value = { citation, chunks: all.slice(Math.max(0, at - 1), at + 3), marked };
}

export function Source({ citation, chunks, marked }: OpenedSource) {
  const aside = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    aside.current?.querySelector("mark")?.scrollIntoView({ block: "center" });
  }, [citation]);
  const isSession = citation.sourceKind === "Session";
  return (
    <aside ref={aside} aria-label={citation.title}>
      <div class="row">
        <h2>
          <b>{nameOf(citation)}</b>
        </h2>
        <OpenButton target={citation.filePathOrUrl} />
      </div>
      {chunks.length === 0 && (isSession ? <p>{whenAndWhere(citation)}</p> : <AnswerText text={citation.snippet} />)}
      {chunks.map((chunk) => (
        <p key={chunk.chunkId} class={`kept ${citation.sourceKind.toLowerCase()}`}>
          {chunk.pageNumber !== null && <span class="note">p.&nbsp;{chunk.pageNumber}</span>}
          <Marked text={readable(chunk.rawText, citation.sourceKind)} marked={marked} />
        </p>
      ))}
    </aside>
  );
}

function whenAndWhere({ title, timestampMs }: ChatCitation) {
  const [program] = title.split(" - ");
  return `${longWeekday(new Date(timestampMs))} at ${timeOfDay(timestampMs)} in ${program}`;
}

function Marked({ text, marked }: { text: string; marked: RegExp | null }) {
  const found = marked?.exec(text);
  if (!found) return <>{text}</>;
  return (
    <>
      {text.slice(0, found.index)}
      <mark>{found[0]}</mark>
      {text.slice(found.index + found[0].length)}
    </>
  );
}
