/*
 * Drives the catalog store through a test host whose server answer and account can be changed in
 * the middle of a load. Most cases compare the list of published sizes, which shows both what
 * subscribers saw and how often they were told. They cover shared and overlapping loads, resets on
 * a change of account or host, and fixtures. The last two go through the identity hook, to show
 * that a mounted view loads the catalog by itself.
 */
import { act, renderHook, waitFor } from "@testing-library/react";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { invalidateSettledReads } from "@zanvo/zoda/sync/settledReads";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createProviderAuthorizationHost } from "../signIn/authorizationHost";
import { snapshot } from "../testing/catalogFixtures";
import {
  ensureLlmProviderCatalogLoaded,
  getCurrentLlmProviderCatalog,
  installLlmProviderCatalogFixture,
  listLlmProviders,
  subscribeLlmProviderCatalog,
} from "./catalogStore";
import {
  getLlmProviderIdentity,
  normalizeLlmProviderId,
  useLlmProviderIdentity,
} from "./llmProviderIdentity";

/**
 * Each call installs a new default host, which also resets the store's state from the test before.
 */
function openAccount() {
  const answer = vi.fn(async () => Response.json(snapshot()));
  const providerAuthorization = createProviderAuthorizationHost({
    environmentId: "zoda-web-server",
    capabilities: [],
    adapters: [],
    resolveMethod: async () => undefined,
  });
  const host = setTestHost({ answer, ui: { providerAuthorization } });
  // Holds one entry for each notification: 1 after a load of the snapshot, 0 after a reset.
  const publishedSizes: number[] = [];
  onTestFinished(
    subscribeLlmProviderCatalog(({ providers }) => publishedSizes.push(providers.length)),
  );
  // Changes the session on the same host object, which the store is not told about. It notices the
  // switch only at its next read or when a load finishes.
  const switchAccount = (accountId = "account-2", serverUrl = "https://code.example"): void => {
    host.ui = { providerAuthorization, accountSession: { accountId, serverUrl } };
  };
  return { answer, publishedSizes, switchAccount };
}

beforeEach(() => invalidateSettledReads(["llm"]));

// The failure clears the shared promise, so the next pair starts a new load and joins it. The
// final call is answered from the loaded catalog with the same array.
test("concurrent readers share one load, and a failed load is tried again", async () => {
  const { answer, publishedSizes } = openAccount();
  answer.mockResolvedValueOnce(new Response(null, { status: 500 }));
  await expect(ensureLlmProviderCatalogLoaded()).rejects.toMatchObject({ status: 500 });
  const [first, second] = await Promise.all([
    ensureLlmProviderCatalogLoaded(),
    ensureLlmProviderCatalogLoaded(),
  ]);
  expect(second).toBe(first);
  expect(await ensureLlmProviderCatalogLoaded()).toBe(first);
  expect(publishedSizes).toEqual([1]);
});

// The second call raises the generation, so the first still returns its providers but does not
// publish them.
test("of two overlapping loads only the later one publishes", async () => {
  const { publishedSizes } = openAccount();
  const [earlier, later] = await Promise.all([listLlmProviders(), listLlmProviders()]);
  expect(earlier).toHaveLength(1);
  expect(getCurrentLlmProviderCatalog().providers).toBe(later);
  expect(publishedSizes).toEqual([1]);
});

test.each([
  ["account-2", "https://code.example"],
  ["account-1", "https://other.example"],
])(
  "a read after a switch to %s on %s resets at once and notifies later",
  async (accountId, serverUrl) => {
    const { publishedSizes, switchAccount } = openAccount();
    await listLlmProviders();
    switchAccount(accountId, serverUrl);
    const empty = getCurrentLlmProviderCatalog();
    expect(empty.providers).toEqual([]);
    // The second read finds the scope already up to date, so it returns the same object and causes
    // no further reset.
    expect(getCurrentLlmProviderCatalog()).toBe(empty);
    expect(publishedSizes).toEqual([1]);
    // The reset queued its notification as a microtask, and one turn of that queue is enough to
    // deliver it.
    await Promise.resolve();
    expect(publishedSizes).toEqual([1, 0]);
  },
);

test("a catalog that arrives after an account switch is never published", async () => {
  const { answer, publishedSizes, switchAccount } = openAccount();
  // The account changes while the request is under way, so the check after the fetch sees another
  // scope, resets at once and throws. The only notification is the empty catalog.
  answer.mockImplementationOnce(async () => {
    switchAccount();
    return Response.json(snapshot());
  });
  await expect(listLlmProviders()).rejects.toThrow(
    "The active account changed while loading providers.",
  );
  expect(publishedSizes).toEqual([0]);
});

test("a new default host empties the catalog without waiting for a read", async () => {
  const { publishedSizes } = openAccount();
  await listLlmProviders();
  setTestHost();
  expect(publishedSizes).toEqual([1, 0]);
});

// The second call checks the scope before it looks for a shared load, and the reset discards the
// old promise.
test("the next account does not join the previous account's load", async () => {
  const { switchAccount } = openAccount();
  const previous = ensureLlmProviderCatalogLoaded();
  switchAccount();
  const loads = await Promise.allSettled([previous, ensureLlmProviderCatalogLoaded()]);
  expect(loads.map(({ status }) => status)).toEqual(["rejected", "fulfilled"]);
});

test("a load that began before a reset is not published, even for the same account", async () => {
  const { switchAccount } = openAccount();
  const load = listLlmProviders();
  // Each read resets the store and raises the generation. The load then passes the account check
  // but no longer holds the current generation, so it resolves without publishing.
  for (const accountId of ["account-2", "account-1"]) {
    switchAccount(accountId);
    getCurrentLlmProviderCatalog();
  }
  await load;
  expect(getCurrentLlmProviderCatalog().providers).toEqual([]);
});

// Installing a fixture clears the loaded flag, which is why the next call fetches again. The
// release function acts only while its own fixture is still the catalog.
test("the next shared load replaces a fixture, and releasing it then does nothing", async () => {
  openAccount();
  await listLlmProviders();
  const release = installLlmProviderCatalogFixture([]);
  await ensureLlmProviderCatalogLoaded();
  release();
  expect(getCurrentLlmProviderCatalog().providers).toHaveLength(1);
});

test("a view loads the catalog for its identity; built-in families need none", async () => {
  openAccount();
  expect(getLlmProviderIdentity("builtin.llm/anthropic")).toMatchObject({ label: "Anthropic" });
  const { result } = renderHook(() => useLlmProviderIdentity(" acme "));
  expect(result.current).toBeNull();
  await waitFor(() =>
    expect(result.current).toMatchObject({ id: "acme", familyId: "pkg.a/acme", label: "Acme AI" }),
  );
  // Surrounding blanks are trimmed, and a family id is not accepted as a provider id.
  expect([" acme", "pkg.a/acme"].map(normalizeLlmProviderId)).toEqual(["acme", null]);
});

test("a mounted view loads the catalog of the next host", async () => {
  openAccount();
  const { result } = renderHook(() => useLlmProviderIdentity("acme"));
  await waitFor(() => expect(result.current).not.toBeNull());
  // The new host notifies synchronously, so the view has already lost its identity when `act`
  // returns.
  act(() => void openAccount());
  expect(result.current).toBeNull();
  await waitFor(() => expect(result.current).not.toBeNull());
});
