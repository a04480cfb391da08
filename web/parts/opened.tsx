// What a row of a place opens beside it. The row names a component; nobody else need know of it.
import { signal } from "@preact/signals";
import type { ComponentChildren, FunctionComponent } from "preact";

const opened = signal<{ What: FunctionComponent } | null>(null);

export const isAnythingOpen = () => opened.value !== null;
export function open(What: FunctionComponent) {
  opened.value = { What };
}
export function close() {
  opened.value = null;
}

export function Opened() {
  const now = opened.value;
  return now && <now.What />;
}

export const Opens = ({ what, children }: { what: FunctionComponent; children: ComponentChildren }) => (
  <button type="button" class="do" onClick={() => open(what)}>
    {children}
  </button>
);
