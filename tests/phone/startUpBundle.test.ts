/** The installed app only pairs and downloads: the signed-in client comes with the mobile UI. */
import { readdirSync, readFileSync, statSync } from "node:fs";
import { expect, test } from "vitest";
import { LAYERS } from "../../tools/layerTable.mjs";

/** 5% above the 5.7 MB that the app weighed before there was a signed-in client. */
const MAX_BYTECODE_BYTES = 5_700_000 * 1.05;

const SIGNED_IN_FOLDERS = [
  ...LAYERS.slice(LAYERS.findIndex((layer) => layer.includes("phone")) + 1)
    .flat()
    .map((folder) => `sources/${folder}`),
  "dev",
  "node_modules/@microsoft/signalr",
  "node_modules/diff",
  "node_modules/expo-notifications",
];

function builtFile(build: string, extension: string): string {
  const folder = `build/${build}/_expo/static/js/android`;
  return `${folder}/${readdirSync(folder).find((name) => name.endsWith(extension))}`;
}

test("the start-up bundle holds no module of the signed-in client", () => {
  const map: { sources: string[] } = JSON.parse(
    readFileSync(builtFile("phone-in-node", ".map"), "utf8"),
  );
  expect(map.sources).toContain("/sources/phone/entry.tsx");
  const signedIn = new RegExp(`^/(?:${SIGNED_IN_FOLDERS.join("|")})[/.]`);
  expect(map.sources.filter((source) => signedIn.test(source))).toEqual([]);
});

test("the start-up bundle stays within its size budget", () => {
  expect(statSync(builtFile("android", ".hbc")).size).toBeLessThanOrEqual(MAX_BYTECODE_BYTES);
});
