/** How much script the browser loads before the gate. */
import { readdirSync, readFileSync, statSync } from "node:fs";
import { buildBundles } from "../build.mjs";

const BUILD = "build/web-local";

export async function run() {
  await buildBundles("web-local");
  const page = readFileSync(`${BUILD}/index.html`, "utf8");
  const scripts = readdirSync(`${BUILD}/assets`).filter((name) => name.endsWith(".js"));
  // Sizes on disk, uncompressed, with 1000 bytes to the kB: files of 300,000 and 200,000 bytes
  // give 500.
  const kilobytes = (names: string[]) =>
    names.reduce((sum, name) => sum + statSync(`${BUILD}/assets/${name}`).size, 0) / 1000;
  // A script counts as loaded before the gate if the page's HTML contains its file name. The
  // others appear only in the detail's total.
  return [
    {
      name: "browser, kB of script before the gate",
      ratio: kilobytes(scripts.filter((name) => page.includes(name))),
      detail: `all scripts ${kilobytes(scripts).toFixed(0)} kB`,
      aim: 1250,
    },
  ];
}
