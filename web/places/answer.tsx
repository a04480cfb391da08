// A question with its answer: the sentence that says it, what was found of a time, what a model wrote, or that nothing
// says so.
import { useLayoutEffect, useRef } from "preact/hooks";
import { AnswerText } from "../parts/answer_text";
import { longDay, longWeekday, shortDay } from "../parts/dates";
import { timeOfDay } from "../parts/durations";
import { listIn, listsTime, withoutRemarks, writtenSoFar } from "../parts/put_together";
import { asSentence, nameOf } from "../parts/sources";
import type { ChatCitation } from "../program_types";
import { type Exchange, stop } from "./conversation";
import { keepsNothing } from "./memory";
import { openSource, source } from "./source";

const LONGEST_LARGE = 180; // characters that one still takes in at a glance

export function Answer({ isLast, ...exchange }: Exchange & { isLast: boolean }) {
  const { question, text, citations, isWriting, problem, keySentence, nearest } = exchange;
  const cited = sourcesOf(exchange);
  const isTimeline = !isWriting && listsTime(text);
  const listed = isWriting ? null : listIn(text, citations);
  const sources = isTimeline || listed ? [] : cited;
  const open = (index: number) => {
    const citation = citations.find((one) => one.citationIndex === index);
    if (citation) openSource(citation, index === keySentence?.citationIndex ? keySentence.text : "");
  };

  const section = useRef<HTMLElement>(null);
  const heightBefore = useRef(0);
  useLayoutEffect(() => {
    if (isLast && section.current) heightBefore.current = makeRoom(section.current, heightBefore.current);
  }, [isLast, isWriting, text]);
  useLayoutEffect(() => {
    if (isLast && !isTimeline && cited.length > 0) open(cited[0].citationIndex);
  }, [isLast, isWriting]);

  return (
    <section class="answer" aria-busy={isWriting} ref={section}>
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
        <Nothing nearest={nearest} lacksModel={text.includes("Settings → AI")} />
      ) : keySentence ? (
        <p class={keySentence.text.length > LONGEST_LARGE ? undefined : "large"}>
          {asSentence(
            keySentence.text,
            citations.find(({ citationIndex }) => citationIndex === keySentence.citationIndex)?.snippet,
          )}
          <sup>{keySentence.citationIndex}</sup>
        </p>
      ) : isTimeline ? (
        <Timeline entries={cited} />
      ) : listed ? (
        <ol>
          {cited
            .filter(({ citationIndex }) => listed.has(citationIndex))
            .map((citation) => (
              <SourceRow
                key={citation.citationIndex}
                citation={citation}
                said={listed.get(citation.citationIndex)}
                onOpen={open}
              />
            ))}
        </ol>
      ) : (
        <AnswerText text={isWriting ? writtenSoFar(text) : withoutRemarks(text)} onSource={open} />
      )}
      {problem && <p role="alert">{problem}</p>}
      {sources.length > 0 && (
        <ol>
          {sources.map((citation) => (
            <SourceRow key={citation.citationIndex} citation={citation} onOpen={open} />
          ))}
        </ol>
      )}
    </section>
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
        {said ? <small>{asSentence(said)}</small> : <span class="grey">{longDay(timestampMs)}</span>}
      </button>
    </li>
  );
}

/** Those that the answer points at, or else the best. A search finds more than what answers. */
function sourcesOf({ text, citations, isWriting, nearest, keySentence }: Exchange) {
  const MOST_WITHOUT_MARKS = 3;
  if (isWriting || nearest) return [];
  if (keySentence) return citations.filter(({ citationIndex }) => citationIndex === keySentence.citationIndex);
  const said = listsTime(text) ? text : withoutRemarks(text);
  const cited = citations.filter(({ citationIndex }) => said.includes(`[${citationIndex}]`));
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
