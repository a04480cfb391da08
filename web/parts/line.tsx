// A line to write on.
import type { Signal } from "@preact/signals";
import type { TargetedInputEvent } from "preact";

interface LineProps {
  text: Signal<string>;
  name: string;
  hint?: string; // stands there until something is written, in place of the name
  isSecret?: boolean;
  autofocus?: boolean;
  size?: number; // in characters, where it stands among words
  onWrite?: (text: string) => void;
  onEscape?: () => void;
}

export function Line({ text, name, hint = name, isSecret, autofocus = false, size, onWrite, onEscape }: LineProps) {
  const line = {
    class: "write",
    autocomplete: "off",
    autofocus,
    size,
    placeholder: hint,
    "aria-label": name,
    value: text.value,
    onInput: (event: TargetedInputEvent<HTMLInputElement>) => {
      text.value = event.currentTarget.value;
      onWrite?.(text.value);
    },
    onKeyDown: (event: KeyboardEvent) => {
      if (event.key === "Escape") onEscape?.();
    },
  };
  return isSecret ? <input {...line} type="password" /> : <input {...line} />;
}
