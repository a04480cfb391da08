// Which version this is, and who brings the next one.
import { signal } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { call } from "../program";
import type { DeltaUpdateCheckResult, ProgramVersion } from "../program_types";

const now = signal<ProgramVersion | null>(null);
const offer = signal<DeltaUpdateCheckResult | null>(null);
const loaded = signal("");
const isBusy = signal(false);
const problem = signal("");

async function busily(work: () => Promise<void>) {
  isBusy.value = true;
  problem.value = "";
  await work().catch((error: Error) => {
    problem.value = error.message;
  });
  isBusy.value = false;
}

const look = () =>
  busily(async () => {
    offer.value = await call("check_delta_update");
  });

const load = (check: DeltaUpdateCheckResult) =>
  busily(async () => {
    loaded.value = await call("apply_delta_update", { check });
  });

export function Version() {
  useEffect(() => {
    call("get_program_version").then((version) => {
      now.value = version;
    });
  }, []);
  if (!now.value) return null;
  const { version, updatedBy } = now.value;
  const found = offer.value;
  return (
    <div class="row">
      <span>
        Version {version}
        {updatedBy === "packageManager" && <small>Your system’s package manager keeps it up to date.</small>}
        {found && !found.updateAvailable && <small>There is no newer one.</small>}
        {found?.updateAvailable && !loaded.value && <small>{found.version} is there.</small>}
        {loaded.value && <small>The newer one lies ready in {loaded.value}.</small>}
        {problem.value && <small role="alert">{problem.value}</small>}
      </span>
      {updatedBy === "maker" && !isBusy.value && !found && (
        <button type="button" class="do" onClick={look}>
          Look for a newer one
        </button>
      )}
      {found?.updateAvailable && !isBusy.value && !loaded.value && (
        <button type="button" class="do" onClick={() => load(found)}>
          Load it
        </button>
      )}
    </div>
  );
}
