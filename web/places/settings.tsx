// Where answers come from, and how the program behaves.
import { signal } from "@preact/signals";
import type { ComponentChildren } from "preact";
import { useEffect } from "preact/hooks";
import { Backups } from "../parts/backup";
import { Computers, loadSharing, sharing } from "../parts/computers";
import { close, isAnythingOpen, Opened, Opens, open } from "../parts/opened";
import { ReadableCopy } from "../parts/readable_copy";
import { size } from "../parts/sizes";
import { Version } from "../parts/version";
import { call, listen } from "../program";
import type { AskKey, AutostartStatus, ByokProviderStatus, LlmSettings, StorageDiagnostics } from "../program_types";
import { Account } from "./account";
import { Assistants, isAnyConnected, loadAssistants } from "./assistants";
import { CLOUDS, CloudKeys, WhatLeaves } from "./cloud";
import { hasModel, Judge, lookForModels, ModelInUse, Models } from "./models";
import { HowItOpens } from "./passphrase";
import { isAnyAsked, Services } from "./services";
import { givesToTeams, hasOrganisation, Teams } from "./teams";

type Tier = LlmSettings["activeTier"];

const settings = signal<LlmSettings | null>(null);
const keys = signal<ByokProviderStatus[]>([]);
const autostart = signal<AutostartStatus | null>(null);
const askKey = signal<AskKey | null>(null);
const storage = signal<StorageDiagnostics | null>(null);

export async function loadSettings() {
  // All at once: a row that comes later would push what is about to be clicked.
  [{ storage: storage.value }, settings.value, keys.value, autostart.value, askKey.value] = await Promise.all([
    call("get_privacy_state"),
    call("get_llm_settings"),
    call("get_byok_provider_status"),
    call("get_autostart_status"),
    call("get_ask_key"),
    lookForModels(),
    loadSharing(false),
    loadAssistants(),
  ]);
}
listen("llm-settings-changed", (now) => {
  settings.value = now;
});
listen("byok-status-changed", (now) => {
  keys.value = now;
});

const use = async (change: { activeTier: Tier; activeProvider?: LlmSettings["activeProvider"] }) => {
  settings.value = await call("save_llm_settings", change);
};

/** Until there is a model, the user's own sentences answer. */
const tierInForce = ({ activeTier }: LlmSettings): Tier =>
  activeTier === "local" && !hasModel.value ? "offlineExtractive" : activeTier;

const hasKey = ({ key }: (typeof CLOUDS)[0]) => keys.value.some((one) => one.provider === key && one.configured);
const cloudInUse = (now: LlmSettings) => CLOUDS.find(({ provider }) => provider === now.activeProvider);

async function choose(tier: Tier, now: LlmSettings) {
  if (tier === "local") open(ModelChoice);
  if (tier !== "byokCloud") return use({ activeTier: tier });
  const cloud = [cloudInUse(now), ...CLOUDS].find((one) => one && hasKey(one));
  if (!cloud) {
    settings.value = { ...now }; // the choice goes back to what holds
    return open(KeyChoice);
  }
  return use({ activeTier: tier, activeProvider: cloud.provider });
}

export function Settings() {
  const now = settings.value;
  useEffect(() => {
    loadSettings();
  }, []);
  if (!now) return <main />;
  const cloud = now.activeTier === "byokCloud" && cloudInUse(now);
  // An organization is told how this machine is protected.
  const leaving = givesToTeams()
    ? "Only what you give a team"
    : `Nothing${hasOrganisation.value ? " of your own" : ""}`;
  return (
    <>
      <main>
        <div class="row">
          <h1>
            {cloud
              ? `Questions go to ${cloud.name}.`
              : isAnyAsked() || isAnyConnected()
                ? "Questions stay on this machine."
                : `${leaving} leaves this machine${sharing.value?.isConfigured ? " unsealed" : ""}.`}
          </h1>
        </div>

        <section>
          <h2 class="row grey">Answers come from</h2>
          <AnswerSources />
        </section>

        <Assistants />
        <Services />
        <Account />
        <Teams />

        <section>
          <h2 class="row grey">Vembra</h2>
          <label class="row">
            <input
              class="note"
              type="checkbox"
              checked={autostart.value?.enabled}
              onChange={async (event) => {
                autostart.value = await call("set_autostart_enabled", { enabled: event.currentTarget.checked });
              }}
            />
            <span>Starts with the desktop</span>
          </label>
          {askKey.value && <KeyToAsk {...askKey.value} />}
          {storage.value && <Place {...storage.value} />}
          <HowItOpens />
          <Computers />
          <Backups />
          <ReadableCopy />
          <Version />
        </section>
      </main>
      {isAnythingOpen() ? <Opened /> : <WhatLeaves />}
    </>
  );
}

/** The first start asks this, too. What a choice needs stands beside it. */
export function AnswerSources() {
  useEffect(() => {
    loadSettings();
  }, []);
  const now = settings.value;
  if (!now) return null;
  const cloud = cloudInUse(now);
  return (
    <>
      <Source tier="offlineExtractive" now={now} name="Your own sentences">
        Vembra shows the places that come nearest. <Judge />
      </Source>
      <Source tier="local" now={now} name="A model on this machine">
        <ModelInUse settings={now} /> <Opens what={ModelChoice}>{hasModel.value ? "Change" : "Choose one"}</Opens>
      </Source>
      <Source tier="byokCloud" now={now} name="A cloud, with your key">
        {cloud && hasKey(cloud) ? `${cloud.name}. ` : "What you ask leaves this machine. "}
        <Opens what={KeyChoice}>{CLOUDS.some(hasKey) ? "Change" : "Add a key"}</Opens>
      </Source>
    </>
  );
}

function ModelChoice() {
  const now = settings.value;
  if (!now) return null;
  return (
    <Models
      settings={now}
      onChange={(changed) => {
        settings.value = changed;
      }}
      onClose={close}
    />
  );
}

const KeyChoice = () => (
  <CloudKeys
    keys={keys.value}
    onUse={(activeProvider) => use({ activeTier: "byokCloud", activeProvider })}
    onClose={close}
  />
);

interface SourceProps {
  tier: Tier;
  now: LlmSettings;
  name: string;
  children: ComponentChildren;
}

function Source({ tier, now, name, children }: SourceProps) {
  return (
    <label class="row">
      <input
        class="note"
        type="radio"
        name="source"
        checked={tier === tierInForce(now)}
        onChange={() => choose(tier, now)}
      />
      <span>
        {name}
        <small>{children}</small>
      </span>
    </label>
  );
}

function KeyToAsk({ keys, works, canSet }: AskKey) {
  if (works) return <div class="row">{keys} asks from anywhere</div>;
  return (
    <div class="row">
      <span>
        {keys} belongs to your desktop
        {!canSet && <small>Its settings can give a key to “vembra-ask”, which asks from anywhere.</small>}
      </span>
      {canSet && (
        <button
          type="button"
          class="do"
          onClick={async () => {
            askKey.value = await call("set_ask_key");
          }}
        >
          Let it ask from anywhere
        </button>
      )}
    </div>
  );
}

function Place({ dbPath, dbSizeBytes, walSizeBytes }: StorageDiagnostics) {
  const folder = dbPath.slice(0, dbPath.lastIndexOf("/"));
  return (
    <div class="row">
      <span>Keeps {size(dbSizeBytes + walSizeBytes)}, encrypted</span>
      <button type="button" class="do" onClick={() => call("open_target_path_or_url", { target: folder })}>
        Show the folder
      </button>
    </div>
  );
}
