// The user's other computers: where they share the memory, and how that stands.
import { computed, signal } from "@preact/signals";
import type { ComponentChildren } from "preact";
import { useEffect } from "preact/hooks";
import { call, listen } from "../program";
import type { NativeCloudFolders, SyncConfiguration, SyncPeerDevice, SyncStatusSnapshot } from "../program_types";
import { Beside } from "./beside";
import { ChosenPassphrase } from "./chosen_passphrase";
import { longDay } from "./dates";
import { timeOfDay } from "./durations";
import { Line } from "./line";
import { close, Opens } from "./opened";
import { number } from "./sizes";
import { waiting } from "./waiting";

export const sharing = signal<SyncStatusSnapshot | null>(null);
const clouds = signal<NativeCloudFolders | null>(null);
const choice = signal<"place" | "webDav" | "s3" | "join" | null>(null);
const isSignedOut = signal(false); // where they meet
const { isBusy, problem, busily } = waiting();

listen("sync-status-changed", (now) => {
  sharing.value = now;
  if (now.state === "synced") isSignedOut.value = false;
});
listen("sync-auth-expired", () => {
  isSignedOut.value = true;
});
export async function loadSharing(asksStore: boolean) {
  sharing.value = await call("get_sync_status", { asksStore });
}

// What can't be exchanged yet for want of a passphrase is asked for, and no fault.
async function exchange() {
  await call("trigger_sync_now").catch((error: Error) => {
    if (sharing.value?.neededPassphrase === "none") throw error;
  });
}

const shareIn = (provider: SyncConfiguration["provider"], remotePath: string | null) =>
  busily(async () => {
    sharing.value = await call("switch_sync_provider", { provider, remotePath });
    choice.value = null;
    await exchange();
  });

async function stop() {
  try {
    await call("stop_sharing");
  } finally {
    await loadSharing(false);
  }
}

const CLOUD_NAMES: Partial<Record<SyncConfiguration["provider"], string>> = {
  googleDrive: "Google Drive",
  oneDrive: "OneDrive",
};

/** "in the folder /mnt/office of this machine" */
function place({ provider, customCloudFolder, localBackupDir, webdavUrl, s3Bucket, s3Endpoint }: SyncConfiguration) {
  const cloud = CLOUD_NAMES[provider];
  if (cloud) return customCloudFolder ? `in ${cloud}, by its folder ${customCloudFolder}` : `in ${cloud}`;
  if (provider === "webDav") return `on ${webdavUrl}`;
  if (provider === "s3") return `in ${s3Bucket} on ${s3Endpoint}`;
  return `in the folder ${localBackupDir ?? clouds.value?.defaultLocalVaultPath ?? ""}`;
}

const isOfTeam = ({ config }: SyncStatusSnapshot) => config.provider === "enterpriseMesh";
const others = ({ peerDevices }: SyncStatusSnapshot) => peerDevices.filter((one) => !one.isCurrentDevice);
export const hasOthers = computed(
  () => !!sharing.value && !isOfTeam(sharing.value) && others(sharing.value).length > 0,
);

export function Computers() {
  const now = sharing.value;
  if (!now?.isConfigured)
    return (
      <div class="row">
        <span>Kept on this computer only</span>
        <Opens what={OtherComputers}>Share it with another of yours</Opens>
      </div>
    );
  const count = others(now).length;
  const isReady = now.neededPassphrase === "none";
  return (
    <div class="row">
      {isOfTeam(now)
        ? "Shared with its team"
        : !isReady || !count
          ? "Not shared with another computer yet"
          : `Shared with ${count === 1 ? "another computer" : `${count} other computers`}`}
      <small>
        {isReady ? <Pending {...now} /> : "A passphrase is missing."}{" "}
        <Opens what={OtherComputers}>{isReady ? "Show how" : "Type it"}</Opens>
      </small>
    </div>
  );
}

function Pending({ pendingOplogCount, lastSyncError }: SyncStatusSnapshot) {
  const rest = pendingOplogCount
    ? `${number(pendingOplogCount)} ${pendingOplogCount === 1 ? "change is" : "changes are"} still to be sent.`
    : "Everything is sent.";
  return (
    <>
      {lastSyncError &&
        (isSignedOut.value ? "The place where they meet asks you to sign in again. " : "The last exchange failed. ")}
      {rest}
    </>
  );
}

