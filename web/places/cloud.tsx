// Clouds that answer with the user's own key, and what they would get.

import { signal } from "@preact/signals";
import { Beside } from "../parts/beside";
import { Line } from "../parts/line";
import { call } from "../program";
import type { ByokProviderStatus, LlmSettings, MaskedDiffPreviewPayload, MaskedDiffSegment } from "../program_types";

type Provider = LlmSettings["activeProvider"];
export const CLOUDS: { key: string; provider: Provider; name: string }[] = [
  { key: "anthropic", provider: "claude", name: "Claude" },
  { key: "gemini", provider: "gemini", name: "Gemini" },
  { key: "openai", provider: "openAi", name: "OpenAI" },
];

const chosen = signal(CLOUDS[0]);
const typedKey = signal("");
const problem = signal("");
const question = signal("");
const preview = signal<MaskedDiffPreviewPayload | null>(null);

async function show(prompt: string) {
  const answer = prompt.trim() ? await call("preview_masked_prompt", { prompt }) : null;
  if (question.value === prompt) preview.value = answer;
}

/** What is taken out gets a number, so that the answer can speak of it. */
function standIn(segment: MaskedDiffSegment, all: MaskedDiffSegment[]) {
  if (segment.kind === "redacted_secret") return "a secret";
  const names = [...new Set(all.filter(({ kind }) => kind === segment.kind).map((one) => one.transmittedText))];
  return `name\u00a0${names.indexOf(segment.transmittedText) + 1}`;
}

/** A question as it would leave the machine: what is taken out stands in grey. */
export function WhatLeaves() {
  return (
    <Beside name="What a cloud would get">
      <p class="grey">
        Your question and the sentences that answer it. What looks like a name or a password is taken out; try what you
        would ask.
      </p>
      <Line name="Try a question" text={question} onWrite={show} />
      {preview.value && (
        <p>
          {preview.value.diffSegments.map((segment, index, all) =>
            segment.kind === "unchanged" ? (
              segment.transmittedText
            ) : (
              <span key={index} class="grey">
                {standIn(segment, all)}
              </span>
            ),
          )}
        </p>
      )}
    </Beside>
  );
}

interface Props {
  keys: ByokProviderStatus[];
  onUse: (provider: Provider) => void;
  onClose: () => void;
}

export function CloudKeys({ keys, onUse, onClose }: Props) {
  const { key, name, provider } = chosen.value;
  const stored = keys.find((one) => one.provider === key && one.configured);
  const save = async () => {
    try {
      await call("save_byok_credentials", {
        credentials: [{ provider: key, apiKey: typedKey.value, label: null, baseUrl: null }],
      });
      typedKey.value = "";
      problem.value = "";
      onUse(provider);
    } catch (error) {
      problem.value = (error as Error).message;
    }
  };
  return (
    <Beside name="A cloud, with your key" onClose={onClose}>
      <p class="grey">The key is kept encrypted on this machine and goes only to its cloud.</p>
      <section>
        {CLOUDS.map((cloud) => (
          <label key={cloud.key} class="row">
            <input
              class="note"
              type="radio"
              name="cloud"
              checked={cloud === chosen.value}
              onChange={() => {
                chosen.value = cloud;
              }}
            />
            <span>{cloud.name}</span>
          </label>
        ))}
      </section>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          save();
        }}
      >
        <Line
          name={`Key of ${name}`}
          hint={stored ? `The key ends in ${stored.maskedLast4}` : undefined}
          text={typedKey}
          isSecret
        />
        <div class="row">
          {typedKey.value.trim() && (
            <button type="submit" class="do">
              Keep and use it
            </button>
          )}
          {stored && !typedKey.value && (
            <>
              <button type="button" class="do" onClick={() => onUse(provider)}>
                Use it
              </button>
              <button type="button" class="do" onClick={() => call("delete_byok_credential", { provider: key })}>
                Forget the key
              </button>
            </>
          )}
        </div>
        {problem.value && <p role="alert">{problem.value}</p>}
      </form>
    </Beside>
  );
}
