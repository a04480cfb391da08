// Arrows go where people expect: up and down through the rows of a column, left and right from column to column.
import { focusPlace } from "./state";

const COLUMNS = "nav, main, aside";
const ROWS = "nav a, nav button, a.row, button.row, .write, .row > button, .row > input";

const rowsOf = (column: Element) => [...column.querySelectorAll<HTMLElement>(ROWS)];

function moveWithin(column: Element, from: Element, step: 1 | -1) {
  const rows = rowsOf(column);
  rows[rows.indexOf(from as HTMLElement) + step]?.focus();
}

function moveTo(column: Element | undefined) {
  const rows = column ? rowsOf(column) : [];
  (rows.find((row) => row.hasAttribute("aria-current")) ?? rows[0])?.focus();
}

/** Closes what was opened, and goes back to where that was done. */
function close() {
  const opener = document.querySelector<HTMLElement>("main [aria-current]");
  document.querySelector<HTMLElement>('aside [data-key="Escape"]')?.click();
  if (!document.activeElement?.closest(COLUMNS)) opener?.focus();
}

addEventListener("keydown", (event) => {
  if (event.key === "Escape") close();
  const from = event.target as HTMLElement;
  if (from === document.body && !event.ctrlKey && !event.altKey && !event.metaKey) {
    // What had the focus is gone: who types or moves goes on in the place.
    if (event.key.length === 1) focusPlace();
    else if (event.key.startsWith("Arrow")) moveTo(document.querySelector("main") ?? undefined);
    return;
  }
  const column = from.closest(COLUMNS);
  const isChoice = from instanceof HTMLInputElement && from.type === "radio"; // has arrows of its own
  if (!column || isChoice || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
  const columns = [...document.querySelectorAll(COLUMNS)];
  const isWriting = from instanceof HTMLInputElement && from.type !== "checkbox";
  const moves: Record<string, () => void> = {
    ArrowDown: () => moveWithin(column, from, 1),
    ArrowUp: () => moveWithin(column, from, -1),
    ...(!isWriting && {
      ArrowRight: () => moveTo(columns[columns.indexOf(column) + 1]),
      ArrowLeft: () => moveTo(columns[columns.indexOf(column) - 1]),
    }),
  };
  const move = moves[event.key];
  if (!move) return;
  move();
  if (document.activeElement !== from) event.preventDefault(); // at an end the column scrolls
});
