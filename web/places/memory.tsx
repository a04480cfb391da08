// What is kept. Typing filters at once by name; a moment later come the passages that hold the words.

import { computed, effect, signal } from "@preact/signals";
import type { ComponentChildren } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import { Beside } from "../parts/beside";
import { longDay, shortDay } from "../parts/dates";
import { FoundWords, sentenceWith, wordsOf } from "../parts/found_words";
import { kindName } from "../parts/kinds";
import { Line } from "../parts/line";
import { LongList } from "../parts/long_list";
import { OpenButton } from "../parts/open_button";
import { passagesOf, readable } from "../parts/passages";
import { number } from "../parts/sizes";
import { call, listen } from "../program";
import type {
  DecisionOrNote,
  DocumentArtifact,
  DocumentChunkV2,
  DocumentSearchResult,
  KgEntity,
} from "../program_types";
import { focusPlace, keepFresh } from "../state";
import { fileName } from "./day";
import { forgetDecision, KeepOut } from "./forget";
import { GiveToTeam, ReadByOthers } from "./publish";

const MOST = 10_000;
const MOST_PASSAGES = 8;
const PAUSE_MS = 120; // in typing

/** A document with its own date: that of its file, or when its window was read. */
type Dated = DocumentArtifact & { dateMs: number };

export const documents = signal<Dated[] | null>(null);
const decisions = signal<DecisionOrNote[]>([]);
export const keepsNothing = computed(() => documents.value?.length === 0 && decisions.value.length === 0);
const people = signal<KgEntity[]>([]);

const filter = signal("");
const words = computed(() => wordsOf(filter.value));
const matching = <T,>(items: T[], textOf: (item: T) => string) =>
  items.filter((item) => {
    const text = textOf(item).toLowerCase();
    return words.value.every((word) => text.includes(word));
  });
const foundDocuments = computed(() =>
  matching(documents.value ?? [], (one) => `${one.title} ${fileName(one.filePathOrUrl)} ${one.projectName ?? ""}`),
);
const foundDecisions = computed(() =>
  matching(decisions.value, (one) => `${one.title} ${one.content} ${one.projectName ?? ""}`),
);
const foundPeople = computed(() => matching(people.value, (one) => `${one.canonicalName} ${one.summary ?? ""}`));

const passages = signal<DocumentSearchResult[]>([]);
/** The sentences with the words, each once: an outline repeats the headings of its document. */
const sentences = computed(() => {
  const rows: { passage: DocumentSearchResult; text: string }[] = [];
  for (const passage of passages.value) {
    const text = sentenceWith(passage.snippet.replace(/<\/?b>/g, ""), words.value);
    const same = rows.findIndex(
      (row) => row.passage.artifactId === passage.artifactId && (row.text.includes(text) || text.includes(row.text)),
    );
    if (passage.title.includes(text)) continue;
    if (same < 0) rows.push({ passage, text });
    else if (text.length > rows[same].text.length) rows[same] = { passage, text };
  }
  return rows;
});

const shownWhole = signal(""); // the kind of which all rows are shown
interface Opened {
  document: Dated;
  chunks: DocumentChunkV2[];
  chunkId?: string;
  holders: number[]; // processes that have its file open
}
const openedDocument = signal<Opened | null>(null);
const openedDecision = signal<DecisionOrNote | null>(null);
export const isAdding = signal(false);
const problems = signal<string[]>([]);

async function load() {
  const [kept, decided, known] = await Promise.all([
    call("get_recent_document_artifacts", { limit: MOST }),
    call("list_decisions", { limit: MOST }),
    call("get_kg_entities", { entityType: "Person" }),
  ]);
  const dates = await call("get_file_dates", { filePaths: kept.map(({ filePathOrUrl }) => filePathOrUrl) });
  documents.value = kept
    .map((document, index) => ({ ...document, dateMs: dates[index] ?? document.lastAccessedMs }))
    .sort((a, b) => b.dateMs - a.dateMs);
  decisions.value = decided;
  people.value = known;
}
keepFresh(load); // other programs add to it, too
listen("document-ingested", load);
addEventListener("forgotten", () => {
  close();
  filter.value = "";
});

