// A question with its answer: the sentence that says it, what was found of a time, what a model wrote, or that nothing
// says so.
import { useLayoutEffect, useRef } from "preact/hooks";
import { AnswerText } from "../parts/answer_text";
import { longDay, longWeekday, shortDay } from "../parts/dates";
import { timeOfDay } from "../parts/durations";
import { asSentence, nameOf } from "../parts/sources";
import type { ChatCitation, ShownAnswer } from "../program_types";
import { type Exchange, stop } from "./conversation";
import { keepsNothing } from "./memory";
import { openSource, source } from "./source";

const LONGEST_LARGE = 180; // characters that one still takes in at a glance

export function Answer({ isLast, ...exchange }: Exchange & { isLast: boolean }) {
  const { question, text, citations, isWriting, problem, shown, nearest } = exchange;
  const cited = shown ? sourcesOf(shown, citations) : [];
  const open = (index: number) => {
    const citation = citations.find((one) => one.citationIndex === index);
    const quote = shown?.quotes.find((one) => one.citationIndex === index);
    if (citation) openSource(citation, shown?.layout === "text" ? "" : quote?.text);
  };

  const section = useRef<HTMLElement>(null);
  const heightBefore = useRef(0);
  useLayoutEffect(() => {
    if (isLast && section.current) heightBefore.current = makeRoom(section.current, heightBefore.current);
  }, [isLast, isWriting, text]);
  useLayoutEffect(() => {
    if (isLast && shown?.layout !== "times" && cited.length > 0) open(cited[0].citationIndex);
  }, [isLast, isWriting]);

  return (
    <section class="answer" aria-live="polite" aria-busy={isWriting} ref={section}>
      <div class="row">
        <h2>
          <b>{question}</b>
        </h2>
        {isWriting && (
          <button type="button" class="do" onClick={stop}>
            Stop
          </button>
        )}
      </div>
      {nearest ? (
        <Nothing nearest={nearest} lacksModel={!!shown?.lacksModel} />
      ) : shown ? (
        <Complete {...shown} cited={cited} onOpen={open} />
      ) : (
        <AnswerText text={isWriting ? `${text} …` : text} onSource={open} />
      )}
      {problem && <p role="alert">{problem}</p>}
    </section>
  );
}

function Complete(answer: ShownAnswer & { cited: ChatCitation[]; onOpen: (index: number) => void }) {
  const { layout, text, quotes, cited, onOpen } = answer;
  if (layout === "times") return <Timeline entries={cited} />;
  const saidOf = ({ citationIndex }: ChatCitation) =>
    quotes.find((quote) => quote.citationIndex === citationIndex)?.text;
  return (
    <>
      {layout === "sentence" && (
        <p class={quotes[0].text.length > LONGEST_LARGE ? undefined : "large"}>
          {asSentence(quotes[0].text, cited[0].snippet)}
          <sup>{quotes[0].citationIndex}</sup>
        </p>
      )}
      {text && <AnswerText text={text} onSource={onOpen} />}
      {layout === "text" &&
        quotes.map((quote) => (
          <blockquote key={quote.citationIndex} class="row">
            <span class="note">{quote.citationIndex}</span>
            <AnswerText text={quote.text} />
          </blockquote>
        ))}
      {cited.length > 0 && (
        <ol>
          {cited.map((citation) => (
            <SourceRow
              key={citation.citationIndex}
              citation={citation}
              said={layout === "list" ? saidOf(citation) : undefined}
              onOpen={onOpen}
            />
          ))}
        </ol>
      )}
    </>
  );
}

/**
 * The newest question goes up until its answer has room, and stays there. Nothing moves for a reader who has scrolled
 * away. Gives the height that the next call needs.
 */
function makeRoom(answer: HTMLElement, heightBefore: number) {
  const FEW_LINES = 60; // pixels
  const place = answer.parentElement as HTMLElement;
  const isAtEnd = heightBefore - place.clientHeight - place.scrollTop < FEW_LINES;
  const hasRoom = answer.offsetTop > place.scrollTop;
  if (hasRoom && (heightBefore === 0 || isAtEnd)) answer.scrollIntoView({ block: "start" });
  return place.scrollHeight;
}

function SourceRow(row: { citation: ChatCitation; said?: string; onOpen: (index: number) => void }) {
  const { citation, said, onOpen } = row;
  const { citationIndex, title, timestampMs } = citation;
  return (
    <li>
      <button type="button" class="row" onClick={() => onOpen(citationIndex)}>
        <span class="note">{citationIndex}</span>
        <span>{source.value?.citation === citation ? <mark>{title}</mark> : title}</span>
        {said ? <small>{asSentence(said, citation.snippet)}</small> : <span class="grey">{longDay(timestampMs)}</span>}
      </button>
    </li>
  );
}

/** Those that the answer quotes or points at, or else the best. A search finds more than what answers. */
function sourcesOf({ layout, text, quotes }: ShownAnswer, citations: ChatCitation[]) {
  const MOST_WITHOUT_MARKS = 3;
  if (layout === "nothing") return [];
  const cited = citations.filter(({ citationIndex }) =>
    quotes.length > 0
      ? quotes.some((quote) => quote.citationIndex === citationIndex)
      : text.includes(`[${citationIndex}]`),
  );
  return cited.length > 0 ? cited : citations.slice(0, MOST_WITHOUT_MARKS);
}

export const NothingKept = () => (
  <>
    <p class="large">Nothing is kept yet.</p>
    <div class="row">
      <span class="grey">Answers come from documents that you open, or add.</span>
      <a class="do" href="#memory">
        Add documents
      </a>
    </div>
  </>
);

function Nothing({ nearest, lacksModel }: { nearest: ChatCitation[]; lacksModel: boolean }) {
  if (keepsNothing.value) return <NothingKept />;
  return (
    <>
      <p class="large">Nothing that you keep clearly says so.</p>
      {nearest.length > 0 && <p class="grey">These come nearest:</p>}
      {nearest.length === 0 && lacksModel && (
        <div class="row">
          <span class="grey">A language model may know it.</span>
          <a class="do" href="#settings">
            Choose one
          </a>
        </div>
      )}
      <ul>
        {nearest.map((citation) => (
          <li key={citation.citationIndex}>
            <button type="button" class="row" onClick={() => openSource(citation)}>
              <span class="note">{shortDay(citation.timestampMs)}</span>
              <span>
                {asSentence(citation.snippet)}
                {citation.title !== citation.snippet && <small>{citation.title}</small>}
              </span>
            </button>
          </li>
        ))}
      </ul>
    </>
  );
}

function Timeline({ entries }: { entries: ChatCitation[] }) {
  const dayOf = ({ timestampMs }: ChatCitation) => new Date(timestampMs).toDateString();
  // Documents that were only added would hide what was done.
  const windows = entries.filter(({ artifactId }) => !artifactId);
  const shown = windows.length > 0 ? windows : entries;
  const days = [...new Set(shown.map(dayOf))];
  const inOrder = shown.toSorted((a, b) => a.timestampMs - b.timestampMs);
  return (
    <div class="groups">
      {days.map((day) => (
        <div key={day}>
          <h3 class={days.length === 1 ? "large" : "row grey"}>{longWeekday(new Date(day))}</h3>
          <ul>
            {inOrder
              .filter((entry) => dayOf(entry) === day)
              .map((entry) => (
                <li key={entry.citationIndex} class="row">
                  <span class="note">{timeOfDay(entry.timestampMs)}</span>
                  <span>{nameOf(entry)}</span>
                </li>
              ))}
          </ul>
        </div>
      ))}
    </div>
  );
}
