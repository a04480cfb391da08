// A question with its answer: the places that come nearest, what was found of a time, or what a model wrote.
import { useSignal } from "@preact/signals";
import { useLayoutEffect, useRef } from "preact/hooks";
import { AnswerText } from "../parts/answer_text";
import { hasRoomBeside } from "../parts/beside";
import { longDay, longWeekday, shortDay } from "../parts/dates";
import { timeOfDay } from "../parts/durations";
import { sentenceWith } from "../parts/found_words";
import { plain, Quote } from "../parts/quote";
import { nameOf } from "../parts/sources";
import type { ChatCitation } from "../program_types";
import { type Exchange, stop, type Verdict } from "./conversation";
import { keepsNothing } from "./memory";
import { canPassOn, passOn } from "./pass_on";
import { openSource, source } from "./source";

const LONGEST_LARGE = 180; // characters that one still takes in at a glance

export function Answer({ isLast, ...exchange }: Exchange & { isLast: boolean }) {
  const { question, text, citations, isWriting, problem, shown } = exchange;
  const cited = shown?.layout === "text" ? citedIn(text, citations) : [];
  const places = citations.map((citation, index) => {
    const quote = shown?.quotes[index]?.text ?? "";
    return { citation, text: withoutName(quote, nameOf(citation)) };
  });
  const open = (index: number) => {
    const citation = citations.find((one) => one.citationIndex === index);
    if (citation) openSource(citation);
  };

  const section = useRef<HTMLElement>(null);
  const heightBefore = useRef(0);
  useLayoutEffect(() => {
    if (isLast && section.current) heightBefore.current = makeRoom(section.current, heightBefore.current);
  }, [isLast, isWriting, text]);
  useLayoutEffect(() => {
    if (!isLast || !hasRoomBeside()) return;
    if (cited.length > 0) open(cited[0].citationIndex);
    if (shown?.layout === "places") openPlace(places[0]);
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
        {(shown?.layout === "text" || shown?.layout === "places") && canPassOn() && (
          <button type="button" class="do waits" onClick={() => passOn(exchange)}>
            Pass on
          </button>
        )}
      </div>
      {shown?.layout === "nothing" && <Nothing lacksModel={shown.lacksModel} />}
      {shown?.layout === "times" && <Timeline entries={citations} />}
      {shown?.layout === "places" && (
        <Places {...{ places, warning: shown.text, verdict: exchange.verdict ?? null, isLast }} />
      )}
      {shown?.layout === "text" && (
        <div class={cited.length > 0 && shown.text.split("\n\n")[0].length <= LONGEST_LARGE ? "says" : undefined}>
          <AnswerText text={shown.text} onSource={open} />
        </div>
      )}
      {!shown && <AnswerText text={isWriting ? `${text} …` : text} onSource={open} />}
      {cited.length > 0 && (
        <ol>
          {cited.map((citation) => (
            <SourceRow key={citation.citationIndex} citation={citation} onOpen={open} />
          ))}
        </ol>
      )}
      {problem && <p role="alert">{problem}</p>}
    </section>
  );
}

interface Place {
  citation: ChatCitation;
  text: string;
}
/** A document often begins with its name, which stands above the quote already. */
const withoutName = (quote: string, name: string) =>
  quote.replace(/^(.*)\n\s*/, (line, words) => (plain(words).endsWith(name) ? "" : line));

/** Beside it, the sentence with most of the question's words is marked. */
function openPlace({ citation, text }: Place) {
  const words = [...text.matchAll(/<b>(.*?)<\/b>/g)].map(([, word]) => word.toLowerCase());
  openSource(citation, sentenceWith(plain(text), words) || plain(text));
}

interface PlacesProps {
  places: Place[];
  warning: string;
  verdict: Verdict;
  isLast: boolean;
}

/** What was found, as it stands there. Only a model that has read it says whether it answers. */
function Places({ places, warning, verdict, isLast }: PlacesProps) {
  const MOST_AT_ONCE = 3;
  const showsAll = useSignal(false);
  const shown = showsAll.value ? places : places.slice(0, MOST_AT_ONCE);
  const more = places.length - shown.length;
  const lacksModel = isLast && !verdict; // said once
  return (
    <>
      {warning && <p role="alert">{warning}</p>}
      {verdict === "doesn't answer" && (
        <>
          <p class="large">Nothing that you keep says so.</p>
          <p class="grey">These come nearest:</p>
        </>
      )}
      <ul class="found">
        {shown.map((place) => (
          <li key={place.citation.citationIndex}>
            <button type="button" class="row" onClick={() => openPlace(place)}>
              <span class="note">{shortDay(place.citation.timestampMs)}</span>
              <b>
                {source.value?.citation === place.citation ? (
                  <mark>{nameOf(place.citation)}</mark>
                ) : (
                  nameOf(place.citation)
                )}
              </b>
            </button>
            {place.text && <Quote sourceKind={place.citation.sourceKind} text={place.text} />}
          </li>
        ))}
      </ul>
      {(more > 0 || lacksModel) && (
        <p class="grey">
          {more > 0 && (
            <button
              type="button"
              class="do"
              onClick={() => {
                showsAll.value = true;
              }}
            >
              {more === 1 ? "One more place" : `${more} more places`}
            </button>
          )}
          {more > 0 && ". "}
          {lacksModel && (
            <>
              With{" "}
              <a class="do" href="#settings">
                a small model
              </a>{" "}
              that reads them, Vembra also says which one answers.
            </>
          )}
        </p>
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

function SourceRow({ citation, onOpen }: { citation: ChatCitation; onOpen: (index: number) => void }) {
  const { citationIndex, title, timestampMs } = citation;
  return (
    <li>
      <button type="button" class="row" onClick={() => onOpen(citationIndex)}>
        <span class="note">{citationIndex}</span>
        <span>{source.value?.citation === citation ? <mark>{title}</mark> : title}</span>
        <span class="grey">{longDay(timestampMs)}</span>
      </button>
    </li>
  );
}

/** Those that a model's answer points at, or else the best. */
function citedIn(text: string, citations: ChatCitation[]) {
  const MOST_WITHOUT_MARKS = 3;
  const marks = new Set([...text.matchAll(/\[([\d, ]+)\]/g)].flatMap(([, numbers]) => numbers.split(",").map(Number)));
  const cited = citations.filter(({ citationIndex }) => marks.has(citationIndex));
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

function Nothing({ lacksModel }: { lacksModel: boolean }) {
  if (keepsNothing.value) return <NothingKept />;
  return (
    <>
      <p>Nothing that you keep has these words.</p>
      {lacksModel && (
        <div class="row">
          <span class="grey">A language model may know it.</span>
          <a class="do" href="#settings">
            Choose one
          </a>
        </div>
      )}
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
