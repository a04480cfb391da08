// The passages of a document, without what Vembra itself has written about it.
import { call } from "../program";

export async function passagesOf(artifactId: string) {
  const chunks = await call("get_document_chunks_v2", { artifactId });
  return chunks.filter(({ chunkId }) => !chunkId.endsWith("#intel_overview"));
}
