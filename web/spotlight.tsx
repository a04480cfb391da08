// One line over everything: it searches, asks, goes to a place and does what can be done from anywhere. In the window it
// lies over the places; over other programs it has a small window of its own.
import { computed, signal } from "@preact/signals";
import { useEffect, useLayoutEffect, useRef } from "preact/hooks";
import { shortDay } from "./parts/dates";
import { sentenceWith, wordsOf } from "./parts/found_words";
import { plain } from "./parts/quote";
import { nameOf, search } from "./parts/sources";
import { ask, open } from "./places/conversation";
import { vault } from "./places/passphrase";
import { copyReport } from "./places/report";
import { openSource } from "./places/source";
import { call, listen, windowName } from "./program";
import type { ChatCitation, WantedView } from "./program_types";

const PLACES = {
  ask: "Ask",
  today: "Today",
  meetings: "Meetings",
  memory: "Memory",
  projects: "Projects",
  shield: "Shield",
  settings: "Settings",
};
const VERBS: { name: string; run: () => Promise<unknown> }[] = [
  { name: "Copy the hand-off", run: () => copyReport("Hand-off") },
  { name: "Copy the stand-up", run: () => copyReport("Stand-up") },
  { name: "Pause, or go on", run: () => call("toggle_tracking_pause") },
];

const isAlone = windowName === "spotlight";

async function show({ place, question, source }: WantedView) {
  location.hash = place;
  if (source) await openSource(source, plain(source.snippet));
  if (!question) return;
  await open(null);
  await ask(question);
}
if (windowName === "main") listen("view-wanted", show);

function go(place: string, { question = null, source = null }: Partial<WantedView> = {}) {
  const view = { place, question, source };
  return isAlone ? call("show_in_dashboard", { view }) : show(view);
}

interface Item {
  name: string;
  detail?: string;
  note?: string;
  isVerb?: boolean;
  run: () => unknown;
}
const isOpen = signal(false);
const typed = signal("");
const found = signal<ChatCitation[]>([]);
const current = signal(0);
let lastSearch = 0;

const groups = computed<Item[][]>(() => {
  const text = typed.value.trim();
  if (isAlone && !text) return [];
  const words = text.toLowerCase().split(/\s+/);
  const isMeant = (name: string) => words.every((word) => name.toLowerCase().includes(word));
  const question: Item = { name: `Ask “${text}”`, isVerb: true, run: () => go("ask", { question: text }) };
  // Who is at something else takes the nearest sentence along.
  const documents = found.value.map((source, index) => {
    const sentence = sentenceWith(plain(source.snippet), wordsOf(text));
    const isTaken = isAlone && index === 0 && sentence !== "";
    return {
      name: nameOf(source),
      detail: isTaken ? `${sentence} · Enter copies the sentence` : sentence,
      note: shortDay(source.timestampMs),
      run: () => (isTaken ? navigator.clipboard.writeText(sentence) : go("ask", { source })),
    };
  });
  const places = Object.entries(PLACES)
    .filter(([, name]) => name.toLowerCase().startsWith(text.toLowerCase()))
    .map(([id, name]) => ({
      name,
      run: () => go(id),
    }));
  const verbs = VERBS.filter(({ name }) => isMeant(name)).map((verb) => ({ ...verb, isVerb: true }));
  // Who types the name of a place wants to go there.
  const asked = text ? [question] : [];
  return [places, ...(isAlone ? [documents, asked] : [asked, documents]), verbs].filter((group) => group.length > 0);
});

function start() {
  lastSearch++;
  typed.value = "";
  found.value = [];
  current.value = 0;
  isOpen.value = true;
}
if (windowName === "main")
  addEventListener("keydown", (event) => {
    if (event.ctrlKey && event.key === "k") {
      event.preventDefault();
      start();
    }
  });

