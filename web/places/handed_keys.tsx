// A link may hand over keys for clouds. Any web site can hold such a link, so nothing of it is kept unasked.
import { signal } from "@preact/signals";
import { useLayoutEffect, useRef } from "preact/hooks";
import { Beside, isAsking } from "../parts/beside";
import { call } from "../program";
import type { ByokProviderStatus } from "../program_types";
import { CLOUDS } from "./cloud";

interface HandedKey {
  provider: string;
  apiKey: string;
  replaced: string | null; // how the key ends that would go
}
const handed = signal<HandedKey[] | null>(null);
const problem = signal("");
handed.subscribe((keys) => {
  isAsking.value = keys !== null;
});

/** JSON, as it is or in Base64. */
function credentialsIn(bundle: string): unknown[] {
  for (const text of [() => bundle, () => atob(bundle.replace(/-/g, "+").replace(/_/g, "/"))]) {
    try {
      const found = JSON.parse(text());
      return [found.credentials ?? found].flat();
    } catch {}
  }
  return [];
}

/** An address that comes along is left out: a key goes to its own cloud only. */
function keysIn(bundle: string, known: ByokProviderStatus[]): HandedKey[] {
  return credentialsIn(bundle).flatMap((one) => {
    const { provider, apiKey } = Object(one) as Record<string, unknown>;
    const cloud = known.find((status) => status.provider === provider);
    if (!cloud || typeof apiKey !== "string" || !apiKey.trim()) return [];
    return [{ provider: cloud.provider, apiKey: apiKey.trim(), replaced: cloud.maskedLast4 }];
  });
}

export async function offerKeys(bundle: string) {
  problem.value = "";
  handed.value = keysIn(bundle, await call("get_byok_provider_status"));
}

const nameOf = (provider: string) => CLOUDS.find(({ key }) => key === provider)?.name ?? provider;

async function keep(keys: HandedKey[]) {
  try {
    await call("save_byok_credentials", {
      credentials: keys.map(({ provider, apiKey }) => ({ provider, apiKey, label: null, baseUrl: null })),
    });
    handed.value = null;
  } catch (error) {
    problem.value = (error as Error).message;
  }
}

export function HandedKeys() {
  const keys = handed.value;
  const leave = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    leave.current?.focus();
  }, [keys]);
  if (!keys) return null;
  return (
    <Beside name={keys.length > 0 ? "Keep keys from a link?" : "The link holds no key that Vembra knows."} isQuestion>
      {keys.length > 0 && (
        <>
          <ul>
            {keys.map(({ provider, apiKey, replaced }) => (
              <li key={provider} class="row">
                <span>
                  {nameOf(provider)}, ending in {apiKey.slice(-4)}
                  {replaced && <small>Your own, ending in {replaced}, would be gone.</small>}
                </span>
              </li>
            ))}
          </ul>
          <p class="grey">
            Whoever owns a key can read what is asked with it. Keep only keys that you have asked for yourself.
          </p>
        </>
      )}
      {problem.value && <p role="alert">{problem.value}</p>}
      <div class="row">
        {keys.length > 0 && (
          <button type="button" class="do" onClick={() => keep(keys)}>
            Keep
          </button>
        )}
        <button
          ref={leave}
          type="button"
          class="do"
          data-key="Escape"
          onClick={() => {
            handed.value = null;
          }}
        >
          {keys.length > 0 ? "Don’t" : "Close"}
        </button>
      </div>
    </Beside>
  );
}
