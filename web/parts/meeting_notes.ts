// The lines that the user writes in a meeting, each with its minute: "- 03:12 Ann buys rope".
import type { MeetingDetailPayload } from "../program_types";

export interface Note {
  minute: string; // "03:12"; empty when nobody knows
  text: string;
}

export function minute(offsetMs: number) {
  const seconds = Math.floor(Math.max(0, offsetMs) / 1000);
  return [Math.floor(seconds / 60), seconds % 60].map((part) => String(part).padStart(2, "0")).join(":");
}

const LINE = /^[\s\-*•]*(?:(\d{2,4}:[0-5]\d)\s+)?(.*?)\s*$/;
export const notesIn = (markdown: string): Note[] =>
  markdown
    .split("\n")
    .map((line) => LINE.exec(line) ?? ["", "", ""])
    .map(([, minute = "", text]) => ({ minute, text }))
    .filter(({ text }) => text);

export const markdownOf = (notes: Note[]) =>
  notes.map(({ minute, text }) => `- ${minute ? `${minute} ` : ""}${text}`).join("\n");

/** A part of the finished note, without its heading. */
function partOf({ meeting }: MeetingDetailPayload, name: string) {
  const part = meeting.blendedSummaryMd.split(/^## /m).find((one) => one.startsWith(`${name}\n`));
  return part?.slice(name.length).trim() ?? "";
}

/** What a model wrote; otherwise it only counts what stands beneath. */
export function summaryOf(detail: MeetingDetailPayload) {
  const summary = partOf(detail, "Summary");
  return /^(\*\*|Bot-free)/.test(summary) ? "" : summary;
}

export const decisionsOf = (detail: MeetingDetailPayload) =>
  partOf(detail, "Decisions")
    .split("\n")
    .map((line) => line.replace(/^- /, ""))
    .filter((line) => line && line !== "No explicit decisions flagged.");
