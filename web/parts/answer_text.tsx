// What a language model wrote: Markdown that can't do anything but look like text. "[2]" leads to the second source.
import DOMPurify from "dompurify";
import MarkdownIt from "markdown-it";

const markdown = new MarkdownIt({ html: false, linkify: false });
const SOURCES = / ?\[(\d{1,2}(?:, \d{1,2})*)\]/g; // they hang on the word before
// "[2]" in code is code, and in what is quoted it belongs to the document.
markdown.renderer.rules.text = (tokens, index, _options, env) => {
  const text = markdown.utils.escapeHtml(tokens[index].content);
  const link = (_: string, numbers: string) =>
    `<sup>${numbers.replace(/\d+/g, (number) => `<a data-source="${number}">${number}</a>`)}</sup>`;
  return env?.hasSources ? text.replace(SOURCES, link) : text;
};

function toHtml(text: string, hasSources: boolean) {
  return DOMPurify.sanitize(markdown.render(text, { hasSources }), {
    FORBID_TAGS: ["img", "style", "form", "input"],
    FORBID_ATTR: ["style", "href"],
  });
}

export function AnswerText({ text, onSource }: { text: string; onSource?: (index: number) => void }) {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the list of sources has the same links
    // biome-ignore lint/a11y/useKeyWithClickEvents: and can be reached with the keyboard
    <div
      class="written"
      onClick={(event) => {
        const source = (event.target as HTMLElement).dataset.source;
        if (source) onSource?.(Number(source));
      }}
      dangerouslySetInnerHTML={{ __html: toHtml(text, !!onSource) }}
    />
  );
}
