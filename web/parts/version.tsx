// Which version this is, who brings the next one, and what they may report of their use.
import { signal } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { call } from "../program";
import type { AnonymousTelemetryStatus, DeltaUpdateCheckResult, ProgramVersion } from "../program_types";
import { waiting } from "./waiting";

const now = signal<ProgramVersion | null>(null);
const reports = signal<AnonymousTelemetryStatus | null>(null);
const offer = signal<DeltaUpdateCheckResult | null>(null);
const loaded = signal("");
const { isBusy, problem, busily } = waiting();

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
    Promise.all([call("get_program_version"), call("get_anonymous_telemetry_status")]).then((all) => {
      [now.value, reports.value] = all;
    });
  }, []);
  if (!now.value) return null;
  const { version, updatedBy } = now.value;
  const found = offer.value;
  return (
    <>
      <div class="row">
        <span>Version {version}</span>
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
        {updatedBy === "packageManager" && <small>Your system’s package manager keeps it up to date.</small>}
        {found && !found.updateAvailable && <small>There is no newer one.</small>}
        {found?.updateAvailable && !loaded.value && <small>{found.version} is there.</small>}
        {loaded.value && <small>The newer one lies ready in {loaded.value}.</small>}
        {problem.value && <small role="alert">{problem.value}</small>}
      </div>
      {reports.value && <UsageReports {...reports.value} />}
    </>
  );
}

/** Nothing sends any yet. */
const UsageReports = ({ enabled, blockReason }: AnonymousTelemetryStatus) => (
  <label class="row">
    <input
      class="note"
      type="checkbox"
      checked={enabled}
      disabled={blockReason !== null}
      onChange={async (event) => {
        reports.value = await call("set_anonymous_telemetry_opt_in", { enabled: event.currentTarget.checked });
      }}
    />
    <span>
      Later versions may report anonymously how they are used
      <small>{blockReason ?? "This one sends no reports."}</small>
    </span>
  </label>
);
