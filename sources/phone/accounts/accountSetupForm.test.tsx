/*
 * Tests the account setup form through its rendered controls in all three modes. Each test starts
 * with an empty secure store, a fresh account server behind a stubbed `fetch`, and questions that
 * are answered with yes. The vault module is not replaced, so tests can check what was really
 * stored, whereas the pairing relay, the Wi-Fi discovery and the pairing claim are mocks that a
 * test must give results. Small helpers type and press, and the shared `owner` records what the
 * form reports to its parent.
 */
import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { recoverNativeAuthV3Account } from "@zanvo/zoda/authV3/account/nativeAccount";
import { isOnPhoneTargetProfile } from "@zanvo/zoda/authV3/nativeTargetStartup";
import { nativeAccountProfileVault as vault } from "@zanvo/zoda/authV3/vault/profileVault";
import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/unlockedProfile";
import { encodeBase64Url } from "@zanvo/zoda/lib/bytes";
import { claimCloudPairingMailbox } from "@zanvo/zoda/pairing/cloudPairingRelay";
import {
  claimDevicePairing,
  type DevicePairingClaimResult,
} from "@zanvo/zoda/pairing/devicePairingClaim";
import { pairingPayloadToDeepLink } from "@zanvo/zoda/pairing/devicePairingOffer";
import { discoverLanPairingPayload } from "@zanvo/zoda/pairing/lanPairing";
import { answerMemoryQuestions, memoryQuestions } from "@zanvo/zoda/platform/alerts/index.memory";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { cryptoReady } from "@zanvo/zoda/platform/crypto";
import { memorySecureItems } from "@zanvo/zoda/platform/secureStore/index.memory";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { createAccountServer } from "../../../dev/platform/accountServer";
import { AccountSetupForm, type AccountSetupFormProps } from "./accountSetupForm";

// With `spy: true` the real functions still run and their calls are recorded, which lets a test
// await the very promise that a recovery returned. The next two modules are replaced by mocks that
// return undefined until a test sets a result.
vi.mock("@zanvo/zoda/authV3/account/nativeAccount", { spy: true });
vi.mock("@zanvo/zoda/pairing/cloudPairingRelay");
vi.mock("@zanvo/zoda/pairing/lanPairing");
// Replaces the claim alone; the module's other exports stay real.
vi.mock("@zanvo/zoda/pairing/devicePairingClaim", async (original) => ({
  ...(await original<object>()),
  claimDevicePairing: vi.fn(),
}));

const PHONE_TARGET = "http://127.0.0.1:13040";

/**
 * The URLs that reached the default `fetch` stub, in order. Tests that stub `fetch` themselves
 * bypass it.
 */
let requests: string[];

// The store and the questions are shared by the whole module, so without this reset a profile from
// one test would show up in the `listProfiles` of the next.
beforeEach(() => {
  memorySecureItems.clear();
  answerMemoryQuestions(() => true);
  requests = [];
  const server = createAccountServer();
  // Every host leads to the same server, so an account created at one address can be recovered at
  // another. The URL is recorded before the server answers, so failed requests count too.
  vi.stubGlobal("fetch", async (url: string, init?: RequestInit) => {
    const request = new Request(url, init);
    requests.push(request.url);
    return (await server.fetch?.(request)) ?? new Response(null, { status: 404 });
  });
});

// An unlocked profile and the recorded calls of `owner` would otherwise outlive the test and break
// checks such as `toHaveBeenCalledOnce`.
afterEach(() => {
  vault.lock();
  vi.unstubAllGlobals();
  vi.resetAllMocks();
});

const owner = {
  onUnlocked: vi.fn<(profile: UnlockedAccountProfile) => void>(),
  onProfilesChanged: vi.fn(),
  onCancel: vi.fn(),
  onOpenRunHere: vi.fn(async () => undefined),
};

/**
 * The test's props come last, so they can override a callback of `owner`.
 */
const open = (form: Pick<AccountSetupFormProps, "mode"> & Partial<AccountSetupFormProps>) =>
  render(<AccountSetupForm {...owner} {...form} />);

