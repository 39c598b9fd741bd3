import { renderHook, waitFor } from "@testing-library/react";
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

function openAccount() {
  const answer = vi.fn(async () => Response.json(snapshot()));
  const providerAuthorization = createProviderAuthorizationHost({
    environmentId: "zoda-web-server",
    capabilities: [],
    adapters: [],
    resolveMethod: async () => undefined,
  });
  const host = setTestHost({ answer, ui: { providerAuthorization } });
  const publishedSizes: number[] = [];
  onTestFinished(
    subscribeLlmProviderCatalog(({ providers }) => publishedSizes.push(providers.length)),
  );
  const switchAccount = (): void => {
    host.ui = {
      providerAuthorization,
      accountSession: { accountId: "account-2", serverUrl: "https://code.example" },
    };
  };
  return { answer, publishedSizes, switchAccount };
}

beforeEach(() => invalidateSettledReads(["llm"]));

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

test("of two overlapping loads only the later one publishes", async () => {
  const { publishedSizes } = openAccount();
  const [earlier, later] = await Promise.all([listLlmProviders(), listLlmProviders()]);
  expect(earlier).toHaveLength(1);
  expect(getCurrentLlmProviderCatalog().providers).toBe(later);
  expect(publishedSizes).toEqual([1]);
});

test("a read after an account switch resets at once and notifies later", async () => {
  const { publishedSizes, switchAccount } = openAccount();
  await listLlmProviders();
  switchAccount();
  const empty = getCurrentLlmProviderCatalog();
  expect(empty.providers).toEqual([]);
  expect(getCurrentLlmProviderCatalog()).toBe(empty);
  expect(publishedSizes).toEqual([1]);
  await Promise.resolve();
  expect(publishedSizes).toEqual([1, 0]);
});

test("a catalog that arrives after an account switch is never published", async () => {
  const { answer, publishedSizes, switchAccount } = openAccount();
  answer.mockImplementationOnce(async () => {
    switchAccount();
    return Response.json(snapshot());
  });
  await expect(listLlmProviders()).rejects.toThrow(
    "The active account changed while loading providers.",
  );
  expect(publishedSizes).toEqual([0]);
});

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
  expect([" acme", "pkg.a/acme"].map(normalizeLlmProviderId)).toEqual(["acme", null]);
});
