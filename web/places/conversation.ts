// Questions and answers, as they are stored and while they are written.
import { computed, signal } from "@preact/signals";
import { Channel, call, listen } from "../program";
import type {
  ChatCitation,
  ChatMessage,
  ChatRetrievalStats,
  ChatThreadDe as ChatThread,
  ShownAnswer,
} from "../program_types";

export interface Exchange {
  question: string;
  text: string; // as far as it is written
  citations: ChatCitation[];
  isWriting: boolean;
  problem?: string;
  shown?: ShownAnswer; // when it is complete
  verdict?: Verdict;
}

/** Of a model that has read what was found; null where none has. */
export type Verdict = "answers" | "doesn't answer" | null;

function verdictOf(stats: ChatRetrievalStats | null): Verdict {
  if (typeof stats?.confidencePercent !== "number") return null;
  return stats.cragVerdict === "Incorrect" ? "doesn't answer" : "answers";
}

type Progress =
  | { type: "started"; data: unknown }
  | { type: "retrievalComplete"; data: { citations: ChatCitation[] } }
  | { type: "tokenDelta"; data: { delta: string } }
  | { type: "complete"; data: unknown }
  | { type: "error"; data: { message: string } };

export const threads = signal<ChatThread[]>([]);
export const openThread = signal<ChatThread | null>(null);
export const exchanges = signal<Exchange[]>([]);
export const isWriting = computed(() => exchanges.value.some((exchange) => exchange.isWriting));
let giveUp: AbortController | null = null;

export async function loadThreads() {
  threads.value = (await call("list_chat_threads", { limit: 200 })).filter((thread) => !thread.archived);
}

async function complete(question: string, { content, citations, retrievalStats }: ChatMessage): Promise<Exchange> {
  const shown = await call("show_answer", { answer: content, citations });
  return { question, text: content, citations, isWriting: false, shown, verdict: verdictOf(retrievalStats) };
}

export async function open(thread: ChatThread | null) {
  giveUp?.abort();
  openThread.value = thread;
  exchanges.value = [];
  if (!thread) return;
  const messages = await call("get_chat_thread_messages", { threadId: thread.id });
  const stored: (Exchange | Promise<Exchange>)[] = [];
  let question = "";
  for (const message of messages) {
    if (message.role !== "user") stored.splice(-1, 1, complete(question, message));
    else stored.push({ question: message.content, text: "", citations: [], isWriting: false });
    if (message.role === "user") question = message.content;
  }
  const all = await Promise.all(stored);
  // Something may have been asked meanwhile.
  if (openThread.value === thread) exchanges.value = [...all, ...exchanges.value];
}

// The companion asks for the whole window.
listen("widget-open-chat-thread", async ({ threadId }) => {
  location.hash = "ask";
  await loadThreads();
  await open(threads.value.find(({ id }) => id === threadId) ?? null);
});

// Answers go with what they rest on.
addEventListener("forgotten", async () => {
  await loadThreads();
  await open(threads.value.find(({ id }) => id === openThread.value?.id) ?? null);
});

export async function rename(thread: ChatThread, title: string) {
  const renamed = await call("rename_chat_thread", { threadId: thread.id, title });
  if (openThread.value?.id === thread.id) openThread.value = renamed;
  await loadThreads();
}

export const lastQuestion = () => exchanges.value.at(-1)?.question;
export const stop = () => giveUp?.abort();

export async function ask(question: string) {
  let mine: Exchange = { question, text: "", citations: [], isWriting: true };
  exchanges.value = [...exchanges.value, mine];
  const change = (part: Partial<Exchange>) => {
    const before = mine;
    mine = { ...mine, ...part };
    exchanges.value = exchanges.value.map((exchange) => (exchange === before ? mine : exchange));
  };

  const asked = new AbortController();
  giveUp = asked;
  let first = ""; // an answer that comes in one piece is shown when it is complete
  const channel = new Channel<Progress>(({ type, data }) => {
    if (type === "started") {
      first = "";
      change({ text: "" }); // another model begins anew when one breaks off
    } else if (type === "retrievalComplete") change({ citations: data.citations });
    else if (type === "tokenDelta" && !first) first = data.delta;
    else if (type === "tokenDelta") change({ text: (mine.text || first) + data.delta });
  });
  try {
    let thread = openThread.value;
    if (!thread) {
      const { activeTier } = await call("get_llm_settings");
      thread = await call("create_chat_thread", { title: question.slice(0, 80), modelTier: activeTier });
      if (exchanges.value.includes(mine)) openThread.value = thread;
    }
    const answer: ChatMessage = await call(
      "send_chat_message",
      { threadId: thread.id, userMessage: question, onEvent: channel },
      { signal: asked.signal },
    );
    change(await complete(question, answer));
  } catch (error) {
    change({ isWriting: false, problem: asked.signal.aborted ? "Stopped." : (error as Error).message });
  } finally {
    channel.close();
    loadThreads();
  }
}
