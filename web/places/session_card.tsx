// What else is known of one stretch of work: its branch, the files that changed, and what was read meanwhile.
import type { ComponentChildren } from "preact";
import type { SessionCardDetails } from "../program_types";
import { fileName } from "./day";

export type { SessionCardDetails };

export function SessionCard({ title, card }: { title: string; card: SessionCardDetails }) {
  const files = card.fileChips.filter((file) => file.fileName !== title);
  const others = card.referencedDocuments.map(fileName).filter((name) => name !== title);
  return (
    <>
      <Rows name="Branch">{card.gitBranch && <li class="row">{card.gitBranch}</li>}</Rows>
      <Rows name="Files">
        {files.map(({ fileName, linesAdded, linesRemoved }) => (
          <li key={fileName} class="row">
            <span>{fileName}</span>
            {linesAdded + linesRemoved > 0 && (
              <span class="grey">
                +{linesAdded} −{linesRemoved}
              </span>
            )}
          </li>
        ))}
      </Rows>
      <Rows name="Read meanwhile">
        {others.map((name) => (
          <li key={name} class="row">
            {name}
          </li>
        ))}
      </Rows>
    </>
  );
}

function Rows({ name, children }: { name: string; children: ComponentChildren }) {
  if (!children || (Array.isArray(children) && children.length === 0)) return null;
  return (
    <section>
      <h2 class="row grey">{name}</h2>
      <ul>{children}</ul>
    </section>
  );
}
