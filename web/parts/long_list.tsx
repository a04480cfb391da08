import { useSignal } from "@preact/signals";
import type { ComponentChildren } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";

const SPARE = 10; // rows above and below those in sight

/** A list of any length that draws only the rows in sight. Each row is one line high. */
export function LongList<T>({ items, row }: { items: T[]; row: (item: T) => ComponentChildren }) {
  const list = useRef<HTMLUListElement>(null);
  const range = useSignal({ first: 0, end: 50 });
  const height = 2 * parseFloat(getComputedStyle(document.documentElement).fontSize);

  useLayoutEffect(() => {
    const ul = list.current as HTMLUListElement;
    const look = () => {
      const { top } = ul.getBoundingClientRect();
      const first = Math.max(0, Math.floor(-top / height) - SPARE);
      const end = Math.ceil((innerHeight - top) / height) + SPARE;
      if (first !== range.value.first || end !== range.value.end) range.value = { first, end };
    };
    look();
    const options = { capture: true, passive: true }; // whatever it is that scrolls
    addEventListener("scroll", look, options);
    addEventListener("resize", look);
    return () => {
      removeEventListener("scroll", look, options);
      removeEventListener("resize", look);
    };
  }, [items, height]);

  const first = Math.min(range.value.first, items.length);
  const end = Math.min(range.value.end, items.length);
  return (
    <ul
      class="lines"
      ref={list}
      style={{ paddingTop: `${first * height}px`, paddingBottom: `${(items.length - end) * height}px` }}
    >
      {items.slice(first, end).map(row)}
    </ul>
  );
}
