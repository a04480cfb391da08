import { signal } from "@preact/signals";

/** What goes on in one place while its user waits: one thing at a time, and what went wrong with the last. */
export function waiting() {
  const isBusy = signal(false);
  const problem = signal("");
  async function busily(work: () => Promise<unknown>) {
    isBusy.value = true;
    problem.value = "";
    await work().catch((error: Error) => {
      problem.value = error.message;
    });
    isBusy.value = false;
  }
  return { isBusy, problem, busily };
}
