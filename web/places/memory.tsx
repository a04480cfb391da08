// What is kept. Typing filters at once by title; a moment later come the passages that hold the words.
import { computed, signal } from "@preact/signals";
import { longDay, shortDay } from "../parts/dates";
import { FoundWords, wordsOf } from "../parts/found_words";
import { LongList } from "../parts/long_list";
import { passagesOf } from "../parts/passages";
import { call, listen } from "../program";
import type { DocumentArtifact, DocumentChunkV2 } from "../program_types";

const MOST = 10_000;
const documents = signal<DocumentArtifact[] | null>(null);
const filter = signal("");
const words = computed(() => wordsOf(filter.value));
const found = computed(() =>
  (documents.value ?? []).filter(({ title, projectName }) => {
    const text = `${title} ${projectName ?? ""}`.toLowerCase();
    return words.value.every((word) => text.includes(word));
  }),
);
const opened = signal<{ document: DocumentArtifact; chunks: DocumentChunkV2[] } | null>(null);

async function load() {
  documents.value = await call("get_recent_document_artifacts", { limit: MOST });
}
load();
listen("document-ingested", load);

async function open(document: DocumentArtifact) {
  opened.value = { document, chunks: await passagesOf(document.artifactId) };
}

async function add(paths: string[]) {
  const failures = await call("ingest_document_paths", { filePaths: paths });
  if (failures.length > 0) throw new Error(failures.join("\n"));
}
listen("files-dropped", add);
const choose = async () => add(await call("plugin:dialog|open", { title: "Add documents" }));

export function Memory() {
  if (documents.value?.length === 0)
    return (
      <main>
        <div class="row">
          <h1>Nothing is kept yet.</h1>
        </div>
        <p class="grey">Documents come here when you open them, decisions when you write them down.</p>
        <div class="row">
          <button type="button" class="do" autofocus onClick={choose}>
            Add documents
          </button>
        </div>
      </main>
    );
  return (
    <>
      <main>
        <input
          class="write"
          autofocus
          placeholder="Filter"
          aria-label="Filter"
          value={filter.value}
          onInput={(event) => {
            filter.value = event.currentTarget.value;
          }}
        />
        <section>
          <h2 class="row grey">Documents</h2>
          <LongList items={found.value} row={DocumentRow} />
        </section>
      </main>
      {opened.value && <OpenedDocument {...opened.value} />}
    </>
  );
}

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

function OpenedDocument({ document, chunks }: { document: DocumentArtifact; chunks: DocumentChunkV2[] }) {
  return (
    <aside aria-label={document.title}>
      <div class="row">
        <h2>
          <b>{document.title}</b>
        </h2>
      </div>
      <p class="grey">Kept since {longDay(document.firstSeenMs)}</p>
      {chunks.map((chunk) => (
        <p key={chunk.chunkId} class="kept">
          {chunk.rawText}
        </p>
      ))}
    </aside>
  );
}