/**
 * Throws unless exactly one button matches, so each press also checks that the button is there.
 */
const press = (name: string | RegExp) => fireEvent.click(screen.getByRole("button", { name }));

function type(testID: string, text: string): void {
  fireEvent.change(screen.getByTestId(testID), { target: { value: text } });
}

/**
 * The press has to come first: the field is looked up once editing is open.
 */
function typeServerUrl(serverUrl: string): void {
  press("Edit server URL");
  fireEvent.change(screen.getByLabelText("Server URL"), { target: { value: serverUrl } });
}

/**
 * Waits for exactly one call, so a profile that is reported twice fails here.
 */
async function unlockedProfile(): Promise<UnlockedAccountProfile> {
  await waitFor(() => expect(owner.onUnlocked).toHaveBeenCalledOnce());
  return owner.onUnlocked.mock.calls[0]?.[0] as UnlockedAccountProfile;
}

/**
 * Stops at the recovery step, where the account exists on the server but nothing is stored yet.
 * The caller must press Continue to get a profile.
 */
async function createAccount(accountName: string): Promise<string> {
  type("authv3-account-name-input", accountName);
  press("Create account");
  return (await screen.findByTestId("authv3-recovery-key")).textContent ?? "";
}

describe("creating an account", () => {
  // Each row pairs a typed address with the expected transport. A trailing slash still counts as
  // the phone's own target, and an address without a scheme is accepted.
  test.each([
    [PHONE_TARGET, "direct"],
    [`${PHONE_TARGET}/`, "direct"],
    ["https://zanvo.example", "webrtc"],
    ["zanvo.example", "webrtc"],
  ])(
    "on %s stores it after showing the recovery key, with the %s transport",
    async (serverUrl, transport) => {
      open({ mode: "create" });
      typeServerUrl(serverUrl);
      // Seven groups of eight hexadecimal digits with hyphens and one more group: 64 digits in
      // all.
      expect(await createAccount("Ada")).toMatch(/^([0-9A-F]{8}-){7}[0-9A-F]{8}$/);
      // The vault must still be empty while the key is first shown.
      expect(await vault.listProfiles()).toEqual([]);

      press("Continue");
      const { header } = await unlockedProfile();
      expect(header).toMatchObject({ accountName: "Ada", transportPreference: transport });
      expect(isOnPhoneTargetProfile(header)).toBe(transport === "direct");
      // Compares identity: the owner receives the same header object that the vault holds.
      expect(vault.getUnlockedProfile()?.header).toBe(header);
      // The button stays disabled after success, as the parent is expected to replace the form.
      expect(screen.getByRole("button", { name: "Finishing…" })).toHaveProperty("disabled", true);
    },
  );

  test("a PIN that the vault would refuse is refused before the account exists", async () => {
    open({ mode: "create" });
    fireEvent.click(screen.getByRole("switch"));
    // Three digits, one short of the minimum.
    type("authv3-account-pin-create-input", "123");
    press("Create account");
    expect(await screen.findByRole("alert")).toHaveProperty(
      "textContent",
      "PIN must contain at least four numeric digits.",
    );
    // Not even a discovery request may go out before the PIN has been checked.
    expect(requests).toEqual([]);

    // The trailing space is trimmed, which leaves the four digits 0481.
    type("authv3-account-pin-create-input", "0481 ");
    await createAccount("Ada");
    press("Continue");
    expect((await unlockedProfile()).header.protection).toBe("pin");
  });

  // Without `createOnPhone` the default address still counts as the phone's own target, so both
  // cases offer the same way out; they differ in whether the address can be changed.
  test.each([true, false])(
    "on the phone itself offers Run here again if the service has stopped (%#)",
    async (createOnPhone) => {
      // Imitates how `fetch` rejects when nothing answers at the address.
      vi.stubGlobal("fetch", () => Promise.reject(new TypeError("Failed to fetch")));
      open({ mode: "create", createOnPhone, externalError: "From before" });
      expect(screen.queryByText("Change") === null).toBe(createOnPhone);
      expect(screen.getByText("From before")).toBeTruthy();
      press("Create account");
      await screen.findByText(/^Zanvo Android Service stopped before account setup finished\./);
      press("Run here again");
      expect(owner.onOpenRunHere).toHaveBeenCalledOnce();
    },
  );

  test("without a typed name takes the offered one", async () => {
    open({ mode: "create" });
    const { value } = screen.getByTestId("authv3-account-name-input") as HTMLInputElement;
    // A lone space trims to an empty name, so the name that the field offered at first must be
    // used.
    await createAccount(" ");
    expect(screen.getByText(new RegExp(`account name “${value}”`))).toBeTruthy();
  });

  test("keeps the recovery key on screen if the vault fails", async () => {
    open({ mode: "create" });
    const key = await createAccount("Ada");
    // Fails the first attempt only; the second Continue reaches the real vault with the same
    // account.
    vi.spyOn(vault, "createProfile").mockRejectedValueOnce(new Error("The store is full."));
    press("Continue");
    await screen.findByText("The store is full.");
    expect(screen.getByTestId("authv3-recovery-key").textContent).toBe(key);
    press("Continue");
    await unlockedProfile();
  });
});

