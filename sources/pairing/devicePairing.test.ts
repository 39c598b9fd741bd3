/*
 * Tests the computer's side of device pairing against a fake host whose server answers by path.
 * openAccount installs that host as the global default and returns its spies, so a test first
 * opens an account, then calls a pairing function and inspects which requests and sealing calls
 * came out. The host is cleared after each test because it is shared global state.
 */
import { clearDefaultZanvoZodaHost, setDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { afterEach, describe, expect, it, vi } from "vitest";
import {
  approveDevicePairing,
  buildDevicePairingOobPayload,
  cancelDevicePairing,
  getDevicePairing,
  resolveDevicePairingServerUrl,
} from "./devicePairing";

afterEach(() => clearDefaultZanvoZodaHost());

const account = { accountId: "acct", serverUrl: "https://zanvo.test" };

/** Sets up a computer's open account, whose server returns these responses by path. */
function openAccount(answers: Record<string, Response>, host: Partial<ZanvoZodaHost> = {}) {
  // A Response body can be read once, so a clone is handed out and the prepared answer stays
  // usable. Paths without an answer get an empty 204.
  const answer = async (path: string) =>
    answers[path]?.clone() ?? new Response(null, { status: 204 });
  // Kept apart from the plain fetch below, so a test can see whether a request was tied to a
  // particular account.
  const fetchForIdentity = vi.fn((_identity: unknown, path: string, _init?: RequestInit) =>
    answer(path),
  );
  const fetch = vi.fn((path: string, _init?: RequestInit) => answer(path));
  const sealDevicePairingBundle = vi.fn(
    async (_key: string, _machineId?: string | null) => "sealed",
  );
  // The overrides replace whole sections and are not merged into them: { ui: {} } removes the open
  // account, and an auth section without the sealing function removes that ability. The server URL
  // has spaces and a slash to be cleaned up.
  setDefaultZanvoZodaHost({
    api: { getServerUrl: () => " https://zanvo.test/ ", fetch, fetchForIdentity },
    auth: { getAccessToken: async () => null, sealDevicePairingBundle },
    ui: { accountSession: account },
    ...host,
  });
  return { fetch, fetchForIdentity, sealDevicePairingBundle };
}

/**
 * The slash in "pair/1" must be encoded as %2F, or the id would split into two path segments.
 */
const approvePath = "/v3/device-pairings/pair%2F1/approve";
const bootstrap = { authSchema: 3, accountId: "acct", localMachine: { machineId: "m1" } };

describe("approving", () => {
  it("seals the bundle for the claimant and sends it for the open account", async () => {
    const { fetchForIdentity, sealDevicePairingBundle } = openAccount({
      [approvePath]: Response.json({ state: "approved" }),
    });
    expect(await approveDevicePairing("pair/1", "CODE", "key")).toEqual({ state: "approved" });
    // Without remote capabilities no machine is looked up, so the bundle is sealed with no machine
    // id.
    expect(sealDevicePairingBundle).toHaveBeenCalledWith("key", undefined);
    const [identity, path, init] = fetchForIdentity.mock.calls[0] ?? [];
    expect([identity, path]).toEqual([account, approvePath]);
    expect(JSON.parse(String(init?.body))).toEqual({
      verificationZoda: "CODE",
      encryptedContentKey: "sealed",
      remoteCapabilities: [],
    });
  });

  it("names this computer's machine when the device gets remote permissions", async () => {
    const { fetchForIdentity, sealDevicePairingBundle } = openAccount({
      "/v3/bootstrap": Response.json(bootstrap),
      [approvePath]: Response.json({}),
    });
    await approveDevicePairing("pair/1", "CODE", "key", ["terminal"]);
    expect(sealDevicePairingBundle).toHaveBeenCalledWith("key", "m1");
    // The first recorded call fetched the bootstrap, so the approval is the second one.
    expect(JSON.parse(String(fetchForIdentity.mock.calls[1]?.[2]?.body))).toMatchObject({
      machineId: "m1",
      remoteCapabilities: ["terminal"],
    });
  });

  // The machine id is trusted only from a bootstrap of the same account, and an id made of spaces
  // counts as absent.
  it.each([
    ["another account's bootstrap", { ...bootstrap, accountId: "other" }],
    ["a bootstrap without machine", { ...bootstrap, localMachine: { machineId: " " } }],
  ])("grants no remote permissions on %s", async (_name, document) => {
    const { sealDevicePairingBundle } = openAccount({ "/v3/bootstrap": Response.json(document) });
    await expect(approveDevicePairing("pair/1", "CODE", "key", ["terminal"])).rejects.toThrow(
      "Zanvo could not identify this machine.",
    );
    // The check comes before sealing, so no key material is prepared for a device that will be
    // refused.
    expect(sealDevicePairingBundle).not.toHaveBeenCalled();
  });

  it("explains that the machine has left the account, and rethrows other errors", async () => {
    // Both refusals have status 409, so the error code in the body is what separates the explained
    // case from the rethrown one.
    const refusal = (error: string) => Response.json({ error }, { status: 409 });
    openAccount({ [approvePath]: refusal("remote_access_machine_not_found") });
    await expect(approveDevicePairing("pair/1", "CODE", "key")).rejects.toThrow(
      "This machine is no longer connected to this account.",
    );
    openAccount({ [approvePath]: refusal("already_claimed") });
    await expect(approveDevicePairing("pair/1", "CODE", "key")).rejects.toMatchObject({
      name: "HttpResponseError",
      zoda: "already_claimed",
    });
  });

  // Two separate requirements: an account session in the UI, and a host that offers the sealing
  // function.
  it("needs an open account that can seal", async () => {
    openAccount({}, { ui: {} });
    await expect(approveDevicePairing("pair/1", "CODE", "key")).rejects.toThrow(
      "Open the account you started pairing from and try again.",
    );
    openAccount({}, { auth: { getAccessToken: async () => null } });
    await expect(approveDevicePairing("pair/1", "CODE", "key")).rejects.toThrow(
      "This client cannot seal an exact-machine WebRTC pairing bundle.",
    );
  });
});

it("returns a pairing as the server sent it", async () => {
  openAccount({ "/v3/device-pairings/pair%2F1": Response.json({ state: "claimed" }) });
  expect(await getDevicePairing("pair/1")).toEqual({ state: "claimed" });
});

it("builds the offer with the host's server URL", async () => {
  const { fetch } = openAccount({});
  const pairing = { serverIdentity: "srv", pairingId: "pair/1", claimSecret: "secret" };
  expect(await buildDevicePairingOobPayload(pairing)).toEqual({
    ...pairing,
    serverUrl: "https://zanvo.test",
    protocolVersion: 3,
  });
  // A blank claim secret is refused here and not put into an offer that another device could not
  // use.
  await expect(buildDevicePairingOobPayload({ ...pairing, claimSecret: " " })).rejects.toThrow(
    "The account server sent an invalid device pairing.",
  );
  await cancelDevicePairing("pair/1");
  // The DELETE is the first call that the plain fetch recorded, which also shows that building the
  // offers sent nothing through it.
  expect(fetch.mock.calls[0]).toMatchObject(["/v3/device-pairings/pair%2F1", { method: "DELETE" }]);
});

// The first address has no scheme and does not parse; the second parses but uses a scheme other
// than HTTP or HTTPS, hence the two messages.
it("rejects a server URL that a device could not request", () => {
  expect(() => resolveDevicePairingServerUrl("zanvo")).toThrow("must be an absolute HTTP(S) URL.");
  expect(() => resolveDevicePairingServerUrl("ws://zanvo.test")).toThrow("must use HTTP or HTTPS.");
});
