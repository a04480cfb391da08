import type { DocumentArtifact } from "../program_types";

type Kind = DocumentArtifact["sourceKind"];

const NAMES: Partial<Record<Kind, string>> = {
  pdf: "PDF",
  docx: "Word",
  pptx: "Slides",
  xlsx: "Spreadsheet",
  csv: "Table",
  code: "Program code",
  markdown: "Notes",
  uiaViewport: "Text of a window",
  plainText: "Text",
  html: "Web page",
  email: "Mail",
  notebook: "Notebook",
  transcript: "Transcript",
  contactCalendar: "Calendar",
};

/** What a document is, in a word or two. */
export const kindName = (kind: Kind) => NAMES[kind] ?? "Document";
