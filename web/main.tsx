import "./keys";

import { signal } from "@preact/signals";
import { render } from "preact";
import { useLayoutEffect } from "preact/hooks";
import { Companion } from "./companion";
import { FirstStart, isFirstStart } from "./first";
import { followLinks } from "./links";
import { Ask, Conversations } from "./places/ask";
import { Forget } from "./places/forget";
import { HandedKeys } from "./places/handed_keys";
import { CallOffer, Meetings } from "./places/meetings";
import { Memory } from "./places/memory";
import { Erasure } from "./places/organisation";
import { Locked, vault } from "./places/passphrase";
import { Projects } from "./places/projects";
import { Publish } from "./places/publish";
import { Settings } from "./places/settings";
import { Shield } from "./places/shield";
import { Today } from "./places/today";
import { Vaults } from "./places/vaults";
import { listen, windowName } from "./program";
import { Spotlight, SpotlightWindow } from "./spotlight";
import { focusPlace, type Place, place } from "./state";

const PLACES: Record<Place, { name: string; View: () => preact.JSX.Element }> = {
  ask: { name: "Ask", View: Ask },
  today: { name: "Today", View: Today },
  meetings: { name: "Meetings", View: Meetings },
  memory: { name: "Memory", View: Memory },
  projects: { name: "Projects", View: Projects },
  shield: { name: "Shield", View: Shield },
  settings: { name: "Settings", View: Settings },
};

// What went wrong with something that nobody waits for.
const failure = signal("");
addEventListener("unhandledrejection", ({ reason }) => {
  failure.value = reason instanceof Error ? reason.message : String(reason);
});

listen("browser-needs-restart", (name) => {
  failure.value = `${name} tells Vembra nothing, because it was open first. Start it anew, and its pages will be noted.`;
});

function Window() {
  useLayoutEffect(() => {
    scrollTo(0, 0); // where all is one column
    focusPlace();
  }, [place.value, isFirstStart()]);
  if (isFirstStart()) return <FirstStart />;
  const isLocked = vault.value?.isVaultLocked && place.value !== "settings";
  const View = isLocked ? Locked : PLACES[place.value].View;
  return (
    <>
      <nav aria-label="Places">
        {Object.entries(PLACES).map(([id, { name }]) => (
          <a key={id} href={`#${id}`} aria-current={id === place.value ? "page" : undefined}>
            {name}
          </a>
        ))}
        <Vaults />
        {place.value === "ask" && !isLocked && <Conversations />}
      </nav>
      <View />
      {!isLocked && <Forget />}
      {!isLocked && <Publish />}
      {!isLocked && <CallOffer />}
      <HandedKeys />
      <Erasure />
      {failure.value && !vault.value?.isVaultLocked && (
        <p role="alert">
          {failure.value}{" "}
          <button
            type="button"
            class="do"
            onClick={() => {
              failure.value = "";
            }}
          >
            Close
          </button>
        </p>
      )}
      {!vault.value?.isVaultLocked && <Spotlight />}
    </>
  );
}
if (windowName === "main") followLinks();

const WINDOWS = { main: Window, widget: Companion, spotlight: SpotlightWindow };
const Shown = WINDOWS[windowName];
render(<Shown />, document.body);