function OtherComputers() {
  useEffect(() => {
    choice.value = null;
    problem.value = "";
    loadSharing(true);
    call("detect_local_cloud_sync_folders").then((found) => {
      clouds.value = found;
    });
  }, []);
  const now = sharing.value;
  if (!now || !clouds.value) return null;
  return (
    <Beside name={isOfTeam(now) ? "The team’s computers" : "Your computers"} onClose={close}>
      {choice.value === "webDav" ? (
        <WebDav {...now.config} />
      ) : choice.value === "s3" ? (
        <S3 {...now.config} />
      ) : !now.isConfigured || choice.value === "place" ? (
        <Places {...clouds.value} />
      ) : choice.value === "join" ? (
        <Passphrase neededPassphrase="ofOtherComputers" />
      ) : (
        <Shared {...now} />
      )}
      {isBusy.value && <p class="grey">Asking there…</p>}
      {problem.value && <p role="alert">{problem.value}</p>}
    </Beside>
  );
}

interface PlaceProps {
  name: string;
  verb: string;
  onChoose: () => void;
  children: ComponentChildren;
}

const Place = ({ name, verb, onChoose, children }: PlaceProps) => (
  <li class="row">
    {name}
    <small>
      {children}{" "}
      <button type="button" class="do" disabled={isBusy.value} onClick={onChoose}>
        {verb}
      </button>
    </small>
  </li>
);

const Places = ({ onedrivePath, googleDrivePath }: NativeCloudFolders) => (
  <>
    <p>
      Your computers keep one memory by leaving what is new at a place that all of them reach. It is sealed before it
      leaves this one.
    </p>
    <ul>
      {onedrivePath && (
        <Place name="Your OneDrive" verb="Use it" onChoose={() => shareIn("oneDrive", onedrivePath)}>
          Its folder on this computer is all that is needed.
        </Place>
      )}
      {googleDrivePath && (
        <Place name="Your Google Drive" verb="Use it" onChoose={() => shareIn("googleDrive", googleDrivePath)}>
          Its folder on this computer is all that is needed.
        </Place>
      )}
      <Place
        name="A folder"
        verb="Choose it"
        onChoose={async () => {
          const [folder] = await call("plugin:dialog|open", { title: "Where your computers meet", directory: true });
          if (folder) shareIn("localFileSystem", folder);
        }}
      >
        On a network drive, or one that Nextcloud, Dropbox or Syncthing keeps in step.
      </Place>
      <Place
        name="A WebDAV server"
        verb="Name it"
        onChoose={() => {
          choice.value = "webDav";
        }}
      >
        Nextcloud and many others.
      </Place>
      <Place
        name="S3 storage"
        verb="Name it"
        onChoose={() => {
          choice.value = "s3";
        }}
      >
        Amazon’s, Cloudflare’s and many others.
      </Place>
    </ul>
  </>
);

const address = signal("");
const user = signal("");
const secret = signal("");
const bucket = signal("");
const region = signal("");

interface ServerProps {
  isComplete: boolean;
  provider: "webDav" | "s3";
  secretName: string;
  change: () => Partial<SyncConfiguration>;
  children: ComponentChildren;
}

/** The secret is stored apart and never shown again; an empty line leaves it as it is. */
function Server({ isComplete, provider, secretName, change, children }: ServerProps) {
  const now = sharing.value;
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        if (!now || !isComplete || isBusy.value) return;
        const typed = secret.value;
        secret.value = "";
        busily(async () => {
          if (typed) await call("save_sync_secret", { name: secretName, secret: typed });
          await call("configure_sync_settings", { config: { ...now.config, ...change(), provider } });
          await shareIn(provider, null);
        });
      }}
    >
      {children}
      {isComplete && !isBusy.value && (
        <div class="row">
          <button type="submit" class="do">
            Share the memory there
          </button>
        </div>
      )}
    </form>
  );
}

function WebDav({ webdavUrl, webdavUsername }: SyncConfiguration) {
  useEffect(() => {
    address.value = webdavUrl ?? "";
    user.value = webdavUsername ?? "";
  }, []);
  return (
    <Server
      isComplete={!!address.value.trim()}
      provider="webDav"
      secretName="webdav_password"
      change={() => ({ webdavUrl: address.value.trim(), webdavUsername: user.value.trim() })}
    >
      <Line name="Address, with https://" text={address} autofocus />
      <Line name="Your name there" text={user} />
      <Line name="Password" text={secret} isSecret />
    </Server>
  );
}

function S3({ s3Endpoint, s3Bucket, s3Region, s3AccessKeyId }: SyncConfiguration) {
  useEffect(() => {
    address.value = s3Endpoint ?? "";
    bucket.value = s3Bucket ?? "";
    region.value = s3Region ?? "";
    user.value = s3AccessKeyId ?? "";
  }, []);
  return (
    <Server
      isComplete={[address, bucket, user].every((line) => line.value.trim())}
      provider="s3"
      secretName="s3_secret_key"
      change={() => ({
        s3Endpoint: address.value.trim(),
        s3Bucket: bucket.value.trim(),
        s3Region: region.value.trim() || null,
        s3AccessKeyId: user.value.trim(),
      })}
    >
      <Line name="Address, with https://" text={address} autofocus />
      <Line name="Bucket" text={bucket} />
      <Line name="Region, if it has one" text={region} />
      <Line name="Access key" text={user} />
      <Line name="Its secret" text={secret} isSecret />
    </Server>
  );
}

