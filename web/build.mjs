// Builds the page into the folder named: checks its types, bundles it, and writes the compressed files as a C++ table,
// which becomes part of the program.
import { spawnSync } from "node:child_process";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { brotliCompressSync } from "node:zlib";
import { build } from "esbuild";

const TYPES = { css: "text/css", html: "text/html", js: "text/javascript", svg: "image/svg+xml" };
const here = dirname(fileURLToPath(import.meta.url));
const target = process.argv[2];

const check = spawnSync(join(here, "node_modules/.bin/tsc"), ["--project", here], { stdio: "inherit" });
if (check.status !== 0) process.exit(1);

const { outputFiles, warnings } = await build({
  absWorkingDir: here,
  entryPoints: ["main.tsx", "style.css"],
  entryNames: "[name]-[hash]",
  outdir: "/",
  bundle: true,
  minify: true,
  format: "esm",
  target: "safari17",
  write: false,
});
if (warnings.length > 0) process.exit(1);

const files = outputFiles.map((file) => ({ path: file.path, content: Buffer.from(file.contents) }));
let start = readFileSync(join(here, "index.html"), "utf8");
for (const { path } of files) start = start.replace(path.replace(/-[^-]+(\.\w+)$/, "$1"), path);
files.push({ path: "/index.html", content: Buffer.from(start) });
files.push({ path: "/icon.svg", content: readFileSync(join(here, "icon.svg")) });

const rows = files.map(({ path, content }, index) => {
  const compressed = brotliCompressSync(content);
  return {
    data: `static constexpr unsigned char FILE${index}[] = {${compressed.join(",")}};`,
    row: `    {"${path}", "${TYPES[path.split(".").pop()]}", {reinterpret_cast<char const*>(FILE${index}), ${compressed.length}}, ${content.length}},`,
  };
});
mkdirSync(target, { recursive: true });
writeFileSync(
  join(target, "page_assets.cpp"),
  `#include "app/ipc/page_assets.h"

${rows.map(({ data }) => data).join("\n")}

std::span<vembra::app::PageAsset const> vembra::app::page_assets()
{
    static PageAsset const assets[] = {
${rows.map(({ row }) => row).join("\n")}
    };
    return assets;
}
`,
);