effect(() => {
  const query = filter.value.trim();
  shownWhole.value = "";
  if (!query) passages.value = [];
  const pause = setTimeout(async () => {
    const answer = query ? await call("search_document_passages", { query, limit: MOST_PASSAGES }) : [];
    if (filter.peek().trim() === query) passages.value = answer;
  }, PAUSE_MS);
  return () => clearTimeout(pause);
});

function close() {
  openedDocument.value = null;
  openedDecision.value = null;
}

async function open(document: Dated, chunkId?: string) {
  const [chunks, holders] = await Promise.all([
    passagesOf(document.artifactId),
    call("find_processes_locking_file", { filePath: document.filePathOrUrl }).catch(() => []), // no file any more
  ]);
  close();
  openedDocument.value = { document, chunks, chunkId, holders };
}

export async function openDecision(id: string) {
  await load(); // it may have been written just now
  close();
  openedDecision.value = decisions.value.find((one) => one.id === id) ?? null;
}

const documentOf = ({ artifactId }: DocumentSearchResult) =>
  documents.value?.find((one) => one.artifactId === artifactId);

/** Files and whole folders. */
export async function add(filePaths: string[]) {
  if (filePaths.length === 0) return;
  isAdding.value = true;
  try {
    problems.value = await call("ingest_document_paths", { filePaths });
  } finally {
    isAdding.value = false;
    await load();
    if (document.activeElement === document.body) focusPlace(); // the verb that began it was gone meanwhile
  }
}
/** A text, or the text in a picture. */
async function keepCopied() {
  problems.value = [];
  try {
    await openDecision(await call("keep_copied"));
  } catch (error) {
    problems.value = [(error as Error).message];
  }
}
listen("files-dropped", (paths) => {
  location.hash = "memory";
  add(paths);
});

export function Add() {
  const choose = async (title: string, directory: boolean) =>
    add(await call("plugin:dialog|open", { title, directory }));
  if (isAdding.value) return <span class="grey">Adding …</span>;
  return (
    <>
      <button type="button" class="do" onClick={() => choose("Add a folder", true)}>
        Add a folder
      </button>
      <button type="button" class="do" onClick={() => choose("Add files", false)}>
        Add files
      </button>
    </>
  );
}

export function Memory() {
  const isFiltered = words.value.length > 0;
  const counts = [foundDocuments, foundDecisions, foundPeople, sentences].map(({ value }) => value.length);
  return (
    <>
      <main>
        {keepsNothing.value ? (
          <div class="row">
            <h1>Nothing is kept yet.</h1>
          </div>
        ) : (
          <Line
            name="Filter"
            text={filter}
            autofocus
            onEscape={() => {
              filter.value = "";
            }}
          />
        )}
        <ReadByOthers />
        <Kind name="Documents" items={foundDocuments.value} row={DocumentRow}>
          {!isFiltered && <Add />}
        </Kind>
        {problems.value.map((problem) => (
          <p key={problem} role="alert">
            {problem}
          </p>
        ))}
        <Kind name="Decisions" items={foundDecisions.value} row={DecisionRow}>
          {!isFiltered && !keepsNothing.value && (
            <button type="button" class="do" onClick={keepCopied}>
              Keep what you copied
            </button>
          )}
        </Kind>
        <Kind name="People" items={foundPeople.value} row={PersonRow} />
        {sentences.value.length > 0 && (
          <section>
            <h2 class="row grey">In their text</h2>
            <ul>{sentences.value.map(SentenceRow)}</ul>
          </section>
        )}
        {isFiltered && counts.every((count) => count === 0) && (
          <p class="grey">Nothing that is kept has these words.</p>
        )}
      </main>
      {openedDocument.value && <OpenedDocument {...openedDocument.value} />}
      {openedDecision.value && <OpenedDecision {...openedDecision.value} />}
    </>
  );
}

interface KindProps<T> {
  name: string;
  items: T[];
  row: (item: T) => ComponentChildren;
  children?: ComponentChildren; // verbs
}