function Shared(now: SyncStatusSnapshot) {
  if (now.neededPassphrase !== "none") return <Passphrase {...now} />;
  return (
    <>
      {isOfTeam(now) ? (
        <p>
          The team shares this memory by way of its organisation. That can read what its members have given out of their
          own memories, and sees nothing but sealed files of all else.
        </p>
      ) : (
        <p>They share this memory {place(now.config)}. Whoever looks there sees sealed files.</p>
      )}
      <ul>
        {now.peerDevices.map((one) => (
          <Computer key={one.deviceId} {...one} />
        ))}
      </ul>
      {!others(now).length && !isOfTeam(now) && (
        <p class="grey">On the other computer, open Settings and choose the same place.</p>
      )}
      <p>
        <Pending {...now} />
      </p>
      {now.lastSyncError && !problem.value && <p class="grey">{now.lastSyncError}</p>}
      <div class="row">
        {!isBusy.value && (
          <button type="button" class="do" onClick={() => busily(exchange)}>
            Exchange now
          </button>
        )}
        {!isOfTeam(now) && (
          <>
            <button
              type="button"
              class="do"
              onClick={() => {
                choice.value = "place";
              }}
            >
              Choose another place
            </button>
            <button type="button" class="do" onClick={() => busily(stop)}>
              Stop sharing
            </button>
          </>
        )}
      </div>
      {!isOfTeam(now) && <p class="grey">Who stops sharing keeps on this computer all that is here now.</p>}
      <When {...now.config} />
    </>
  );
}

const Computer = ({ deviceId, deviceName, isCurrentDevice, lastSyncedAtMs, keepsOtherMemory }: SyncPeerDevice) => (
  <li class="row">
    <span>
      {deviceName ?? `Computer ${deviceId.replace("dev_", "")}`}
      <small>
        {isCurrentDevice
          ? "This one."
          : keepsOtherMemory
            ? "It keeps a memory of its own there."
            : lastSyncedAtMs
              ? `Last heard from ${longDay(lastSyncedAtMs)} at ${timeOfDay(lastSyncedAtMs)}.`
              : "It has told nothing yet."}
      </small>
    </span>
    {keepsOtherMemory && (
      <button
        type="button"
        class="do"
        onClick={() => {
          choice.value = "join";
        }}
      >
        Join the two
      </button>
    )}
  </li>
);

const WHEN: [SyncConfiguration["schedule"], string][] = [
  ["periodic5Min", "Every 5 minutes"],
  ["periodic15Min", "Every 15 minutes"],
  ["periodic1Hour", "Every hour"],
  ["onIdleOrLock", "When you lock the screen"],
  ["manualOnly", "Only when you say so"],
];

const When = (config: SyncConfiguration) => (
  <section>
    <h2 class="row grey">They exchange what is new</h2>
    {WHEN.map(([schedule, name]) => (
      <label class="row" key={schedule}>
        <input
          class="note"
          type="radio"
          name="when"
          checked={schedule === config.schedule}
          onChange={() =>
            busily(() =>
              call("configure_sync_settings", {
                config: { ...config, schedule, autoSyncOnLock: schedule !== "manualOnly" },
              }),
            )
          }
        />
        <span>{name}</span>
      </label>
    ))}
  </section>
);

const typed = signal("");

async function open(passphrase: string, joins: boolean) {
  await call("set_sync_passphrase", { passphrase, joins });
  choice.value = null;
  await loadSharing(false);
  busily(exchange);
}

function Passphrase({ neededPassphrase }: Pick<SyncStatusSnapshot, "neededPassphrase">) {
  if (neededPassphrase === "new")
    return (
      <>
        <p>Your other computers open the memory with a passphrase.</p>
        <p class="grey">Nobody can replace it. Write it down and keep it.</p>
        <ChosenPassphrase verb="Share the memory" onChoose={(passphrase) => open(passphrase, false)} />
      </>
    );
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        const passphrase = typed.value;
        typed.value = "";
        busily(() => open(passphrase, true));
      }}
    >
      <p>
        Another of your computers keeps its memory there. Type the passphrase that was chosen on it, and both hold what
        each of them has.
      </p>
      <Line name="Passphrase" text={typed} isSecret autofocus />
      {typed.value && (
        <div class="row">
          <button type="submit" class="do">
            Join them
          </button>
        </div>
      )}
    </form>
  );
}
