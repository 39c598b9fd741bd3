/*
 * Exercises the sign-in host through its public operations, with scripted responses in place of
 * the network. The first group covers the choice of an adapter, the checks on its result,
 * cancellation and the use of the catalog. The second covers the catalog request by itself, and
 * the third the exchange between a server-managed adapter and the connect endpoint. Scripted
 * responses are consumed in order, so the order of the arguments is the order of the expected
 * requests.
 */
import { scriptedFetch } from "@zanvo/zoda/host/testing/scriptedResponses";
import { afterEach, describe, expect, test, vi } from "vitest";
import { authMethod, snapshot } from "../testing/catalogFixtures";
import {
  createCredentialAuthorizationAdapters,
  createCredentialFormAuthorizationAdapters,
  createProviderAuthorizationHost,
  createServerManagedAuthorizationAdapter,
  fetchProviderAuthorizationCatalog,
  ProviderAccountMismatchError,
  type ProviderAuthorizationAdapter,
} from ".";

const request = { providerId: "acme", methodId: "key" };

/**
 * Supplies resolveMethod directly, so no catalog is loaded. The host lists no capabilities, which
 * makes any required capability a missing one.
 */
function hostWith(adapters: readonly ProviderAuthorizationAdapter[], method = authMethod()) {
  return createProviderAuthorizationHost({
    environmentId: "zoda-web-server",
    capabilities: [],
    adapters,
    // Ignores the request, so a method is found even for a provider id that nothing declares.
    // Tests with a foreign provider id rely on this to get as far as the adapter.
    resolveMethod: async () => method,
  });
}

function adapter(
  changes: Partial<ProviderAuthorizationAdapter> = {},
): ProviderAuthorizationAdapter {
  return {
    protocol: "api-key",
    transport: "credential-form",
    // Null is not an acceptable result, so a test that expects a sign-in to succeed has to bring
    // its own connect.
    connect: async () => null,
    ...changes,
  };
}

// Restores real time even after a failed test, so that fake timers do not leak into the next one.
afterEach(() => void vi.useRealTimers());

