// Backups: one is made here, and one of any computer is brought back.
import { signal } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { call } from "../program";
import type { BackupImportReceipt, BackupReceipt } from "../program_types";
import { Beside } from "./beside";
import { ChosenPassphrase } from "./chosen_passphrase";
import { Line } from "./line";
import { close, Opens } from "./opened";
import { size } from "./sizes";
import { waiting } from "./waiting";

const hasPassphrase = signal<boolean | null>(null);
const made = signal<BackupReceipt | null>(null);
const { isBusy, problem, busily } = waiting();

async function make(passphrase?: string) {
  made.value = await call("export_vbz_backup", { destinationPath: null, passphrase: passphrase ?? null });
  hasPassphrase.value = made.value.opensElsewhere;
}

export const Backups = () => (
  <div class="row">
    <span>Backups</span>
    <Opens what={MakeBackup}>Make one</Opens>
    <Opens what={BringBack}>Bring one back</Opens>
  </div>
);

function MakeBackup() {
  useEffect(() => {
    made.value = null;
    problem.value = "";
    call("has_backup_passphrase").then((has) => {
      hasPassphrase.value = has;
      if (has) busily(make);
    });
  }, []);
  return (
    <Beside name="A backup" onClose={close}>
      {hasPassphrase.value === false && !made.value && (
        <>
          <p>
            It holds all that is kept here, sealed. On another computer, or after this one is lost, only a passphrase
            opens it.
          </p>
          <p class="grey">Nobody can replace it. Write it down and keep it apart from the backup.</p>
          <ChosenPassphrase verb="Make the backup" onChoose={make} />
        </>
      )}
      {isBusy.value && <p class="grey">Writing it…</p>}
      {made.value && <Made {...made.value} />}
      {problem.value && <p role="alert">{problem.value}</p>}
    </Beside>
  );
}

function Made({ filePath, fileSizeBytes, documentArtifactCount, leftOut }: BackupReceipt) {
  const folder = filePath.slice(0, filePath.lastIndexOf("/"));
  return (
    <>
      <div class="row">
        <span>
          {documentArtifactCount.toLocaleString()} documents and all else, {size(fileSizeBytes)}
        </span>
        <button type="button" class="do" onClick={() => call("open_target_path_or_url", { target: folder })}>
          Show the folder
        </button>
      </div>
      <p class="grey">It lies in {folder}. Copy all of that to another disk: a backup has several files.</p>
      {leftOut.length > 0 && <p>Not in it, because it can’t be opened any more: {leftOut.join(", ")}.</p>}
    </>
  );
}

const file = signal("");
const needsPassphrase = signal(false);
const typed = signal("");
const restored = signal<BackupImportReceipt | null>(null);

async function restore(passphrase: string | null) {
  restored.value = await call("import_vbz_backup", { filePath: file.value, passphrase });
  needsPassphrase.value = false;
}

const choose = () =>
  busily(async () => {
    const chosen = await call("pick_backup_file");
    if (!chosen) return;
    file.value = chosen;
    restored.value = null;
    needsPassphrase.value = await call("backup_needs_passphrase", { filePath: chosen });
    if (!needsPassphrase.value) await restore(null);
  });

/** The page has loaded what it shows before a backup came back. */
export const hasRestored = () => restored.value !== null;

const BringBack = () => <RestoreBackup />;

function whatCameBack({ importedDocumentArtifacts, importedSessions, earlierTexts }: BackupImportReceipt) {
  if (importedDocumentArtifacts + importedSessions === 0)
    return "No documents or sessions came back: they are here already, or were forgotten here since.";
  const all = `${importedDocumentArtifacts.toLocaleString()} documents and ${importedSessions.toLocaleString()} sessions are here again.`;
  return earlierTexts === 0
    ? all
    : `${all} ${earlierTexts.toLocaleString()} of the documents are what files said before they were saved again; their names end in the date.`;
}

/** What was there already stays. */
export function RestoreBackup({ isFirstStart }: { isFirstStart?: boolean }) {
  return (
    <Beside
      name="From a backup"
      verbs={
        !isBusy.value && (
          <button type="button" class="do" onClick={choose}>
            Choose the file
          </button>
        )
      }
      onClose={isFirstStart ? undefined : close}
    >
      {!file.value && <p class="grey">Its name ends in .vbz. What is kept here already stays.</p>}
      {needsPassphrase.value && (
        <form
          onSubmit={(event) => {
            event.preventDefault();
            const passphrase = typed.value;
            typed.value = "";
            busily(() => restore(passphrase));
          }}
        >
          <p>Another computer made this backup. Type the passphrase that was chosen there.</p>
          <Line name="Passphrase" text={typed} isSecret autofocus />
          {typed.value && (
            <div class="row">
              <button type="submit" class="do">
                Open it
              </button>
            </div>
          )}
        </form>
      )}
      {isBusy.value && file.value && <p class="grey">Reading it…</p>}
      {restored.value && (
        <div class="row">
          <span>{whatCameBack(restored.value)}</span>
          {!isFirstStart && (
            <button type="button" class="do" onClick={() => location.reload()}>
              Show them
            </button>
          )}
        </div>
      )}
      {problem.value && <p role="alert">{problem.value}</p>}
    </Beside>
  );
}
