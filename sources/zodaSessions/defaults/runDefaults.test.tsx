/*
 * Exercises the stored run defaults, the prompt draft and the MCP configuration against
 * localStorage under a test host. Storage is emptied and the host set again before each case, and
 * mocks are undone after it, so a case may switch accounts or break a write without touching the
 * next. Two rules recur: tokens stay out of storage, and unusable stored values fall back instead
 * of failing.
 */
import { clearDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setEmbeddedHost } from "../testing/launchHost";
import {
  applyMcpDefaultsToSession,
  buildMcpSessionConfig,
  normalizeMcpDefaults,
  parseMcpDefaultsJson,
  stringifyMcpDefaults,
} from "./mcpConfig";
import {
  clearZodaGlobalAgentDraft,
  defaultZodaRunDefaults,
  loadZodaGlobalAgentDraft,
  loadZodaGlobalDefaults,
  saveZodaGlobalAgentDraft,
  saveZodaGlobalDefaults,
  subscribeZodaGlobalDefaults,
} from "./runDefaults";

/**
 * Includes the account id, which is why a change of account hides what was saved.
 */
const KEY = "zanvo-zoda.account.account-1.zanvo-zoda.globalRunDefaults.v1";
const shipped = defaultZodaRunDefaults();

beforeEach(() => {
  localStorage.clear();
  setTestHost();
});
afterEach(() => void vi.restoreAllMocks());

// With nothing stored, the shipped effort applies; a stored object without one reads as null, so
// an absent field isn't the same as absent defaults.
test.each([
  [null, { defaultModel: "", defaultReasoningEffort: "medium" }],
  ['{"messageSendMode":"other"}', { defaultReasoningEffort: null, messageSendMode: "steer" }],
  ["{broken", shipped],
])("loading the stored text %s", (stored, expected) => {
  if (stored) localStorage.setItem(KEY, stored);
  expect(loadZodaGlobalDefaults()).toMatchObject(expected);
});

test("defaults belong to their account, and no token is stored", () => {
  setEmbeddedHost({});
  const mcp = { ...shipped.mcp, githubToken: "secret" };
  saveZodaGlobalDefaults({ ...shipped, machineId: " phone ", cwd: " /repo ", mcp });
  expect(loadZodaGlobalDefaults()).toMatchObject({ targetMode: "embedded", cwd: "/repo" });
  expect(localStorage.getItem(KEY)).not.toContain("secret");
  setTestHost({ accountId: "other" });
  expect(loadZodaGlobalDefaults().cwd).toBe("~");
  // Without a host, the save must write nothing: the one entry left is the first account's.
  clearDefaultZanvoZodaHost();
  saveZodaGlobalDefaults(shipped);
  expect(localStorage).toHaveLength(1);
});

test("an old token leaves the storage on the first load that can write", () => {
  localStorage.setItem(KEY, JSON.stringify({ cwd: "/repo", mcp: { gitlabToken: "secret" } }));
  // Only the first write after this line fails. That load must still return the values with the
  // token blanked, and the next load must remove it from storage.
  vi.spyOn(Storage.prototype, "setItem").mockImplementationOnce(() => {
    throw new Error("Quota exceeded");
  });
  expect(loadZodaGlobalDefaults()).toMatchObject({ cwd: "/repo", mcp: { gitlabToken: "" } });
  loadZodaGlobalDefaults();
  expect(localStorage.getItem(KEY)).not.toContain("secret");
});

test("no token enters or leaves the MCP defaults as text", () => {
  const mcp = { ...shipped.mcp, githubToken: "secret", gitlabToken: "secret" };
  expect(stringifyMcpDefaults(mcp)).not.toContain("secret");
  expect(parseMcpDefaultsJson(JSON.stringify(mcp))).toEqual(shipped.mcp);
});

test("listeners are notified of saves here and in other windows", () => {
  const listener = vi.fn();
  const unsubscribe = subscribeZodaGlobalDefaults(listener);
  const announce = (key: string | null) => dispatchEvent(new StorageEvent("storage", { key }));
  saveZodaGlobalDefaults(shipped);
  // A storage event with a null key means the whole storage was cleared, so it counts; the
  // unrelated key doesn't. With the save, that makes three calls.
  for (const key of [KEY, null, "unrelated"]) announce(key);
  unsubscribe();
  announce(KEY);
  expect(listener).toHaveBeenCalledTimes(3);
});

test("the prompt draft stands in for the fallback until it is cleared", () => {
  const draft = { systemPromptMode: "append", systemPrompt: "Be brief", rulesMd: "" } as const;
  saveZodaGlobalAgentDraft(draft);
  expect(loadZodaGlobalAgentDraft(shipped)).toEqual(draft);
  clearZodaGlobalAgentDraft();
  expect(loadZodaGlobalAgentDraft(shipped).systemPromptMode).toBe("default");
});

/**
 * Playwright is off here because it is on by default and would add a server to rows that expect
 * none.
 */
const enabled = { github: true, gitlab: true, playwright: false };

// The second row has both accounts but leaves their flags to the default false. The third has no
// account, yet yields an empty map rather than null.
test.each([
  [{ enabled }, null],
  [
    {
      enabled: { playwright: false },
      githubIntegrationAccountId: "h",
      gitlabIntegrationAccountId: "g",
    },
    null,
  ],
  [{ enabled, externalToolsDisabled: true }, {}],
  [
    { enabled, gitlabIntegrationAccountId: "g", gitlabApiUrl: " https://git.example/api/v4// " },
    {
      gitlab: {
        transport: "http",
        url: "https://git.example/api/v4/mcp",
        credentialAccountId: "g",
      },
    },
  ],
])("a session's MCP servers (%#)", (stored, servers) => {
  expect(buildMcpSessionConfig(normalizeMcpDefaults(stored))?.servers ?? null).toEqual(servers);
});

test("a failure to seed a session's MCP configuration is only logged", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  // A failure that got out would reject this await and fail the test.
  await applyMcpDefaultsToSession("s1", { servers: {}, externalToolsDisabled: true });
  expect(warn).toHaveBeenCalledOnce();
});