describe("dispatching", () => {
  const needy = adapter({ requiredCapabilities: ["first"] });
  const twoTransports = authMethod({ transports: ["credential-form", "browser-popup"] });

  // In the first case the host lacks what needy requires, so the second adapter is chosen. In the
  // second case neither can run, and the reason names the gap of the first adapter. In the third
  // the adapter also lacks a capability, but its environment decides the reason.
  test.each([
    [
      [needy, adapter({ transport: "browser-popup" })],
      { available: true, selectedTransport: "browser-popup" },
    ],
    [
      [needy, adapter({ transport: "browser-popup", requiredCapabilities: ["second"] })],
      { reason: "This host does not provide first." },
    ],
    [[{ ...needy, supportedEnvironments: ["ios"] }], { reasonZoda: "adapter-unsupported" }],
  ])("adapter selection %#", async (adapters, expected) => {
    expect(await hostWith(adapters, twoTransports).availability(request)).toMatchObject(expected);
  });

  // The adapter itself has no requirements here, so the refusal can come only from the method's
  // own environments or capabilities.
  test.each<[Parameters<typeof authMethod>[0], string]>([
    [{ supportedEnvironments: ["ios"] }, "environment-unsupported"],
    [{ requiredCapabilities: ["provider.credentials.write"] }, "capability-missing"],
  ])("a method with %j is unavailable whatever its adapter", async (changes, reasonZoda) => {
    const host = hostWith([adapter()], authMethod(changes));
    expect(await host.availability(request)).toMatchObject({ available: false, reasonZoda });
  });

  // The throw is synchronous: the clash is found while the host is being built, before any request
  // is made.
  test("two adapters for one protocol and transport are refused", () => {
    expect(() => hostWith([adapter(), adapter()])).toThrow(
      "registration for api-key/credential-form.",
    );
  });

  // The NaN case names the same binding as the successful credentials elsewhere in these tests, so
  // it is the value that is refused. The two server-stored cases differ in what is wrong: first
  // the method under the right provider, then the provider with no method given. The continuation
  // case has a choice whose id is blank.
  test.each([
    [[], "invalid response"],
    [{ kind: "credentials", values: { other: "x" } }, "outside the declared credential bindings"],
    [
      { kind: "credentials", values: { apiKey: Number.NaN } },
      "outside the declared credential bindings",
    ],
    [
      { kind: "server-stored", account: { id: "i1", provider: "acme", authMethodId: "other" } },
      "different provider or sign-in method",
    ],
    [
      { kind: "server-stored", account: { id: "i1", provider: "other" } },
      "different provider or sign-in method",
    ],
    [
      {
        kind: "continuation",
        continuation: { id: "c", kind: "k", label: "", choices: [{ id: " ", label: "" }] },
      },
      "invalid sign-in continuation",
    ],
    [{ kind: "other" }, "unsupported response type"],
  ])("the result %j is refused", async (result, message) => {
    await expect(
      hostWith([adapter({ connect: async () => result })]).connect(request),
    ).rejects.toMatchObject({
      zoda: "invalid-response",
      message: expect.stringContaining(message),
    });
  });

  test("a credential that arrives after the abort is dropped", async () => {
    const controller = new AbortController();
    // Aborts while the credential is being fetched and still delivers it, so a check made only
    // before the adapter starts would let the secret through.
    const getValue = async () => {
      controller.abort();
      return "secret";
    };
    const host = hostWith(
      createCredentialAuthorizationAdapters("api-key", "credential-form", [
        { ...request, credentialBinding: "apiKey", getValue },
      ]),
    );
    await expect(host.connect(request, { signal: controller.signal })).rejects.toMatchObject({
      zoda: "cancelled",
    });
    // This call carries no signal, so its refusal has nothing to do with the abort above.
    await expect(host.complete(request)).rejects.toMatchObject({ zoda: "unsupported" });
  });

  // Both calls share one controller. The first is aborted from inside connect and must discard the
  // finished result; the second starts with a signal that is already aborted and must not reach
  // the adapter, hence the single call.
  test("an aborted sign-in yields no adapter's result and starts none", async () => {
    const controller = new AbortController();
    const connect = vi.fn(async () => {
      controller.abort();
      return { kind: "credentials", values: { apiKey: "secret" } };
    });
    // The controller can serve as the call options because it has a signal property.
    const start = () => hostWith([adapter({ connect })]).connect(request, controller);
    await expect(start()).rejects.toMatchObject({ zoda: "cancelled" });
    await expect(start()).rejects.toMatchObject({ zoda: "cancelled" });
    expect(connect).toHaveBeenCalledOnce();
  });

  // The method resolves for any provider here, so the refusal has to come from comparing the
  // request with the registration, which is for acme.
  test("a provider cannot obtain the credential that is registered for another", async () => {
    const host = hostWith(
      createCredentialAuthorizationAdapters("api-key", "credential-form", [
        { ...request, credentialBinding: "apiKey", getValue: async () => "secret" },
      ]),
    );
    await expect(host.connect({ ...request, providerId: "other" })).rejects.toThrow(
      "This sign-in method is not registered on this host.",
    );
  });

  // The spy wraps the scripted fetch so that the request options can be read afterwards.
  test("the catalog is requested past every cache, and has no method for an unknown provider", async () => {
    const fetch = vi.fn(scriptedFetch(snapshot()).fetch);
    const host = createProviderAuthorizationHost({
      environmentId: "zoda-web-server",
      capabilities: [],
      adapters: [adapter()],
      loadProviderCatalogSnapshot: () => fetchProviderAuthorizationCatalog(fetch),
    });
    expect(await host.availability({ ...request, providerId: "other" })).toMatchObject({
      reasonZoda: "method-not-found",
    });
    expect(fetch.mock.lastCall?.[1]?.cache).toBe("no-store");
  });

  test("each operation loads the catalog once and obeys its verdict", async () => {
    const withdrawn = {
      acme: { key: { state: "unavailable", missingCapabilities: [], userMessage: "Paused." } },
    };
    // The first response allows the method and the second withdraws it. If connect reused the
    // catalog loaded for availability, it would miss the withdrawal.
    const { fetch, requests } = scriptedFetch(
      snapshot(),
      snapshot({ authorizationConstraints: withdrawn }),
    );
    // The protocol is listed twice on purpose. As two adapters for one protocol and transport are
    // refused, building this host succeeds only if the factory drops the repetition.
    const host = createProviderAuthorizationHost({
      environmentId: "zoda-web-server",
      capabilities: ["provider.credentials.write"],
      adapters: createCredentialFormAuthorizationAdapters(["api-key", "api-key"]),
      loadProviderCatalogSnapshot: () => fetchProviderAuthorizationCatalog(fetch),
    });
    expect(await host.availability(request)).toMatchObject({ available: true });
    await expect(host.connect(request)).rejects.toMatchObject({
      zoda: "unavailable",
      message: "Paused.",
    });
    // Two operations make two requests: within an operation, the method and its availability come
    // from the same load.
    expect(requests).toHaveLength(2);
  });
});

