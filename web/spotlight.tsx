// One line over everything: it searches, asks, goes to a place and does what can be done from anywhere.
import { computed, signal } from "@preact/signals";
import { useLayoutEffect, useRef } from "preact/hooks";
import { shortDay } from "./parts/dates";
import { asSentence, type Found, nameOf, search } from "./parts/sources";
import { ask, open } from "./places/conversation";
import { openSource } from "./places/source";
import { call, listen } from "./program";
import type { ChatCitation } from "./program_types";

const PLACES = {
  ask: "Ask",
  today: "Today",
  memory: "Memory",
  projects: "Projects",
  shield: "Shield",
  settings: "Settings",
};
const VERBS: { name: string; run: () => Promise<unknown> }[] = [
  {
    name: "Copy the hand-off",
    run: async () => navigator.clipboard.writeText((await call("get_evening_handoff")).markdownContent),
  },
  {
    name: "Copy the stand-up",
    run: async () => navigator.clipboard.writeText((await call("generate_live_standup")).markdownContent),
  },
  { name: "Pause, or go on", run: () => call("toggle_tracking_pause") },
];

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
const answer = signal<Found | null>(null);
const current = signal(0);
let lastSearch = 0;

const groups = computed<Item[][]>(() => {
  const text = typed.value.trim();
  const words = text.toLowerCase().split(/\s+/);
  const isMeant = (name: string) => words.every((word) => name.toLowerCase().includes(word));
  // The question is its own answer as soon as there is one.
  const question: Item = {
    name: answer.value ? asSentence(answer.value.sentence, answer.value.citation.snippet) : `Ask “${text}”`,
    detail: answer.value?.citation.title,
    note: answer.value ? shortDay(answer.value.citation.timestampMs) : undefined,
    isVerb: !answer.value,
    run: async () => {
      location.hash = "ask";
      await open(null);
      await ask(text);
    },
  };
  const documents = found.value.map((citation) => ({
    name: nameOf(citation),
    note: shortDay(citation.timestampMs),
    run: () => {
      location.hash = "ask";
      return openSource(citation, "");
    },
  }));
  const places = Object.entries(PLACES)
    .filter(([, name]) => name.toLowerCase().startsWith(text.toLowerCase()))
    .map(([id, name]) => ({
      name,
      run: () => {
        location.hash = id;
      },
    }));
  const verbs = VERBS.filter(({ name }) => isMeant(name)).map((verb) => ({ ...verb, isVerb: true }));
  // Who types the name of a place wants to go there.
  return [places, text ? [question] : [], documents, verbs].filter((group) => group.length > 0);
});

function show() {
  lastSearch++;
  typed.value = "";
  found.value = [];
  answer.value = null;
  current.value = 0;
  isOpen.value = true;
}
listen("open-spotlight", show);
addEventListener("keydown", (event) => {
  if (event.ctrlKey && event.key === "k") {
    event.preventDefault();
    show();
  }
});

async function type(text: string) {
  const MOST = 5;
  const AS_GOOD = 0.9; // as the first; what hasn't the words is further behind
  typed.value = text;
  current.value = 0;
  const mine = ++lastSearch;
  const query = text.trim();
  const results = query.length > 2 ? await search(query, 12) : { citations: [], answer: null };
  if (mine !== lastSearch) return; // more was typed meanwhile
  const chosen = groups.value.flat()[current.value]?.name;
  const names = new Set([results.answer?.citation.title]);
  answer.value = results.answer;
  const least = AS_GOOD * (results.citations[0]?.score ?? 0);
  found.value = results.citations
    .filter(({ title, score }) => score >= least && !names.has(title) && names.add(title))
    .slice(0, MOST);
  const at = groups.value.flat().findIndex(({ name }) => name === chosen);
  current.value = Math.max(0, at); // what was chosen stays so
}

function choose(item: Item | undefined) {
  isOpen.value = false;
  item?.run();
}

export function Spotlight() {
  const dialog = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    if (isOpen.value) dialog.current?.showModal();
  }, [isOpen.value]);
  if (!isOpen.value) return null;

  const items = groups.value.flat();
  const move = (by: number) => {
    current.value = (current.value + by + items.length) % Math.max(1, items.length);
  };
  return (
    <dialog
      ref={dialog}
      class="spotlight"
      aria-label="Search, ask or go to"
      onClose={() => {
        isOpen.value = false;
      }}
    >
      <input
        class="write large"
        autofocus
        role="combobox"
        aria-label="Search, ask or go to"
        aria-expanded={items.length > 0}
        aria-controls="items"
        aria-activedescendant={`item-${current.value}`}
        value={typed.value}
        onInput={(event) => type(event.currentTarget.value)}
        onKeyDown={(event) => {
          if (event.key === "ArrowDown") move(1);
          else if (event.key === "ArrowUp") move(-1);
          else if (event.key === "Enter") choose(items[current.value]);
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
    </dialog>
  );
}