describe("recovering an account", () => {
  // Creates the account first, so that the server has something to recover. The creation form is
  // unmounted before Continue, which leaves the vault empty and `owner` uncalled. The key is typed
  // in lower case to show that case does not matter.
  async function recover(serverUrl: string) {
    const creation = open({ mode: "create" });
    const recoveryKey = await createAccount("Ada");
    creation.unmount();
    const form = open({ mode: "recover" });
    typeServerUrl(serverUrl);
    type("authv3-recover-account-name-input", "Ada");
    type("authv3-recover-key-input", recoveryKey.toLowerCase());
    press("Recover account");
    return form;
  }

  test("from the phone's own target lets Run here find it", async () => {
    await recover(PHONE_TARGET);
    expect(isOnPhoneTargetProfile((await unlockedProfile()).header)).toBe(true);
  });

  test("from another server uses the automatic transport", async () => {
    await recover("zanvo.example");
    expect((await unlockedProfile()).header.transportPreference).toBe("auto");
  });

  test("stores and opens nothing if the user has left meanwhile", async () => {
    const createProfile = vi.spyOn(vault, "createProfile");
    const { unmount } = await recover(PHONE_TARGET);
    // Leaves while the recovery is still running.
    unmount();
    // The form would start storing the profile as soon as the recovery resolves.
    await act(() => vi.mocked(recoverNativeAuthV3Account).mock.results[0]?.value);
    // Proves that the recovery got as far as its last request, so the empty vault below is due to
    // leaving and not to an earlier failure.
    expect(requests.at(-1)).toMatch(/recovery\/complete$/);
    expect(createProfile).not.toHaveBeenCalled();
    expect(owner.onUnlocked).not.toHaveBeenCalled();
    expect(await vault.listProfiles()).toEqual([]);
  });

  test("reports a malformed key and keeps the input", async () => {
    open({ mode: "recover" });
    type("authv3-recover-account-name-input", "Ada");
    type("authv3-recover-key-input", "123");
    press("Recover account");
    await screen.findByText(/^That is not a recovery key\./);
    expect(screen.getByTestId("authv3-recover-key-input")).toHaveProperty("value", "123");
  });
});

