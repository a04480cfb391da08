/** "Opening hours — Mozilla Firefox" in firefox-esr is "Opening hours". */
export function withoutProgram(title: string, program: string) {
  const parts = title.replace(/^[●•*\s]+/, "").split(/ [-–—] /);
  const last = parts.at(-1)?.toLowerCase() ?? "";
  const names = program.toLowerCase();
  const namesProgram =
    last.split(/\s+/).some((word) => word.length > 2 && names.includes(word)) || last.includes(names);
  return parts.length > 1 && namesProgram ? title.slice(0, title.length - last.length).replace(/ [-–—] $/, "") : title;
}
