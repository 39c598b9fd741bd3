/*
 * Tests claiming and approving a machine pairing, by link and for the desktop app's own machine,
 * against a fake host that answers from a table of paths. `openAccount` installs that host as the
 * global default; calling it again replaces the open account, which the tests of an account change
 * rely on. Some enrollment tests pass their own `request` or `approve` and need no host. The
 * default is cleared after each test so that an open account does not carry over to the next.
 */
import { clearDefaultZanvoZodaHost, setDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { afterEach, describe, expect, it, vi } from "vitest";
import {
  approveMachinePairing,
  claimMachinePairing,
  ensureBundledLocalMachineEnrollment,
  ensureBundledLocalMachineEnrollmentWithRetry,
  type MachinePairingRecord,
  parseMachinePairingPayload,
} from "./machinePairingApi";

afterEach(() => clearDefaultZanvoZodaHost());

const query =
  "protocolVersion=3&serverUrl=https%3A%2F%2FZanvo.test%3A443%2F&serverIdentity=srv&pairingId=p1&claimSecret=secret";
/**
 * The state is `claimed`, so enrollment still has to approve it.
 */
const record: MachinePairingRecord = {
  pairingId: "p1",
  verificationZoda: "CODE",
  keyExchangePublicKey: "key",
  state: "claimed",
};

/** Sets up an open account whose server returns these responses by path. */
function openAccount(answers: Record<string, () => Response>, serverUrl = "https://zanvo.test") {
  // A path missing from the table gets a 404. The unused `_init` parameter gives the recorded
  // calls a typed second argument, from which a test reads the request body.
  const fetch = vi.fn(
    async (path: string, _init?: RequestInit) =>
      answers[path]?.() ?? new Response(null, { status: 404 }),
  );
  // Sealing only puts "for " before the key, so an expected `for key` shows which exchange key was
  // used.
  setDefaultZanvoZodaHost({
    api: { getServerUrl: () => serverUrl, fetch },
    auth: { getAccessToken: async () => null, sealAccountContentKey: async (key) => `for ${key}` },
    ui: { accountSession: { accountId: "acct", serverUrl } },
  });
  return fetch;
}

describe("a machine link", () => {
  // One slash or three both give the path `/pair/machine`. The spaces around the link check that
  // it is trimmed.
  it.each(["zanvocode:/pair/machine", "zanvocode:///pair/machine"])("parses %s", (link) => {
    expect(parseMachinePairingPayload(` ${link}?${query} `)).toEqual({
      protocolVersion: 3,
      serverUrl: "https://Zanvo.test:443/",
      serverIdentity: "srv",
      pairingId: "p1",
      claimSecret: "secret",
    });
  });

  // The cases stop at successive checks: `p1` is not a URL, two slashes make `pair` the host and
  // leave only `/machine` as the path, and version 2 makes the offer unreadable.
  it.each([
    ["p1", "Paste the complete machine-link payload shown by zanvo machine link."],
    [`zanvocode://pair/machine?${query}`, "This is not a Zanvo Auth V3 machine-link payload."],
    [
      `zanvocode:/pair/machine?${query.replace("=3", "=2")}`,
      "The machine-link payload is incomplete or uses an unsupported protocol.",
    ],
  ])("rejects %s", (text, sentence) => {
    expect(() => parseMachinePairingPayload(text)).toThrow(sentence);
  });

  const payload = parseMachinePairingPayload(`zanvocode:/pair/machine?${query}`);

  it("admits the machine to the account", async () => {
    const fetch = openAccount({
      "/v3/capabilities": () => Response.json({ serverIdentity: "srv", protocolVersions: [3] }),
      "/v3/machine-pairings/p1/claim": () => Response.json(record),
      "/v3/machine-pairings/p1/approve": () => Response.json({ state: "approved" }),
    });
    expect(await approveMachinePairing(await claimMachinePairing(payload))).toEqual({
      state: "approved",
    });
    // The last call is the approval. Its `remoteCapabilities` is empty because the caller passed
    // none.
    expect(JSON.parse(String(fetch.mock.calls.at(-1)?.[1]?.body))).toEqual({
      verificationZoda: "CODE",
      encryptedContentKey: "for key",
      remoteCapabilities: [],
    });
  });

  // In the second case the version is the string "3", which `includes` does not match with the
  // number 3.
  it.each([
    ["identity", { serverIdentity: "other", protocolVersions: [3] }],
    ["protocol", { serverIdentity: "srv", protocolVersions: ["3"] }],
  ])("for a server with another URL or %s is not claimed", async (_name, capabilities) => {
    const fetch = openAccount({ "/v3/capabilities": () => Response.json(capabilities) });
    // Both addresses fail before a request is made. The first differs only in its path, which
    // shows that the path counts as part of the server's address.
    for (const serverUrl of ["https://zanvo.test/cell", "https://other.test"]) {
      await expect(claimMachinePairing({ ...payload, serverUrl })).rejects.toThrow(
        `This pairing belongs to ${serverUrl}. Switch to that server before approving it.`,
      );
    }
    await expect(claimMachinePairing(payload)).rejects.toThrow(
      "The server identity does not match the machine-link payload.",
    );
    // The single call is the capabilities request of the last claim; the claim secret was not
    // sent.
    expect(fetch).toHaveBeenCalledTimes(1);
  });

  // An empty key fails the first check for a missing key. An array is truthy, so it passes that
  // check and fails the schema, as does a missing pairing ID.
  it.each([
    [{ keyExchangePublicKey: "" }, "The machine pairing omitted its exchange key."],
    [{ keyExchangePublicKey: ["key"] }, "The account server sent an invalid machine pairing."],
    [{ pairingId: undefined }, "The account server sent an invalid machine pairing."],
  ])("is not approved with %j", async (change, sentence) => {
    const fetch = openAccount({});
    await expect(approveMachinePairing({ ...record, ...change })).rejects.toThrow(sentence);
    expect(fetch).not.toHaveBeenCalled();
  });

  // The 204 carries no record, so approval finds no exchange key and stops with the same message
  // as for an empty one.
  it("is not approved without the server's record of it", async () => {
    openAccount({
      "/v3/capabilities": () => Response.json({ serverIdentity: "srv", protocolVersions: [3] }),
      "/v3/machine-pairings/p1/claim": () => new Response(null, { status: 204 }),
    });
    await expect(approveMachinePairing(await claimMachinePairing(payload))).rejects.toThrow(
      "The machine pairing omitted its exchange key.",
    );
  });
});

describe("the desktop app's own machine", () => {
  // Passing options bypasses the sharing of concurrent calls. With no account open, the account
  // key is null both before and after the request, so the check for a changed account passes.
  const enroll = (answer: Response, approve = vi.fn(async () => undefined)) =>
    ensureBundledLocalMachineEnrollment({ request: async () => answer, approve });

  it.each([
    ["no local cell", new Response(null, { status: 404 }), "unavailable"],
    ["a starting one", Response.json({ activating: true }), "activating"],
    ["one that offers nothing", Response.json({}), "unavailable"],
    ["a new machine", Response.json({ available: true, pairing: record }), "approved"],
  ])("with %s", async (_name, answer, state) => {
    expect(await enroll(answer)).toBe(state);
  });

  it("is approved once", async () => {
    const approve = vi.fn(async () => undefined);
    // Builds a new response each time, because a response body can be read only once.
    const answer = (state: string) =>
      Response.json({ available: true, pairing: { ...record, state } });
    await enroll(answer("approved"), approve);
    expect(approve).not.toHaveBeenCalled();
    await enroll(answer("claimed"), approve);
    expect(approve).toHaveBeenCalledOnce();
  });

  const down = { status: 500, statusText: "Internal Server Error" };
  // The first answer is a success without a pairing. The others follow the order in which a
  // refusal is worded: an `error` field goes before the raw text, a `message` is used alone and
  // trimmed, plain text follows the status line, and an empty body leaves just that line.
  it.each([
    [Response.json({ available: true }), "The local cell omitted its machine-pairing claim."],
    [Response.json({ error: "cell_down" }, down), 'cell_down: {"error":"cell_down"}'],
    [Response.json({ message: " Try later. " }, down), "Try later."],
    [new Response("down", down), "500 Internal Server Error: down"],
    [new Response(null, down), "500 Internal Server Error"],
  ])("reports why it failed: %#", async (answer, sentence) => {
    // An `Error` object makes `toThrow` compare the whole message, where a string would also match
    // a part of it.
    await expect(enroll(answer)).rejects.toThrow(new Error(sentence));
  });

  it("is claimed once for concurrent callers of the same account", async () => {
    const fetch = openAccount({
      "/v3/local/machine-pairing/claim": () => Response.json({ activating: true }),
    });
    // Both calls start before either settles, so the second joins the first under the same account
    // key.
    const states = [ensureBundledLocalMachineEnrollment(), ensureBundledLocalMachineEnrollment()];
    expect(await Promise.all(states)).toEqual(["activating", "activating"]);
    expect(fetch).toHaveBeenCalledOnce();
    // The shared result is dropped once it settles, so a later call asks the server again.
    await ensureBundledLocalMachineEnrollment();
    expect(fetch).toHaveBeenCalledTimes(2);
  });

  it("is given five tries to start", async () => {
    const request = vi.fn(async () => Response.json({ activating: true }));
    const waitForActivation = vi.fn(async () => undefined);
    expect(await ensureBundledLocalMachineEnrollmentWithRetry({ request, waitForActivation })).toBe(
      "activating",
    );
    expect(request).toHaveBeenCalledTimes(5);
    // Five requests are one first try plus four retries. Each wait receives the retry's index, and
    // no wait follows the last request.
    expect(waitForActivation.mock.calls).toEqual([[0], [1], [2], [3]]);
  });

  it("is not approved if the server describes it wrongly", async () => {
    const approve = vi.fn(() => Response.json({}));
    // The array passes the check for a missing key, so it is the schema that must stop it before
    // the approval is sent.
    const pairing = { ...record, keyExchangePublicKey: ["key"] };
    openAccount({
      "/v3/local/machine-pairing/claim": () => Response.json({ available: true, pairing }),
      "/v3/machine-pairings/p1/approve": approve,
    });
    await expect(ensureBundledLocalMachineEnrollment()).rejects.toThrow("invalid machine pairing.");
    expect(approve).not.toHaveBeenCalled();
  });

  it("is not given the key of an account that opened during the claim", async () => {
    const approve = vi.fn(() => Response.json({}));
    // Opens the other account while the claim request is in flight. Both accounts have the ID
    // `acct`, so only the server URL in the account key tells them apart.
    const claim = () => {
      openAccount({ "/v3/machine-pairings/p1/approve": approve });
      return Response.json({ available: true, pairing: record });
    };
    openAccount({ "/v3/local/machine-pairing/claim": claim }, "http://127.0.0.1:13040");
    await expect(ensureBundledLocalMachineEnrollment()).rejects.toThrow("account changed");
    expect(approve).not.toHaveBeenCalled();
  });

  it("is not retried once another account is open, whose server could take its key", async () => {
    const claim = "/v3/local/machine-pairing/claim";
    openAccount({ [claim]: () => Response.json({ activating: true }) }, "http://127.0.0.1:13040");
    const other = vi.fn(() => Response.json({ available: true, pairing: record }));
    // The switch happens during the wait. The loop compares account keys after waiting, stops, and
    // returns the last state it saw.
    const waitForActivation = async () => void openAccount({ [claim]: other });
    expect(await ensureBundledLocalMachineEnrollmentWithRetry({ waitForActivation })).toBe(
      "activating",
    );
    expect(other).not.toHaveBeenCalled();
  });
});

it("rejects an overlong machine link", () => {
  // Scheme and path are correct, so this message can come only from the length check, which runs
  // before the link is parsed.
  const link = `zanvocode:///pair/machine?serverUrl=https://a${"/".repeat(100_000)}b`;
  expect(() => parseMachinePairingPayload(link)).toThrow("Paste the complete machine-link payload");
});