test.each([
  ["create", "authv3-account-name-input", "Create account"],
  ["recover", "authv3-recover-account-name-input", "Recover account"],
] as const)("the form to %s survives a lost response", async (mode, nameField, action) => {
  // A request that never gets an answer. Like the real `fetch`, it rejects once its signal is
  // aborted, so the form can recover only through a timeout of its own.
  const lose = vi.fn(
    (_url: string, { signal }: RequestInit) =>
      new Promise((_resolve, reject) => {
        signal?.addEventListener("abort", () => reject(new DOMException("Aborted", "AbortError")));
      }),
  );
  vi.stubGlobal("fetch", lose);
  open({ mode });
  typeServerUrl("https://zanvo.example");
  type(nameField, "Ada");
  // Has the length of a real key, so the form gets past its format check and sends a request.
  if (mode === "recover") type("authv3-recover-key-input", "0".repeat(64));
  // Must precede the press, so that the request's timeout is set on the fake clock. The test then
  // waits until the request has started before it moves that clock by 30 seconds.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  press(action);
  await vi.waitUntil(() => lose.mock.calls.length > 0);
  await act(() => vi.advanceTimersByTimeAsync(30_000));
  // Restored before `findByText`, which needs running timers to poll.
  vi.useRealTimers();
  await screen.findByText(/^Couldn’t connect\./);
  expect(screen.getByTestId(nameField)).toHaveProperty("value", "Ada");
  expect(screen.getByRole("button", { name: action })).toHaveProperty("disabled", false);
});

/**
 * Has no expiry; the Wi-Fi tests add `expiresAtMs`, which a discovered offer carries.
 */
const offer = {
  serverUrl: "https://pairing.zanvo.example",
  serverIdentity: "server",
  protocolVersion: 3,
  pairingId: "pair",
  claimSecret: "secret",
} as const;
const link = pairingPayloadToDeepLink(offer);

/**
 * One 32-byte value fills every key field of the claim, which makes it easy to check that a
 * generated key differs from it.
 */
const key = encodeBase64Url(new Uint8Array(32).fill(7));
const claimed: DevicePairingClaimResult = {
  serverIdentity: "server",
  accessToken: "access",
  refreshToken: "refresh",
  accountId: "abc",
  accountContentKey: key,
  deviceSigningSeed: key,
  dpopSigningSeed: key,
  keyExchangePrivateKey: key,
  pairedMachine: { machineId: "desk", displayName: "Desk" },
  pairedWebRtc: {
    clientDeviceId: "phone",
    machineId: "desk",
    machineDisplayName: "Desk",
    signalingEndpoint: buildSettings.signalingEndpoint,
    machineSigningPublicKey: key,
    machineExchangePublicKey: key,
  },
};

/**
 * Mocks the pairing claim; returns the claims that await approval on the computer, oldest first.
 */
function waitingClaims() {
  // Filled at the moment the form calls the claim, so index 0 is the first attempt and index 1 the
  // second. Each claim stays pending until the test approves it or lets it fail.
  const claims: {
    readonly approve: () => Promise<void>;
    readonly fail: (message: string) => Promise<void>;
    readonly report: (verificationZoda?: string) => void;
  }[] = [];
  vi.mocked(claimDevicePairing).mockImplementation(
    (_offer, onStatus) =>
      new Promise((resolve, reject) => {
        // Each function wraps its effect in `act`, so the form has rendered the result before the
        // next check.
        claims.push({
          approve: () => act(async () => resolve(claimed)),
          fail: (message) => act(async () => reject(new Error(message))),
          report: (verificationZoda) =>
            act(() => onStatus?.({ phase: "verifying", message: "Waiting", verificationZoda })),
        });
      }),
  );
  return claims;
}

async function connectByCode(code: string): Promise<void> {
  fireEvent.click(screen.getByTestId("mobile-pairing-cloud"));
  type("mobile-pairing-cloud-code", code);
  // The async `act` lets the mocked relay's promise settle, so the claim is already waiting when
  // this returns.
  await act(async () => {
    fireEvent.click(screen.getByTestId("mobile-pairing-cloud-submit"));
  });
}

/**
 * The link needs the user's consent on mount, which the default yes gives.
 */
const openWithLink = (form: Partial<AccountSetupFormProps> = {}) =>
  act(async () => {
    open({ mode: "connect", initialPairingPayload: link, ...form });
  });

const cancelPairing = () => fireEvent.click(screen.getByTestId("mobile-pairing-cancel"));

