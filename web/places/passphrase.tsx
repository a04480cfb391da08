// The memory may lie under a passphrase. Until that is typed, every place but Settings asks for it.

import { signal } from "@preact/signals";
import { Line } from "../parts/line";
import { call, listen } from "../program";
import type { VaultState } from "../program_types";

export const vault = signal<VaultState | null>(null);
call("get_vault_state").then((now) => {
  vault.value = now;
});
listen("vault-state-changed", (now) => {
  // What the page shows of the memory goes with its key, and is there again with it.
  if (vault.value?.isVaultLocked !== now.isVaultLocked) location.reload();
  else vault.value = now;
});

const typed = signal("");
const repeated = signal("");
const problem = signal("");

const Typed = (line: { name: string; text: typeof typed; autofocus?: boolean }) => (
  <Line
    {...line}
    isSecret
    onWrite={() => {
      problem.value = "";
    }}
  />
);

export function Locked() {
  const unlock = async () => {
    const passphrase = typed.value;
    typed.value = "";
    await call("unlock_vault_with_passphrase", { passphrase }).catch(() => {
      problem.value = "It doesn’t open with this passphrase.";
    });
  };
  return (
    <main>
      <div class="row">
        <h1>Your memory is locked.</h1>
      </div>
      <p class="grey">Nothing is noted until you type the passphrase.</p>
      <section>
        <form
          onSubmit={(event) => {
            event.preventDefault();
            unlock();
          }}
        >
          <Typed name="Passphrase" text={typed} autofocus />
          {typed.value && (
            <div class="row">
              <button type="submit" class="do">
                Unlock
              </button>
            </div>
          )}
          {problem.value && <p role="alert">{problem.value}</p>}
        </form>
      </section>
    </main>
  );
}

/** How the memory opens, and the way to change that. */
export function HowItOpens({ onChange }: { onChange: () => void }) {
  if (!vault.value) return null;
  const { isKeyWrapped, isVaultLocked } = vault.value;
  return (
    <div class="row">
      <span>{isKeyWrapped ? "Opens with your passphrase" : "Opens by itself on this machine"}</span>
      {isVaultLocked ? (
        <a class="do" href="#ask">
          Unlock
        </a>
      ) : (
        <button type="button" class="do" onClick={onChange}>
          {isKeyWrapped ? "Change it" : "Set a passphrase"}
        </button>
      )}
    </div>
  );
}

export function NewPassphrase({ onDone }: { onDone: () => void }) {
  const set = async () => {
    try {
      await call("wrap_vault_key", { passphrase: typed.value });
      typed.value = "";
      repeated.value = "";
      onDone();
    } catch (error) {
      problem.value = (error as Error).message;
    }
  };
  return (
    <aside aria-label="A passphrase for your memory">
      <div class="row">
        <h2>
          <b>A passphrase for your memory</b>
        </h2>
      </div>
      <p class="grey">
        Vembra asks for it after each start and whenever the screen was locked, and notes nothing until then.
      </p>
      <p class="grey">
        It keeps out who sits at this machine. Who gets hold of your whole account could still find words of your
        documents.
      </p>
      <p class="grey">
        Choose a few words, together 16 letters or more, or 12 characters with capitals and digits or signs.
      </p>
      <p>Nobody can replace it. A lost passphrase is a lost memory.</p>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          if (typed.value === repeated.value) set();
        }}
      >
        <Typed name="New passphrase" text={typed} />
        <Typed name="Once more" text={repeated} />
        {typed.value && typed.value === repeated.value && (
          <div class="row">
            <button type="submit" class="do">
              Set it
            </button>
          </div>
        )}
        {!typed.value.startsWith(repeated.value) && <p class="grey">The two differ.</p>}
        {problem.value && <p role="alert">{problem.value}</p>}
      </form>
    </aside>
  );
}
