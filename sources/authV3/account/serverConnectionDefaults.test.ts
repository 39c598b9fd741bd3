import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { readConfiguredStandaloneServerUrl } from "./serverConnectionDefaults";
import { isServerUnavailableError } from "./serverUnavailable";

const settings = vi.hoisted(
  (): Record<"browserServerUrl" | "zodaServerUrl" | "serverUrl", string | null> => ({
    browserServerUrl: null,
    zodaServerUrl: null,
    serverUrl: null,
  }),
);
vi.mock("@zanvo/zoda/platform/buildSettings", () => ({ buildSettings: settings }));

const DEFAULT = "http://127.0.0.1:13040";
const PACKAGED = "__ZANVO_PACKAGED_UI_SERVER_URL";
const BROWSER = "__ZANVO_E2E_BROWSER_SERVER_URL";

beforeEach(() => {
  Object.assign(settings, { browserServerUrl: null, zodaServerUrl: null, serverUrl: null });
});
afterEach(() => vi.unstubAllGlobals());

/** Simulates a desktop shell page, unless `markers` is overridden. */
function openPage(address: string, markers: object = { __TAURI_INTERNALS__: {} }): void {
  vi.stubGlobal("location", new URL(address));
  for (const [name, value] of Object.entries(markers)) vi.stubGlobal(name, value);
}

test("the phone, which has no page, uses the build's server and then the default", () => {
  vi.stubGlobal(BROWSER, "http://127.0.0.1:5000");
  settings.browserServerUrl = "https://browser.example";
  expect(readConfiguredStandaloneServerUrl()).toBe(DEFAULT);
  settings.serverUrl = "https://server.example";
  expect(readConfiguredStandaloneServerUrl()).toBe("https://server.example");
  settings.zodaServerUrl = "https://zoda.example";
  expect(readConfiguredStandaloneServerUrl()).toBe("https://zoda.example");
});

test.each([
  ["http://127.0.0.1:4000", "http://127.0.0.1:4000"],
  ["http://127.0.0.1:65535", "http://127.0.0.1:65535"],
  ["http://127.0.0.1:4000/", DEFAULT],
  ["http://127.0.0.1:13040", DEFAULT],
  ["http://127.0.0.1:1023", DEFAULT],
  ["http://127.0.0.1", DEFAULT],
  ["http://localhost:4000", DEFAULT],
  ["https://127.0.0.1:4000", DEFAULT],
  ["http://127.0.0.1:4000@any.example", DEFAULT],
  [["http://127.0.0.1:4000"], DEFAULT],
])("the packaged UI with the override %j uses %s", (override, expected) => {
  for (const address of ["https://tauri.localhost/app", "tauri://localhost"]) {
    openPage(address);
    vi.stubGlobal(PACKAGED, override);
    expect(readConfiguredStandaloneServerUrl()).toBe(expected);
  }
});

test("other pages ignore the packaged UI's override", () => {
  vi.stubGlobal(PACKAGED, "http://127.0.0.1:4000");
  for (const address of [
    "https://tauri.localhost:8443",
    "http://tauri.localhost",
    "https://tauri.localhost.example",
    "https://localhost",
  ]) {
    openPage(address);
    expect(readConfiguredStandaloneServerUrl()).toBe(DEFAULT);
  }
  vi.unstubAllGlobals();
  vi.stubGlobal(PACKAGED, "http://127.0.0.1:4000");
  openPage("tauri://localhost", { __TAURI__: {} });
  expect(readConfiguredStandaloneServerUrl()).toBe(DEFAULT);
});

test("an override defined as a getter on the global object is ignored", () => {
  openPage("tauri://localhost");
  Object.defineProperty(globalThis, PACKAGED, {
    get: () => "http://127.0.0.1:4000",
    configurable: true,
  });
  expect(readConfiguredStandaloneServerUrl()).toBe(DEFAULT);
  Reflect.deleteProperty(globalThis, PACKAGED);
});

test("a loopback page may override its server, other pages use the build's", () => {
  settings.browserServerUrl = "https://browser.example";
  vi.stubGlobal(BROWSER, "http://127.0.0.1:5000/");
  openPage("http://127.0.0.1:8081/home", {});
  expect(readConfiguredStandaloneServerUrl()).toBe("http://127.0.0.1:5000");
  vi.stubGlobal(BROWSER, "http://127.0.0.1:5000/path");
  expect(readConfiguredStandaloneServerUrl()).toBe("https://browser.example");

  vi.stubGlobal(BROWSER, "http://127.0.0.1:5000/");
  openPage("http://localhost", {});
  expect(readConfiguredStandaloneServerUrl()).toBe("https://browser.example");
  settings.browserServerUrl = null;
  expect(readConfiguredStandaloneServerUrl()).toBe(DEFAULT);
});

test.each([
  [new Error("Cannot reach the local cell at http://127.0.0.1:13040."), true],
  ["cannot reach Zanvo server", true],
  ["TypeError: Failed to fetch", true],
  [["connect ECONNREFUSED 127.0.0.1:13040"], true],
  ["ECONNREFUSED2", false],
  ["HTTP 503", false],
  [undefined, false],
])("detects an unreachable server: %s, %s", (failure, expected) => {
  expect(isServerUnavailableError(failure)).toBe(expected);
});
