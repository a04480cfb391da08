// A question, its answer, and the source beside it with the sentence marked.

import { signal } from "@preact/signals";
import { Line } from "../parts/line";
import { call } from "../program";
import type { ChatThreadDe as ChatThread } from "../program_types";
import { focusPlace } from "../state";
import { Answer, NothingKept } from "./answer";
import { ask, exchanges, isWriting, loadThreads, open, openThread, stop, threads } from "./conversation";
import { ask as askToForget } from "./forget";
import { keepsNothing } from "./memory";
import { PassOn, passedOn } from "./pass_on";
import { closeSource, Source, source } from "./source";

const typed = signal("");
const showsEarlier = signal(false);

openThread.subscribe(closeSource); // it belonged to another conversation
loadThreads();

export function Ask() {
  return (
    <>
      <main>
        {keepsNothing.value && exchanges.value.length === 0 && <NothingKept />}
        {exchanges.value.map((exchange, index) => (
          <Answer key={index} isLast={index === exchanges.value.length - 1} {...exchange} />
        ))}
        <form
          class="ask"
          onSubmit={(event) => {
            event.preventDefault();
            const question = typed.value.trim();
            if (!question || isWriting.value) return;
            typed.value = "";
            closeSource();
            ask(question);
          }}
        >
          <Line name="Ask" text={typed} autofocus onEscape={stop} />
        </form>
      </main>
      {passedOn.value ? <PassOn /> : source.value && <Source {...source.value} />}
    </>
  );
}

function show(thread: ChatThread | null) {
  open(thread);
  focusPlace();
}

function forget({ id, title }: ChatThread) {
  closeSource();
  askToForget({
    name: `Forget “${title}”?`,
    look: async () => {
      const messages = await call("get_chat_thread_messages", { threadId: id });
      return { answers: messages.filter(({ role }) => role !== "user").length };
    },
    forget: () => call("delete_chat_thread", { threadId: id }),
  });
}

/** Earlier conversations, beneath the places. */
export function Conversations() {
  const shown = showsEarlier.value ? threads.value : threads.value.slice(0, 5);
  if (threads.value.length === 0) return null;
  return (
    <section class="wide">
      <button type="button" class="do" onClick={() => show(null)}>
        New
      </button>
      {shown.map((thread) => (
        <Conversation key={thread.id} thread={thread} />
      ))}
      {threads.value.length > shown.length && (
        <button
          type="button"
          class="do"
          onClick={() => {
            showsEarlier.value = true;
          }}
        >
          Earlier
        </button>
      )}
    </section>
  );
}

function Conversation({ thread }: { thread: ChatThread }) {
  const isOpen = openThread.value?.id === thread.id;
  return (
    <button
      type="button"
      title={thread.title}
      aria-current={isOpen ? "page" : undefined}
      onClick={() => show(thread)}
      onKeyDown={(event) => {
        if (event.key === "Delete") forget(thread);
      }}
    >
      {thread.title}
    </button>
  );
}
