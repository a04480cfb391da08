// The passages of a document, without what Vembra itself has written about it, and as one reads them.
import { call } from "../program";

export async function passagesOf(artifactId: string) {
  const chunks = await call("get_document_chunks_v2", { artifactId });
  return chunks.filter(
    ({ chunkId, sectionHeading }) => !chunkId.endsWith("#intel_overview") && sectionHeading !== "Document Outline",
  );
}

/** Text files and mails are cut where a line was full, headings have marks, and people's addresses aren't kept. */
export function readable(text: string, kind = "") {
  if (kind.toLowerCase() === "code") return text;
  if (kind.toLowerCase() === "decision") return text.replace(/^\*\*.*?\*\*: /, ""); // its name stands above
  if (kind.toLowerCase() === "csv") return text.replace(/,(?=\S)/g, ", ");
  const joined = text.replace(/(?<=[^\n]{50})\n(?=\p{Ll})/gu, " ").replaceAll(" <[REDACTED_EMAIL]>", "");
  return joined.replace(/^#+ /gm, "");
}
