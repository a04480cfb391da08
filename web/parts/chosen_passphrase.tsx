// A new passphrase, typed twice.
import { signal } from "@preact/signals";
import { Line } from "./line";

const typed = signal("");
const repeated = signal("");
const problem = signal("");
const isBusy = signal(false);

/** `onChoose` may refuse it by an error, which is shown. */
export function ChosenPassphrase({
  verb,
  onChoose,
}: {
  verb: string;
  onChoose: (passphrase: string) => Promise<void>;
}) {
  const choose = async () => {
    isBusy.value = true;
    try {
      await onChoose(typed.value);
      typed.value = "";
      repeated.value = "";
    } catch (error) {
      problem.value = (error as Error).message;
    }
    isBusy.value = false;
  };
  const line = {
    isSecret: true,
    onWrite: () => {
      problem.value = "";
    },
  };
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        if (typed.value === repeated.value && !isBusy.value) choose();
      }}
    >
      <p class="grey">
        Choose a few words, together 16 letters or more, or 12 characters with capitals and digits or signs.
      </p>
      <Line name="New passphrase" text={typed} {...line} />
      <Line name="Once more" text={repeated} {...line} />
      {typed.value && typed.value === repeated.value && !isBusy.value && (
        <div class="row">
          <button type="submit" class="do">
            {verb}
          </button>
        </div>
      )}
      {!typed.value.startsWith(repeated.value) && <p class="grey">The two differ.</p>}
      {problem.value && <p role="alert">{problem.value}</p>}
    </form>
  );
}
