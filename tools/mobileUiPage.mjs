/** Bundles the local platform's mobile UI for the phone that runs in a browser. */
import { getConfig } from "expo/config/index.js";
import { build, mergeConfig } from "vite";
import { pageConfig, projectPath } from "./vitePage.mjs";

/**
 * One script with its fonts and pictures inlined, because the page's update engine runs only that.
 * @param {Record<string, string>} settings see sources/platform/buildSettings.ts
 * @returns {Promise<Uint8Array>}
 */
export async function bundleMobileUiForPage(settings) {
  // Expo's own bundler defines this; the client reads its runtime version from it.
  const APP_MANIFEST = JSON.stringify(getConfig(projectPath(""), { isPublicConfig: true }).exp);
  const config = pageConfig("dev/mobileUi", {
    settings: { ...settings, APP_MANIFEST },
    development: false,
  });
  const lib = { entry: "entry.tsx", formats: ["iife"], name: "mobileUi" };
  const [{ output }] = /** @type {import("vite").Rolldown.RolldownOutput[]} */ (
    await build(mergeConfig(config, { logLevel: "error", build: { write: false, lib } }))
  );
  return Buffer.from(output[0].code);
}
