// All that is kept, written to a file that needs no Vembra.
import { signal } from "@preact/signals";
import { call } from "../program";

const written = signal("");
const problem = signal("");

async function write(format: "markdown" | "json") {
  problem.value = "";
  try {
    written.value = (await call("save_gdpr_archive", { format })) ?? "";
  } catch (error) {
    problem.value = (error as Error).message;
  }
}

export const ReadableCopy = () => (
  <div class="row">
    <span>A copy without encryption</span>
    <button type="button" class="do" onClick={() => write("markdown")}>
      To read
    </button>
    <button type="button" class="do" onClick={() => write("json")}>
      For other programs
    </button>
    <small>{written.value ? `It lies in ${written.value}.` : "Whoever gets the file can read it."}</small>
    {problem.value && <small role="alert">{problem.value}</small>}
  </div>
);