describe("connecting to a computer", () => {
  test("by a typed code shows the verification code and opens the paired profile", async () => {
    vi.mocked(claimCloudPairingMailbox).mockResolvedValue(offer);
    const claims = waitingClaims();
    open({ mode: "connect" });
    await connectByCode("abcde23456");
    // The code was typed in lower case and must reach the relay in upper case.
    expect(claimCloudPairingMailbox).toHaveBeenCalledWith("ABCDE23456");
    expect(vi.mocked(claimDevicePairing).mock.calls[0]?.[0]).toEqual(offer);

    claims[0]?.report(" 482913 ");
    expect(screen.getByLabelText("Verification code 482913")).toBeTruthy();
    // A later status without a code must remove the code shown before.
    claims[0]?.report();
    expect(screen.queryByText("482913")).toBeNull();
    await claims[0]?.approve();
    const { header, secrets } = await unlockedProfile();
    // The claim carries no account name, so the form supplies one. The stored address is the
    // phone's own target and not that of the pairing offer.
    expect(header).toMatchObject({
      accountName: "Zanvosaurus",
      serverUrl: PHONE_TARGET,
      transportPreference: "webrtc",
      pairedMachine: { machineId: "desk", displayName: "Desk" },
    });
    // 32 bytes are 256 bits; at 6 bits a character that takes 43 characters of base64url.
    expect(secrets.cacheEncryptionKey).toMatch(/^[\w-]{43}$/);
    // The cache key must be new, not a copy of a key from the claim.
    expect(secrets.cacheEncryptionKey).not.toBe(key);
  });

  test("by a link stays cancelled, even if the computer approves afterwards", async () => {
    const createProfile = vi.spyOn(vault, "createProfile");
    const claims = waitingClaims();
    await openWithLink({ initialConnectChannel: "wifi" });
    // The link wins over the initially selected channel, so no Wi-Fi search starts.
    expect(discoverLanPairingPayload).not.toHaveBeenCalled();
    expect(claims).toHaveLength(1);
    cancelPairing();
    expect(owner.onCancel).toHaveBeenCalledOnce();

    // Both the status and the approval arrive after the cancellation and must have no effect.
    claims[0]?.report("482913");
    await claims[0]?.approve();
    // This is the last thing that the form awaits before it would store the profile.
    await act(cryptoReady);
    expect(createProfile).not.toHaveBeenCalled();
    expect(screen.queryByText("482913")).toBeNull();
    expect(owner.onUnlocked).not.toHaveBeenCalled();
    expect(await vault.listProfiles()).toEqual([]);
  });

  test("and cancelling while the profile is being stored keeps the profile, locked", async () => {
    const claims = waitingClaims();
    // Taken before the spy replaces the method, and bound because it is called without its object.
    const store = vault.createProfile.bind(vault);
    // Cancels at the last moment before storing, then stores for real. The profile therefore
    // exists, and the form has to lock it and report a changed list instead of an unlocked
    // profile.
    vi.spyOn(vault, "createProfile").mockImplementationOnce(async (profile) => {
      cancelPairing();
      return store(profile);
    });
    await openWithLink();
    await claims[0]?.approve();
    await waitFor(() => expect(owner.onProfilesChanged).toHaveBeenCalledOnce());
    expect(vault.getUnlockedProfile()).toBeNull();
    expect(await vault.listProfiles()).toHaveLength(1);
    expect(owner.onUnlocked).not.toHaveBeenCalled();
  });

  test("ignores status and errors from an older attempt", async () => {
    vi.mocked(claimCloudPairingMailbox).mockResolvedValue(offer);
    const claims = waitingClaims();
    open({ mode: "connect" });
    await connectByCode("ABCDE23456");
    cancelPairing();
    await connectByCode("FGHJK23456");
    // The newer attempt reports first. The older one must neither replace 222222 with its own code
    // nor end the newer attempt by failing.
    claims[1]?.report("222222");
    claims[0]?.report("111111");
    await claims[0]?.fail("Device pairing expired before it was approved.");
    expect(screen.getByLabelText("Verification code 222222")).toBeTruthy();
  });

  test("by Wi-Fi distinguishes a computer that is not found from one that does not respond", async () => {
    vi.mocked(discoverLanPairingPayload).mockRejectedValueOnce(new Error("No beacon."));
    open({ mode: "connect", initialConnectChannel: "wifi" });
    await screen.findByText(
      "Couldn't reach a Zanvo Zoda computer on this Wi-Fi. On the computer, open Connect device → Find on Wi-Fi, then try again.",
    );

    // Now the computer is found but the claim fails, which calls for a different message.
    vi.mocked(discoverLanPairingPayload).mockResolvedValueOnce({ ...offer, expiresAtMs: 0 });
    const claims = waitingClaims();
    await act(async () => {
      fireEvent.click(screen.getByTestId("mobile-pairing-wifi"));
    });
    await claims[0]?.fail("Network request failed");
    await screen.findByText(
      "Couldn’t connect to the pairing service. Check your connection and try again.",
    );
  });

  // The columns are what the user refuses, a text from that question, and the number of claims
  // started by then. Refusing the computer stops before the claim; the code is asked about during
  // it.
  test.each([
    ["the computer", "“Ada’s computer”", 0],
    ["the code", "482913", 1],
  ])("by Wi-Fi joins nothing once the user has refused %s", async (_, asked, claims) => {
    answerMemoryQuestions(({ title, message }) => !`${title} ${message}`.includes(asked));
    // The label contains a right-to-left override and a closing quote. The question is expected to
    // show the name without either, so a label cannot alter the text around it.
    vi.mocked(discoverLanPairingPayload).mockResolvedValue({
      ...offer,
      expiresAtMs: 0,
      label: "\u202eAda’s” computer",
    });
    // Called only if the verification below resolves, so it marks a pairing that was really
    // joined.
    const opened = vi.fn(() => claimed);
    vi.mocked(claimDevicePairing).mockImplementation(async (_offer, _onStatus, onVerification) => {
      await onVerification?.({ verificationZoda: "482913", approvalVerificationZoda: "" });
      return opened();
    });
    open({ mode: "connect", initialConnectChannel: "wifi" });
    await screen.findByTestId("mobile-pairing-wifi");
    expect(JSON.stringify(memoryQuestions.at(-1))).toContain(asked);
    expect(claimDevicePairing).toHaveBeenCalledTimes(claims);
    expect(opened).not.toHaveBeenCalled();

    // A refusal must not stick: the next attempt asks again and succeeds.
    answerMemoryQuestions(() => true);
    fireEvent.click(screen.getByTestId("mobile-pairing-wifi"));
    await unlockedProfile();
  });

  test("clears an expired code, but keeps the code after any other failure", async () => {
    // Used up in order: the first submission gets the expiry, the second the other failure.
    const failures = ["Mailbox expired.", "relay_down"];
    for (const message of failures) {
      vi.mocked(claimCloudPairingMailbox).mockRejectedValueOnce(
        new Error(`Cloud pairing failed: ${message}`),
      );
    }
    open({ mode: "connect" });
    const typed = () => (screen.getByTestId("mobile-pairing-cloud-code") as HTMLInputElement).value;
    await connectByCode("ABCDE23456");
    expect(typed()).toBe("");
    // Typed again because the expiry has cleared the field.
    type("mobile-pairing-cloud-code", "ABCDE23456");
    await act(async () => {
      fireEvent.click(screen.getByTestId("mobile-pairing-cloud-submit"));
    });
    expect(typed()).toBe("ABCDE23456");
    // Works as a check, since `getByText` throws if the text is missing.
    screen.getByText(/^Couldn’t complete pairing\./);
  });

  test("by an invalid link shows an error", async () => {
    open({ mode: "connect", initialPairingPayload: "zanvocode:///pair/device?x=1" });
    await screen.findByText(
      "That is not a valid Zanvo Zoda Connect payload. Use Find on Wi‑Fi or a cloud link from Connect device.",
    );
  });
});
