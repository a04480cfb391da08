// What is kept. Typing filters at once by title; a moment later come the passages that hold the words.

import { computed, effect, signal } from "@preact/signals";
import { useLayoutEffect, useRef } from "preact/hooks";
import { longDay, shortDay } from "../parts/dates";
import { FoundWords, sentenceWith, wordsOf } from "../parts/found_words";
import { kindName } from "../parts/kinds";
import { Line } from "../parts/line";
import { LongList } from "../parts/long_list";
import { OpenButton } from "../parts/open_button";
import { passagesOf, readable } from "../parts/passages";
import { asSentence } from "../parts/sources";
import { call, listen } from "../program";
import type { DocumentArtifact, DocumentChunkV2, DocumentSearchResult } from "../program_types";

const MOST = 10_000;
const MOST_PASSAGES = 8;
const FIRST_TITLES = 5; // while something is looked for, so that the passages are in sight
const PAUSE_MS = 120; // in typing

interface Opened {
  document: DocumentArtifact;
  chunks: DocumentChunkV2[];
  chunkId?: string; // the passage that was looked for
}

const documents = signal<DocumentArtifact[] | null>(null);
export const keepsNothing = computed(() => documents.value?.length === 0);
const filter = signal("");
const words = computed(() => wordsOf(filter.value));
const found = computed(() =>
  (documents.value ?? []).filter(({ title, projectName }) => {
    const text = `${title} ${projectName ?? ""}`.toLowerCase();
    return words.value.every((word) => text.includes(word));
  }),
);
const passages = signal<DocumentSearchResult[]>([]);
/** The sentences with the words, each once: an outline repeats the headings of its document. */
const sentences = computed(() => {
  const rows: { passage: DocumentSearchResult; text: string }[] = [];
  for (const passage of passages.value) {
    const text = asSentence(sentenceWith(passage.snippet.replace(/<\/?b>/g, ""), words.value));
    const same = rows.findIndex(
      (row) => row.passage.artifactId === passage.artifactId && (row.text.includes(text) || text.includes(row.text)),
    );
    if (passage.title.includes(text)) continue;
    if (same < 0) rows.push({ passage, text });
    else if (text.length > rows[same].text.length) rows[same] = { passage, text };
  }
  return rows;
});
const showsAllTitles = signal(false);
const opened = signal<Opened | null>(null);
const problem = signal("");

async function load() {
  documents.value = await call("get_recent_document_artifacts", { limit: MOST });
}
load();
listen("document-ingested", load);

effect(() => {
  const query = filter.value.trim();
  showsAllTitles.value = false;
  if (!query) passages.value = [];
  const pause = setTimeout(async () => {
    const answer = query ? await call("search_document_passages", { query, limit: MOST_PASSAGES }) : [];
    if (filter.peek().trim() === query) passages.value = answer;
  }, PAUSE_MS);
  return () => clearTimeout(pause);
});

async function open(document: DocumentArtifact, chunkId?: string) {
  opened.value = { document, chunks: await passagesOf(document.artifactId), chunkId };
}

function openPassage({ artifactId, chunkId }: DocumentSearchResult) {
  const document = documents.value?.find((one) => one.artifactId === artifactId);
  if (document) open(document, chunkId);
}

async function add(paths: string[]) {
  problem.value = (await call("ingest_document_paths", { filePaths: paths })).join("\n");
}
listen("files-dropped", add);
const choose = async () => add(await call("plugin:dialog|open", { title: "Add documents" }));

export function Memory() {
  if (keepsNothing.value)
    return (
      <main>
        <div class="row">
          <h1>Nothing is kept yet.</h1>
        </div>
        <p class="grey">Documents come here when you open them, decisions when you write them down.</p>
        <div class="row">
          <Add />
        </div>
        {problem.value && <p role="alert">{problem.value}</p>}
      </main>
    );
  const isFiltered = words.value.length > 0;
  const titles = isFiltered && !showsAllTitles.value ? found.value.slice(0, FIRST_TITLES) : found.value;
  return (
    <>
      <main>
        <Line name="Filter" text={filter} autofocus />
        {titles.length > 0 && (
          <section>
            <div class="row">
              <h2 class="grey">Documents</h2>
              {!isFiltered && <Add />}
            </div>
            {problem.value && <p role="alert">{problem.value}</p>}
            <LongList items={titles} row={DocumentRow} />
            {titles.length < found.value.length && (
              <button
                type="button"
                class="row do"
                onClick={() => {
                  showsAllTitles.value = true;
                }}
              >
                {(found.value.length - titles.length).toLocaleString()} more
              </button>
            )}
          </section>
        )}
        {sentences.value.length > 0 && (
          <section>
            <h2 class="row grey">In their text</h2>
            <ul>{sentences.value.map(SentenceRow)}</ul>
          </section>
        )}
        {isFiltered && titles.length === 0 && sentences.value.length === 0 && (
          <p class="grey">Nothing that is kept has these words.</p>
        )}
      </main>
      {opened.value && <OpenedDocument {...opened.value} />}
    </>
  );
}

const Add = () => (
  <button type="button" class="do" onClick={choose}>
    Add documents
  </button>
);

function DocumentRow(document: DocumentArtifact) {
  const isOpened = opened.value?.document.artifactId === document.artifactId;
  const title = <FoundWords text={document.title} words={words.value} />;
  return (
    <li key={document.artifactId}>
      <button type="button" class="row" aria-current={isOpened || undefined} onClick={() => open(document)}>
        <span class="note">{shortDay(document.lastAccessedMs)}</span>
        <span>{isOpened ? <mark>{title}</mark> : title}</span>
      </button>
    </li>
  );
}

function SentenceRow({ passage, text }: { passage: DocumentSearchResult; text: string }) {
  return (
    <li key={passage.chunkId}>
      <button type="button" class="row" onClick={() => openPassage(passage)}>
        <span class="note">{shortDay(passage.lastAccessedMs)}</span>
        <span>
          <FoundWords text={text} words={words.value} />
          <small>{passage.title}</small>
        </span>
      </button>
    </li>
  );
}

function OpenedDocument({ document, chunks, chunkId }: Opened) {
  const wanted = useRef<HTMLParagraphElement>(null);
  useLayoutEffect(() => wanted.current?.scrollIntoView({ block: "center" }), [document, chunkId]);
  const pages = Math.max(0, ...chunks.map(({ pageNumber }) => pageNumber ?? 0));
  const about = [kindName(document.sourceKind), pages > 1 && `${pages}\u00a0pages`, document.projectName];
  return (
    <aside aria-label={document.title}>
      <div class="row">
        <h2>
          <b>{document.title}</b>
        </h2>
        <OpenButton target={document.filePathOrUrl} />
      </div>
      <p class="grey">
        {about.filter(Boolean).join(", ")}, kept since {longDay(document.firstSeenMs)}
      </p>
      {chunks.map((chunk, index) => (
        <p
          key={chunk.chunkId}
          class={`kept ${document.sourceKind}`}
          ref={chunk.chunkId === chunkId ? wanted : undefined}
        >
          {chunk.pageNumber !== null && chunk.pageNumber !== chunks[index - 1]?.pageNumber && (
            <span class="note">p.&nbsp;{chunk.pageNumber}</span>
          )}
          <FoundWords text={readable(chunk.rawText, document.sourceKind)} words={words.value} />
        </p>
      ))}
    </aside>
  );
}
