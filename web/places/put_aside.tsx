// What may be the user's or their organisation's: nobody finds it until they say whose it is.

import { signal } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { shortDay } from "../parts/dates";
import { call } from "../program";
import type { DocumentArtifact } from "../program_types";

const documents = signal<DocumentArtifact[]>([]);
const problem = signal("");

async function load() {
  documents.value = await call("list_put_aside");
}
addEventListener("forgotten", load);

async function decide(command: "keep_put_aside" | "forget_put_aside", { artifactId }: DocumentArtifact) {
  try {
    await call(command, { artifactId });
    problem.value = "";
  } catch (error) {
    problem.value = (error as Error).message;
  }
  load();
}

export function PutAside({ mayKeep }: { mayKeep: boolean }) {
  useEffect(() => {
    load();
  }, []);
  if (documents.value.length === 0) return null;
  return (
    <section>
      <h2 class="row grey">Yours or your organization’s?</h2>
      <ul>
        {documents.value.map((document) => (
          <li class="row" key={document.artifactId}>
            <span class="note">{shortDay(document.lastAccessedMs)}</span>
            <span>{document.title}</span>
            {mayKeep && (
              <button type="button" class="do" onClick={() => decide("keep_put_aside", document)}>
                Keep as mine
              </button>
            )}
            <button type="button" class="do" onClick={() => decide("forget_put_aside", document)}>
              Forget
            </button>
          </li>
        ))}
      </ul>
      <p class="row grey">
        {mayKeep
          ? "No question is answered from these until you keep them."
          : "Your organization forbids taking these into your own memory."}
      </p>
      {problem.value && <p role="alert">{problem.value}</p>}
    </section>
  );
}
