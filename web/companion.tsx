// A question beside another program. The round button beneath belongs to the window itself.

import { signal } from "@preact/signals";
import { Line } from "./parts/line";
import { OpenButton } from "./parts/open_button";
import { Quote } from "./parts/quote";
import { nameOf, search } from "./parts/sources";
import { vault } from "./places/passphrase";
import { call, listen, windowName } from "./program";
import type { ChatCitation } from "./program_types";
import { focusPlace } from "./state";

const typed = signal("");
const found = signal<ChatCitation[] | null>(null);

// Who opens it again types at once.
if (windowName === "widget") listen("widget-mode-changed", ({ expanded }) => expanded && focusPlace());

async function answer(question: string) {
  const MOST = 2; // as much as there is room for
  const places = await search(question, 8);
  if (typed.value.trim() === question) found.value = places.slice(0, MOST); // or something else is typed by now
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
      {found.value?.length === 0 && <p>Nothing that you keep has these words.</p>}
      {found.value?.map((place) => (
        <div key={place.citationIndex}>
          <Quote sourceKind={place.sourceKind} text={place.snippet} />
          <div class="row">
            <span class="grey">{nameOf(place)}</span>
            <OpenButton target={place.filePathOrUrl} />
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