function Kind<T>({ name, items, row, children }: KindProps<T>) {
  if (items.length === 0 && !children) return null;
  const first = words.value.length > 0 ? 5 : 10; // so that the other kinds are in sight
  const shown = shownWhole.value === name ? items : items.slice(0, first);
  return (
    <section>
      <div class="row">
        <h2 class="grey">{name}</h2>
        {children}
      </div>
      <LongList items={shown} row={row} />
      {shown.length < items.length && (
        <button
          type="button"
          class="row do"
          onClick={() => {
            shownWhole.value = name;
          }}
        >
          {number(items.length - shown.length)} more
        </button>
      )}
    </section>
  );
}

function DocumentRow(document: Dated) {
  const isOpened = openedDocument.value?.document.artifactId === document.artifactId;
  const title = <FoundWords text={document.title} words={words.value} />;
  // It may go by the name of its file only.
  const name = fileName(document.filePathOrUrl);
  const showsName = words.value.some((word) => !document.title.toLowerCase().includes(word));
  return (
    <li key={document.artifactId}>
      <button type="button" class="row" aria-current={isOpened || undefined} onClick={() => open(document)}>
        <span class="note">{shortDay(document.dateMs)}</span>
        <span>{isOpened ? <mark>{title}</mark> : title}</span>
        {showsName && (
          <span class="grey">
            <FoundWords text={name} words={words.value} />
          </span>
        )}
      </button>
    </li>
  );
}

function DecisionRow(decision: DecisionOrNote) {
  const isOpened = openedDecision.value?.id === decision.id;
  const title = <FoundWords text={decision.title} words={words.value} />;
  return (
    <li key={decision.id}>
      <button
        type="button"
        class="row"
        aria-current={isOpened || undefined}
        onClick={() => {
          close();
          openedDecision.value = decision;
        }}
      >
        <span class="note">{shortDay(decision.createdAt)}</span>
        <span>{isOpened ? <mark>{title}</mark> : title}</span>
      </button>
    </li>
  );
}

/** Whoever is chosen is looked for: all that names them is shown. */
function PersonRow({ entityId, canonicalName }: KgEntity) {
  return (
    <li key={entityId}>
      <button
        type="button"
        class="row"
        onClick={() => {
          filter.value = canonicalName;
        }}
      >
        <FoundWords text={canonicalName} words={words.value} />
      </button>
    </li>
  );
}

function SentenceRow({ passage, text }: { passage: DocumentSearchResult; text: string }) {
  const document = documentOf(passage);
  return (
    <li key={passage.chunkId}>
      <button type="button" class="row" onClick={() => document && open(document, passage.chunkId)}>
        {document && <span class="note">{shortDay(document.dateMs)}</span>}
        <span>
          <FoundWords text={text} words={words.value} />
          <small>{passage.title}</small>
        </span>
      </button>
    </li>
  );
}

function OpenedDocument({ document, chunks, chunkId, holders }: Opened) {
  const wanted = useRef<HTMLParagraphElement>(null);
  useLayoutEffect(() => wanted.current?.scrollIntoView({ block: "center" }), [document, chunkId]);
  const pages = Math.max(0, ...chunks.map(({ pageNumber }) => pageNumber ?? 0));
  const about = [kindName(document.sourceKind), pages > 1 && `${pages}\u00a0pages`, document.projectName];
  return (
    <Beside name={document.title} verbs={<OpenButton target={document.filePathOrUrl} />} onClose={close}>
      <p class="grey">
        {about.filter(Boolean).join(", ")}, kept since {longDay(document.firstSeenMs)}
        {holders.length > 0 && `, open now in process ${holders.join(", ")}`}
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
      <GiveToTeam itemKind="document" itemId={document.artifactId} />
      <KeepOut target={document.filePathOrUrl} program={document.appName ?? null} document={document} />
    </Beside>
  );
}

function OpenedDecision({ id, title, content, projectName, createdAt }: DecisionOrNote) {
  return (
    <Beside name={title} onClose={close}>
      <p class="grey">
        Decided {longDay(createdAt)}
        {projectName && `, for ${projectName}`}
      </p>
      {content !== title && <p class="kept">{content}</p>}
      <section>
        <GiveToTeam itemKind="decision" itemId={id} />
        <button type="button" class="row do" onClick={() => forgetDecision(id, title)}>
          Forget
        </button>
      </section>
    </Beside>
  );
}
