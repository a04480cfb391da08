// A question, its answer, and the source beside it with the sentence marked.
import { signal } from "@preact/signals";
import { useLayoutEffect, useRef } from "preact/hooks";
import { AnswerText } from "../parts/answer_text";
import { longDay, shortDay } from "../parts/dates";
import { OpenButton } from "../parts/open_button";
import { passagesOf } from "../parts/passages";
import type { ChatCitation, ChatThreadDe as ChatThread, DocumentChunkV2 } from "../program_types";
import {
  ask,
  type Exchange,
  exchanges,
  isWriting,
  loadThreads,
  open,
  openThread,
  remove,
  stop,
  threads,
} from "./conversation";

const typed = signal("");
const showsEarlier = signal(false);
const source = signal<{ citation: ChatCitation; chunks: DocumentChunkV2[]; marked: string } | null>(null);

let lastOpened = 0;

openThread.subscribe(() => {
  lastOpened++;
  source.value = null; // it belonged to another conversation
});
loadThreads();

export async function openSource(citation: ChatCitation, marked = citation.snippet) {
  const opened = ++lastOpened;
  const all = citation.artifactId ? await passagesOf(citation.artifactId) : [];
  if (opened !== lastOpened) return; // another was opened meanwhile
  const at = all.findIndex((chunk) => chunk.chunkId === citation.chunkId || chunk.rawText.includes(marked));
  source.value = { citation, chunks: all.slice(Math.max(0, at - 1), at + 3), marked };
}

export function Ask() {
  return (
    <>
      <main>
        {exchanges.value.map((exchange, index) => (
          <Answer key={index} {...exchange} />
        ))}
        <form
          class="ask"
          onSubmit={(event) => {
            event.preventDefault();
            const question = typed.value.trim();
            if (!question || isWriting.value) return;
            typed.value = "";
            source.value = null;
            ask(question);
          }}
        >
          <input
            class="write"
            autofocus
            placeholder="Ask"
            aria-label="Ask"
            value={typed.value}
            onInput={(event) => {
              typed.value = event.currentTarget.value;
            }}
            onKeyDown={(event) => {
              if (event.key === "Escape") stop();
            }}
          />
        </form>
      </main>
      {source.value && <Source {...source.value} />}
    </>
  );
}

/** Earlier conversations, beneath the places. */
export function Conversations() {
  const shown = showsEarlier.value ? threads.value : threads.value.slice(0, 5);
  if (threads.value.length === 0) return null;
  return (
    <section class="wide">
      <button type="button" class="do" onClick={() => open(null)}>
        New
      </button>
      {shown.map((thread) => (
        <Conversation key={thread.id} thread={thread} />
      ))}
      {threads.value.length > shown.length && (
        <button
          type="button"
          class="do"
          onClick={() => {
            showsEarlier.value = true;
          }}
        >
          Earlier
        </button>
      )}
    </section>
  );
}

function Conversation({ thread }: { thread: ChatThread }) {
  const isOpen = openThread.value?.id === thread.id;
  return (
    <button
      type="button"
      title={thread.title}
      aria-current={isOpen ? "page" : undefined}
      onClick={() => open(thread)}
      onKeyDown={(event) => {
        if (event.key === "Delete") remove(thread);
      }}
    >
      {thread.title}
    </button>
  );
}

function Answer(exchange: Exchange) {
  const { question, text, citations, isWriting, problem, keySentence, nearest } = exchange;
  const cited = (index: number) => citations.find((citation) => citation.citationIndex === index);
  const openCited = (index: number) => {
    const citation = cited(index);
    if (citation) openSource(citation, index === keySentence?.citationIndex ? keySentence.text : undefined);
  };
  return (
    <section class="answer" aria-busy={isWriting}>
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
      {keySentence ? (
        <p class="large">
          {keySentence.text}
          <sup>{keySentence.citationIndex}</sup>
        </p>
      ) : nearest?.length ? (
        <Nearest citations={nearest} />
      ) : (
        <AnswerText text={isWriting ? `${text} …` : withoutRemarks(text)} onSource={openCited} />
      )}
      {problem && <p role="alert">{problem}</p>}
      {!isWriting && citations.length > 0 && (
        <ol>
          {(keySentence ? oncePerDocument(citations) : citations).map((citation) => (
            <li key={citation.citationIndex}>
              <button type="button" class="row" onClick={() => openCited(citation.citationIndex)}>
                <span class="note">{citation.citationIndex}</span>
                <span>{source.value?.citation === citation ? <mark>{citation.title}</mark> : citation.title}</span>
                <span class="grey">{longDay(citation.timestampMs)}</span>
              </button>
            </li>
          ))}
        </ol>
      )}
    </section>
  );
}

/** An answer without a model also says how it was made, and where its sources lie, which stand beneath it. */
const withoutRemarks = (text: string) =>
  text
    .replace(/^\[⚡ .*\]\n\n/, "")
    .replace(/^### Grounded Synthesis for "[\s\S]*?"\n\n(#### .*\n\n)?/, "")
    .replace(/^\*Source file:\* `.*`\n\n?/gm, "")
    .replace(/^---\n\*Grounded offline synthesis .*\*\n*/m, "");

function Nearest({ citations }: { citations: ChatCitation[] }) {
  return (
    <>
      <p class="large">Nothing that you keep says so.</p>
      <p class="grey">These come nearest:</p>
      <ul>
        {citations.map((citation) => (
          <li key={citation.citationIndex}>
            <button type="button" class="row" onClick={() => openSource(citation)}>
              <span class="note">{shortDay(citation.timestampMs)}</span>
              <span>
                {citation.snippet}
                <small>{citation.title}</small>
              </span>
            </button>
          </li>
        ))}
      </ul>
    </>
  );
}

/** Without numbers in the text, a document needs to stand there only once. */
const oncePerDocument = (citations: ChatCitation[]) =>
  citations.filter(
    ({ filePathOrUrl }, index) => citations.findIndex((one) => one.filePathOrUrl === filePathOrUrl) === index,
  );

function Source({ citation, chunks, marked }: { citation: ChatCitation; chunks: DocumentChunkV2[]; marked: string }) {
  const aside = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    aside.current?.querySelector("mark")?.scrollIntoView({ block: "center" });
  }, [citation]);
  return (
    <aside ref={aside} aria-label={citation.title}>
      <div class="row">
        <h2>
          <b>{citation.title}</b>
        </h2>
        <OpenButton target={citation.filePathOrUrl} />
      </div>
      {chunks.length === 0 && <p>{citation.snippet}</p>}
      {chunks.map((chunk) => (
        <p key={chunk.chunkId} class="kept">
          {chunk.pageNumber !== null && <span class="note">p.&nbsp;{chunk.pageNumber}</span>}
          <Marked text={chunk.rawText} marked={marked} />
        </p>
      ))}
    </aside>
  );
}

function Marked({ text, marked }: { text: string; marked: string }) {
  const at = marked ? text.indexOf(marked) : -1;
  if (at < 0) return <>{text}</>;
  return (
    <>
      {text.slice(0, at)}
      <mark>{marked}</mark>
      {text.slice(at + marked.length)}
    </>
  );
}
