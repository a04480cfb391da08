// What a choice opened, at the right of its place. Escape closes it.
import { signal } from "@preact/signals";
import type { ComponentChildren } from "preact";

interface Props {
  name: string;
  verbs?: ComponentChildren; // behind the name
  onClose?: () => void; // where something else stands beneath
  isQuestion?: boolean; // which covers all else until it is answered
  children: ComponentChildren;
}
export const isAsking = signal(false);

/** A narrow window shows what was opened in the place of what opened it: only who wants it opens it. */
export const hasRoomBeside = () => matchMedia("(min-width: 769px)").matches;

export function Beside({ name, verbs, onClose, isQuestion, children }: Props) {
  if (isAsking.value && !isQuestion) return null;
  return (
    <aside aria-label={name} class={onClose || isQuestion ? "opened" : undefined}>
      <div class="row">
        <h2>
          <b>{name}</b>
        </h2>
        {verbs}
        {onClose && (
          <button type="button" class="do" data-key="Escape" onClick={onClose}>
            Close
          </button>
        )}
      </div>
      {children}
    </aside>
  );
}
