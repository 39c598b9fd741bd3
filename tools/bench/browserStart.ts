/** How much the browser loads before the gate, and how the opening of an account grows with its sessions. */
import { readdirSync, readFileSync, statSync } from "node:fs";
import { resolve } from "node:path";
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import type { Browser } from "playwright-core";
import { webClientPages } from "../../dev/platform/browser/webClientPages";
import { startLocalPlatform } from "../../dev/platform/main";
import { launchChromium } from "../../tests/browser/chromium";
import { createAccount } from "../../tests/browser/gate/gateScreens";
import { openBrowser } from "../../tests/browser/webClient";
import { buildBundles } from "../build.mjs";
import { LOCAL_PLATFORM_PORT } from "../localSettings.mjs";

const BUILD = "build/web-local";
const ROUNDS = 5;

declare global {
  var openingMs: Promise<number>;
}

export async function run() {
  await buildBundles("web-local");
  const pages = () => [webClientPages(resolve(BUILD))];
  const [browser, platform] = await Promise.all([
    launchChromium(),
    startLocalPlatform({ port: LOCAL_PLATFORM_PORT, agentPaceMs: 0, pages }),
  ]);
  try {
    const few = await openingTime(browser, platform.origin, 5);
    const many = await openingTime(browser, platform.origin, 500);
    const opening = {
      name: "browser, unlock to a readable transcript, 500 sessions against 5",
      ratio: many / few,
      detail: `${many.toFixed(0)} ms against ${few.toFixed(0)} ms`,
    };
    return [opening, weighScripts()];
  } finally {
    await Promise.all([browser.close(), platform.close()]);
  }
}

function weighScripts() {
  const page = readFileSync(`${BUILD}/index.html`, "utf8");
  const scripts = readdirSync(`${BUILD}/assets`).filter((name) => name.endsWith(".js"));
  const kilobytes = (names: string[]) =>
    names.reduce((sum, name) => sum + statSync(`${BUILD}/assets/${name}`).size, 0) / 1000;
  return {
    name: "browser, kB of script before the gate",
    ratio: kilobytes(scripts.filter((name) => page.includes(name))),
    detail: `all scripts ${kilobytes(scripts).toFixed(0)} kB`,
    aim: 1250,
  };
}

async function openingTime(browser: Browser, address: string, sessions: number): Promise<number> {
  const { page } = await openBrowser(browser, address);
  await createAccount(page, `With ${sessions}`);
  const sessionId = await page.evaluate(startSessions, sessions);
  await page.addInitScript(timeOpening);
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < ROUNDS; round += 1) {
    await page.goto(`${address}/sessions/${sessionId}`);
    best = Math.min(best, await page.evaluate(() => openingMs));
  }
  await page.context().close();
  return best;
}

/** Runs in the page. Every session gets one finished turn; returns the id of the last. */
async function startSessions(count: number): Promise<string> {
  const host: ZanvoZodaHost = Reflect.get(globalThis, "__zanvoZodaDefaultHostState__").host;
  const [workspace] = host.store?.getSnapshot().workspaces.values() ?? [];
  const body = JSON.stringify({
    execution_environment_id: workspace?.executionEnvironmentId,
    workspace_id: workspace?.id,
  });
  let sessionId = "";
  for (let index = 0; index < count; index += 1) {
    const response = await host.api.fetch?.("/v1/agent-sessions", { method: "POST", body });
    sessionId = (await response?.json())?.session_id;
    await host.sessions?.refreshSession?.(sessionId);
    await host.sessions?.sendMessage?.(sessionId, "echo Readable");
  }
  return sessionId;
}

/** Runs in the page: from the moment the worker gets the keys until the transcript shows the answer. */
function timeOpening(): void {
  let unlockedAt = 0;
  const { postMessage } = MessagePort.prototype;
  MessagePort.prototype.postMessage = function (this: MessagePort, message) {
    if (["unlock", "runtime-material"].includes(message?.command)) unlockedAt ||= performance.now();
    postMessage.call(this, message);
  };
  globalThis.openingMs = new Promise((resolve) => {
    new MutationObserver(() => {
      const text = document.querySelector("[aria-label=Transcript]")?.textContent;
      if (text?.includes("Readable")) resolve(performance.now() - unlockedAt);
    }).observe(document, { childList: true, subtree: true });
  });
}
