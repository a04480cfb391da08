// A question beside another program. The round button beneath belongs to the window itself.
import { signal } from "@preact/signals";
import { OpenButton } from "./parts/open_button";
import { vault } from "./places/passphrase";
import { call } from "./program";
import type { ChatCitation } from "./program_types";

const typed = signal("");
const found = signal<{ sentence: string; citation: ChatCitation } | "nothing" | null>(null);

async function answer(question: string) {
  const [citations] = await call("hybrid_rag_search", { query: question, limit: 8 });
  const key = await call("find_key_sentence", { question, citations });
  if (typed.value.trim() !== question) return; // something else is typed by now
  const citation = citations.find(({ citationIndex }) => citationIndex === key?.citationIndex) ?? citations[0];
  found.value = citation ? { sentence: key?.text ?? citation.snippet, citation } : "nothing";
}

export function Companion() {
  if (vault.value?.isVaultLocked)
    return (
      <main class="companion">
        <div class="row">
          <span>Your memory is locked.</span>
          <button type="button" class="do" onClick={() => call("expand_widget_to_dashboard")}>
            Unlock
          </button>
        </div>
      </main>
    );
  return (
    <main class="companion">
      <form
        onSubmit={(event) => {
          event.preventDefault();
          if (typed.value.trim()) answer(typed.value.trim());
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
            found.value = null;
          }}
          onKeyDown={(event) => {
            if (event.key === "Escape") call("set_floating_widget_expanded", { expanded: false });
          }}
        />
      </form>
      {found.value === "nothing" && <p class="grey">Nothing is kept about that.</p>}
      {found.value && found.value !== "nothing" && <Found {...found.value} />}
    </main>
  );
}

function Found({ sentence, citation }: { sentence: string; citation: ChatCitation }) {
  return (
    <>
      <p>{sentence}</p>
      <div class="row">
        <span class="grey">{citation.title}</span>
        <OpenButton target={citation.filePathOrUrl} />
      </div>
    </>
  );
}
