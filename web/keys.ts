// Arrows go where people expect: up and down through the rows of a column, left and right from column to column.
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

addEventListener("keydown", (event) => {
  const from = event.target as HTMLElement;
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
