// A question beside another program. The round button beneath belongs to the window itself.

import { signal } from "@preact/signals";
import { Line } from "./parts/line";
import { OpenButton } from "./parts/open_button";
import { asSentence, type Found, nameOf, search } from "./parts/sources";
import { vault } from "./places/passphrase";
import { call } from "./program";

const typed = signal("");
const found = signal<{ isAnswered: boolean; passages: Found[] } | null>(null);

async function answer(question: string) {
  const MOST = 2; // as much as there is room for
  const { citations, isAnswered, answer } = await search(question, 8);
  const nearest = isAnswered ? citations.slice(0, 1) : await call("find_nearest", { question });
  const passages = nearest.slice(0, MOST).map((citation) => ({ sentence: beginningOf(citation.snippet), citation }));
  if (typed.value.trim() !== question) return; // something else is typed by now
  found.value = { isAnswered, passages: answer ? [answer] : passages };
}

function beginningOf(text: string) {
  const MOST = 300;
  return text.length <= MOST ? text : `${text.slice(0, text.lastIndexOf(" ", MOST))} …`;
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
        <Line
          name="Ask"
          text={typed}
          autofocus
          onWrite={() => {
            found.value = null;
          }}
          onEscape={() => call("set_floating_widget_expanded", { expanded: false })}
        />
      </form>
      {found.value?.isAnswered === false && <p>Nothing that you keep clearly says so.</p>}
      {found.value?.passages.map(({ sentence, citation }) => (
        <div key={sentence}>
          <p class="kept">{asSentence(sentence, citation.snippet)}</p>
          <div class="row">
            <span class="grey">{nameOf(citation)}</span>
            <OpenButton target={citation.filePathOrUrl} />
          </div>
        </div>
      ))}
      <div class="row">
        <button type="button" class="do" onClick={() => call("expand_widget_to_dashboard")}>
          Open the window
        </button>
      </div>
    </main>
  );
}