describe("the catalog request", () => {
  // The declared length is 2 * 1024 * 1024 + 1, one byte above the limit, while the real body has
  // two characters. The refusal therefore rests on the header alone.
  test.each([
    [new Response(null, { status: 404 }), "(HTTP 404)"],
    [new Response("{}", { headers: { "content-length": "2097153" } }), "oversized response"],
    [snapshot({ diagnostics: undefined }), "invalid provider catalog"],
  ])("refusal %#", async (response, message) => {
    await expect(fetchProviderAuthorizationCatalog(scriptedFetch(response).fetch)).rejects.toThrow(
      message,
    );
  });

  // The response arrives at once and only its body hangs, so a limit that ended with the headers
  // would leave this test waiting.
  test("its time limit covers a body that never ends", async () => {
    vi.useFakeTimers();
    // The handler is attached before time advances; otherwise the rejection would count as
    // unhandled when the timer fires.
    const outcome = fetchProviderAuthorizationCatalog(
      async () => new Response(new ReadableStream()),
    ).catch((error) => error);
    await vi.advanceTimersByTimeAsync(8000);
    expect(await outcome).toMatchObject({ name: "TimeoutError" });
  });
});

describe("a server-managed sign-in", () => {
  const stored = { kind: "server-stored", account: { id: "i1", provider: "acme" } };
  const openUrl = (continuationId: string, url = "https://acme.example/") => ({
    kind: "host-action",
    action: "open-url",
    continuationId,
    url,
  });

  // A script entry may be a function, which lets a test act at the moment its request is answered.
  // The requests are returned so that the bodies sent can be compared.
  function managed(...script: unknown[]) {
    const { fetch, requests } = scriptedFetch(...script);
    const openExternalUrl = vi.fn(async () => undefined);
    const adapters = [
      createServerManagedAuthorizationAdapter({ protocol: "api-key", fetch, openExternalUrl }),
    ];
    return {
      host: hostWith(adapters, authMethod({ transports: ["host-managed"] })),
      requests,
      openExternalUrl,
    };
  }

  // The first connection takes two requests, because the page it opens has to be completed with
  // the continuation id c1. The reconnection is answered directly and takes one, which makes three
  // in total.
  test("a first connection sends no body; a reconnection names its account", async () => {
    const { host, requests } = managed(openUrl("c1"), stored, stored);
    expect(await host.connect(request)).toEqual(stored);
    await host.connect({ ...request, targetIntegrationAccountId: "i1" });
    expect(requests[0]?.headers.has("content-type")).toBe(false);
    expect(requests.map(({ body }) => body)).toEqual([
      undefined,
      { action: "complete", continuationId: "c1" },
      { action: "begin", targetIntegrationAccountId: "i1" },
    ]);
  });

  // The continuation is handed to the caller unchanged, and its id is what a later cancel sends
  // back.
  test("a continuation that the user abandons is cancelled on the server", async () => {
    const continuation = { id: "c1", kind: "k", label: "Team", choices: [{ id: "a", label: "A" }] };
    const { host, requests } = managed({ kind: "continuation", continuation }, {});
    expect(await host.connect(request)).toEqual({ kind: "continuation", continuation });
    await host.cancel({ ...request, continuationId: "c1" });
    expect(requests[1]?.body).toEqual({ action: "cancel", continuationId: "c1" });
  });

  // Covers a plain http address, a user name, a password without a user name, and a script scheme.
  // The server already holds a continuation by then, so the refusal must be followed by a cancel
  // request.
  test.each([
    "http://acme.example/",
    "https://user@acme.example/",
    "https://:word@acme.example/",
    "javascript:alert(1)",
  ])("%s is not opened", async (url) => {
    const { host, requests, openExternalUrl } = managed(openUrl("c1", url), {});
    await expect(host.connect(request)).rejects.toThrow("The provider sign-in URL is invalid.");
    expect(openExternalUrl).not.toHaveBeenCalled();
    expect(requests[1]?.body).toEqual({ action: "cancel", continuationId: "c1" });
  });

  // The abort happens while the server is answering. The cancel request still has to go out,
  // although the caller's signal is aborted by then.
  test("no page opens for a sign-in that was cancelled meanwhile", async () => {
    const controller = new AbortController();
    const { host, requests, openExternalUrl } = managed(() => {
      controller.abort();
      return openUrl("c1");
    }, {});
    await expect(host.connect(request, controller)).rejects.toMatchObject({ zoda: "cancelled" });
    expect(openExternalUrl).not.toHaveBeenCalled();
    expect(requests[1]?.body).toEqual({ action: "cancel", continuationId: "c1" });
  });

  // The third answer never settles, so the connection can fail only if the wait for the
  // cancellation has its own limit, which has passed after 1500 ms.
  test("a second page cancels its own continuation, without waiting long for the server", async () => {
    vi.useFakeTimers();
    const { host, requests } = managed(
      openUrl("c1"),
      openUrl("c2"),
      () => new Promise(() => undefined),
    );
    const outcome = host.connect(request).catch((error) => error.message);
    // Time may advance only after the cancel request was sent, since a timer that is not yet set
    // would not be moved.
    await vi.waitFor(() =>
      expect(requests[2]?.body).toEqual({ action: "cancel", continuationId: "c2" }),
    );
    vi.advanceTimersByTime(1500);
    expect(await outcome).toContain("unexpected second browser action");
  });

  // In the first case the message has 501 characters, one too many, so the next usable text is
  // taken and trimmed. In the second there is no body at all, which leaves the HTTP status as the
  // explanation.
  test.each([
    [
      { ok: false, message: "x".repeat(501), error: { message: " Try later. " } },
      { zoda: "unavailable", message: "Try later." },
    ],
    [
      new Response(null, { status: 500 }),
      { zoda: "unavailable", message: "Provider sign-in could not be completed (HTTP 500)." },
    ],
    [new Response("", { status: 500 }), { zoda: "invalid-response" }],
    [
      {
        ok: false,
        reasonZoda: "provider_account_mismatch",
        signedInHandle: "a",
        storedHandle: "b",
      },
      expect.any(ProviderAccountMismatchError),
    ],
  ])("failure %#", async (response, expected) => {
    await expect(managed(response).host.connect(request)).rejects.toMatchObject(expected);
  });

  // In the request path, such an id would step up a segment and address another endpoint, so it
  // must fail before fetch is called.
  test('the provider id ".." sends nothing', async () => {
    const { host, requests } = managed(stored);
    await expect(host.connect({ ...request, providerId: ".." })).rejects.toThrow(
      "The request path is invalid.",
    );
    expect(requests).toEqual([]);
  });
});
