// The document that an answer rests on, at the right, with the quote marked.
import { signal } from "@preact/signals";
import { useLayoutEffect } from "preact/hooks";
import { AnswerText } from "../parts/answer_text";
import { Beside, hasRoomBeside } from "../parts/beside";
import { longWeekday } from "../parts/dates";
import { timeOfDay } from "../parts/durations";
import { OpenButton } from "../parts/open_button";
import { passagesOf, readable } from "../parts/passages";
import { nameOf } from "../parts/sources";
import type { ChatCitation, DocumentChunkV2 } from "../program_types";
import { wantedMeeting } from "../state";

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

/** Finds the lines of a quote, whose breaks may have become blanks. A short one stands in other places, too. */
function patternOf(quote: string) {
  const SHORT = 12;
  const lines = quote.split("\n").filter((line) => line.trim().length > SHORT);
  const patterns = (lines.length > 0 ? lines : [quote])
    .map((line) => line.trim().split(/\s+/))
    .map((words) => words.map((word) => word.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&")).join("\\s+"));
  return quote.trim() ? new RegExp(patterns.join("|"), "g") : null;
}

export async function openSource(citation: ChatCitation, quote = citation.snippet) {
  const opened = ++lastOpened;
  const kind = citation.sourceKind;
  const marked = patternOf(readable(quote, kind));
  const all = citation.artifactId ? await passagesOf(citation.artifactId) : [];
  if (opened !== lastOpened) return; // another was opened meanwhile
  const at = all.findIndex(
    (chunk) => chunk.chunkId === citation.chunkId || (marked && readable(chunk.rawText, kind).search(marked) >= 0),
  );
  source.value = { citation, chunks: all.slice(Math.max(0, at - 1), at + 3), marked };
}

export function Source({ citation, chunks, marked }: OpenedSource) {
  useLayoutEffect(() => {
    document.querySelector("aside mark")?.scrollIntoView({ block: "center" });
  }, [citation]);
  const isSession = citation.sourceKind === "Session";
  const isMeeting = citation.sourceKind === "Meeting";
  const verbs = isMeeting ? (
    <button type="button" class="do" onClick={() => openMeeting(citation)}>
      Open
    </button>
  ) : (
    <OpenButton target={citation.filePathOrUrl} />
  );
  return (
    <Beside name={nameOf(citation)} verbs={verbs} onClose={hasRoomBeside() ? undefined : closeSource}>
      {isMeeting && <SaidInMeeting {...citation} />}
      {chunks.length === 0 &&
        !isMeeting &&
        (isSession ? <p>{whenAndWhere(citation)}</p> : <AnswerText text={citation.snippet} />)}
      {chunks.map((chunk) => (
        <p key={chunk.chunkId} class={`kept ${citation.sourceKind.toLowerCase()}`}>
          {chunk.pageNumber !== null && <span class="note">p.&nbsp;{chunk.pageNumber}</span>}
          <Marked text={readable(chunk.rawText, citation.sourceKind)} marked={marked} />
        </p>
      ))}
    </Beside>
  );
}

function openMeeting({ filePathOrUrl }: ChatCitation) {
  wantedMeeting.value = ""; // also when it is the one from before
  wantedMeeting.value = filePathOrUrl.slice(filePathOrUrl.lastIndexOf("/") + 1);
}

/** The note in the margin is the minute of the meeting. */
const SaidInMeeting = ({ snippet, timestampMs, locatorLabel }: ChatCitation) => (
  <>
    <p class="grey">{longWeekday(new Date(timestampMs))}</p>
    <p>
      <span class="note">{locatorLabel?.split(" @ ").at(-1)}</span>
      <mark>{snippet}</mark>
    </p>
  </>
);

function whenAndWhere({ title, timestampMs }: ChatCitation) {
  const [program] = title.split(" - ");
  return `${longWeekday(new Date(timestampMs))} at ${timeOfDay(timestampMs)} in ${program}`;
}

function Marked({ text, marked }: { text: string; marked: RegExp | null }) {
  const found = marked ? [...text.matchAll(marked)] : [];
  const last = found.at(-1);
  if (!last) return <>{text}</>;
  const end = last.index + last[0].length;
  return (
    <>
      {text.slice(0, found[0].index)}
      <mark>{text.slice(found[0].index, end)}</mark>
      {text.slice(end)}
    </>
  );
}
