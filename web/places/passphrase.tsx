// The memory may lie under a passphrase. Until that is typed, every place but Settings asks for it.

import { signal } from "@preact/signals";
import { Beside } from "../parts/beside";
import { ChosenPassphrase } from "../parts/chosen_passphrase";
import { Line } from "../parts/line";
import { close, Opens } from "../parts/opened";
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
const problem = signal("");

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
          <Line
            name="Passphrase"
            text={typed}
            isSecret
            autofocus
            onWrite={() => {
              problem.value = "";
            }}
          />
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
export function HowItOpens() {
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
        <Opens what={NewPassphrase}>{isKeyWrapped ? "Change it" : "Set a passphrase"}</Opens>
      )}
    </div>
  );
}

function NewPassphrase() {
  const set = async (passphrase: string) => {
    await call("wrap_vault_key", { passphrase });
    close();
  };
  return (
    <Beside name="A passphrase for your memory" onClose={close}>
      <p class="grey">
        Vembra asks for it after each start and whenever the screen was locked, and notes nothing until then. Backups
        that you make later open with it, too.
      </p>
      <p class="grey">
        It keeps out who sits at this machine. Who gets hold of your whole account could still read the texts of your
        documents and the titles of your windows.
      </p>
      <p>Nobody can replace it. A lost passphrase is a lost memory.</p>
      <ChosenPassphrase verb="Set it" onChoose={set} />
    </Beside>
  );
}