async function type(text: string) {
  const MOST = 5;
  const AS_GOOD = 0.9; // as the first; what hasn't the words is further behind
  typed.value = text;
  current.value = 0;
  const mine = ++lastSearch;
  const query = text.trim();
  const results = query.length > 2 ? await search(query, 12) : [];
  if (mine !== lastSearch) return; // more was typed meanwhile
  const chosen = current.value > 0 && groups.value.flat()[current.value]?.name;
  const names = new Set<string>();
  const least = AS_GOOD * (results[0]?.score ?? 0);
  found.value = results
    .filter(({ title, score }) => score >= least && !names.has(title) && names.add(title))
    .slice(0, MOST);
  const at = groups.value.flat().findIndex(({ name }) => name === chosen);
  current.value = Math.max(0, at); // what was chosen stays so
}

let searched: Promise<unknown> = Promise.resolve();

/** Who types quickly and presses Enter means what belongs to the last letter, too. */
async function chooseCurrent() {
  await searched;
  await choose(groups.value.flat()[current.value]);
}

async function choose(item: Item | undefined) {
  isOpen.value = false;
  await item?.run();
  if (isAlone) call("hide_spotlight");
}

/** Beside other programs. The window is as large as what it shows. */
export function SpotlightWindow() {
  const ref = useRef<HTMLElement>(null);
  const isLocked = vault.value?.isVaultLocked;
  useEffect(() => {
    const main = ref.current as HTMLElement;
    const begin = () => {
      start();
      main.querySelector<HTMLElement>("[autofocus]")?.focus();
    };
    begin();
    addEventListener("blur", begin); // who comes back types at once
    return () => removeEventListener("blur", begin);
  }, [isLocked]);
  useEffect(() => {
    const main = ref.current as HTMLElement;
    new ResizeObserver(() => {
      const { width, height } = main.getBoundingClientRect();
      call("fit_spotlight", { width: Math.ceil(width), height: Math.ceil(height) });
    }).observe(main);
  }, []);
  return (
    <main
      ref={ref}
      class="spotlight"
      onKeyDown={(event) => {
        if (event.key !== "Escape") return;
        event.preventDefault(); // else the window gets the key as well, and may lose the next one
        call("hide_spotlight");
      }}
    >
      {isLocked ? (
        <div class="row">
          <span>Your memory is locked.</span>
          <button type="button" class="do" autofocus onClick={() => go("ask")}>
            Unlock
          </button>
        </div>
      ) : (
        <Search />
      )}
    </main>
  );
}

export function Spotlight() {
  const dialog = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    if (isOpen.value) dialog.current?.showModal();
  }, [isOpen.value]);
  if (!isOpen.value) return null;
  return (
    <dialog
      ref={dialog}
      class="spotlight"
      aria-label="Search, ask or go to"
      onClose={() => {
        isOpen.value = false;
      }}
    >
      <Search />
    </dialog>
  );
}

function Search() {
  const items = groups.value.flat();
  const move = (by: number) => {
    current.value = (current.value + by + items.length) % Math.max(1, items.length);
  };
  return (
    <>
      <input
        class="write large"
        autofocus
        role="combobox"
        aria-label="Search, ask or go to"
        aria-expanded={items.length > 0}
        aria-controls="items"
        aria-activedescendant={`item-${current.value}`}
        value={typed.value}
        onInput={(event) => {
          searched = type(event.currentTarget.value);
        }}
        onKeyDown={(event) => {
          if (event.key === "ArrowDown") move(1);
          else if (event.key === "ArrowUp") move(-1);
          else if (event.key === "Enter") chooseCurrent();
          else return;
          event.preventDefault();
        }}
      />
      <div class="groups" id="items" role="listbox">
        {groups.value.map((group) => (
          <ul key={group[0].name} role="none">
            {group.map((item) => (
              <li key={`${item.name} ${item.detail}`} role="none">
                <button
                  type="button"
                  class={item.isVerb ? "row do" : "row"}
                  role="option"
                  id={`item-${items.indexOf(item)}`}
                  aria-selected={item === items[current.value]}
                  onClick={() => choose(item)}
                >
                  {item.note && <span class="note">{item.note}</span>}
                  <span>
                    {item === items[current.value] ? <mark>{item.name}</mark> : item.name}
                    {item.detail && <small>{item.detail}</small>}
                  </span>
                </button>
              </li>
            ))}
          </ul>
        ))}
      </div>
    </>
  );
}
