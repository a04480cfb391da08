// Which other programs may ask the memory.
import { signal } from "@preact/signals";
import { call } from "../program";
import type { Assistant } from "../program_types";

const assistants = signal<Assistant[]>([]);
const problem = signal("");

export async function loadAssistants() {
  assistants.value = await call("list_assistants");
}

export const isAnyConnected = () => assistants.value.some(({ connected }) => connected);

async function connect(client: string, connected: boolean) {
  problem.value = "";
  try {
    await call("connect_assistant", { client, connected });
  } catch (error) {
    problem.value = (error as Error).message;
  }
  await loadAssistants();
}

export function Assistants() {
  if (!assistants.value.length) return null;
  return (
    <section>
      <h2 class="row grey">Assistants that may ask your memory</h2>
      <AssistantChoices />
    </section>
  );
}

/** The first start asks this, too. */
export function AssistantChoices() {
  if (!assistants.value.length)
    return (
      <p class="grey">
        Assistants such as Claude or Cursor can ask your memory. Once one is on this machine, Settings offers to connect
        it.
      </p>
    );
  return (
    <>
      {assistants.value.map(({ client, label, connected }) => (
        <label class="row" key={client}>
          <input
            class="note"
            type="checkbox"
            checked={connected}
            onChange={(event) => {
              const box = event.currentTarget;
              const wanted = box.checked;
              box.checked = connected; // until its file says so
              connect(client, wanted);
            }}
          />
          <span>
            {label}
            <small>{connected ? "Gets answers from its next start on." : "Found on this machine."}</small>
          </span>
        </label>
      ))}
      {problem.value && <p class="row">{problem.value}</p>}
    </>
  );
}
