// How the page speaks with the program: commands are called and answered, events are heard.
import type { Commands, Events } from "./program_types";

// Handed to this page by the program, anew at every start.
declare const program: { key: string; window: "main" | "widget" | "spotlight" };

interface Handler {
  postMessage(message: unknown): Promise<string>;
}
const handler = (window as unknown as { webkit: { messageHandlers: { program: Handler } } }).webkit.messageHandlers
  .program;

export const windowName = program.window;

type Arguments<Name extends keyof Commands> = Commands[Name]["arguments"];
type Listener = (payload: never) => void;

// Numbers that this page had before it was loaded anew are not used again.
let lastCall = Date.now();
let lastChannel = lastCall % 1_000_000_000;
const channels = new Map<number, Listener>();
const listeners = new Map<string, Set<Listener>>();

/** Gives the command's answer, or throws an Error with what went wrong, in words for people. */
export async function call<Name extends keyof Commands>(
  command: Name,
  args: Arguments<Name> = {} as Arguments<Name>,
  options: { signal?: AbortSignal } = {},
): Promise<Commands[Name]["answer"]> {
  options.signal?.throwIfAborted();
  const id = ++lastCall;
  const { key } = program;
  const answer = handler.postMessage({ key, id, command, arguments: JSON.stringify(args) });
  const giveUp = () => handler.postMessage({ key, id, command: "" }).catch(() => {}); // the answer itself tells
  options.signal?.addEventListener("abort", giveUp, { once: true });
  return JSON.parse(await answer);
}

/** What a command sends while it works. Give it to the command as an argument, and close it when the call has ended. */
export class Channel<Message = unknown> {
  private readonly id = ++lastChannel;
  constructor(onMessage: (message: Message) => void) {
    channels.set(this.id, onMessage as Listener);
  }
  close() {
    channels.delete(this.id);
  }
  toJSON() {
    return `__CHANNEL__:${this.id}`;
  }
}

/** Calls the listener at each event of this name, until the returned function is called. */
export function listen<Name extends keyof Events>(event: Name, listener: (payload: Events[Name]) => void) {
  const all = listeners.get(event) ?? new Set();
  listeners.set(event, all.add(listener as Listener));
  return () => all.delete(listener as Listener);
}

// The program calls this with the name of an event or the number of a channel.
Object.assign(globalThis, {
  receive(target: string | number, payload: never) {
    if (typeof target === "number") channels.get(target)?.(payload);
    else for (const listener of listeners.get(target) ?? []) listener(payload);
  },
});
