/*
 * Renders the connect screen through `Owner` and checks it from outside: what the user sees, and
 * which callbacks fire in which order. In-memory versions stand in for the camera and the
 * companion app, and a mock for links; tests set them up before rendering. The recorded names show
 * a recurring rule: `begin` comes before an option or code that is taken up, but not before
 * cancelling a running pairing.
 */
import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import {
  setMemoryCameraPermission,
  showMemoryCode,
} from "@zanvo/zoda/platform/camera/index.memory";
import { openAppSettings, openExternalLink } from "@zanvo/zoda/platform/links";
import { setMemoryTargetCompanion } from "@zanvo/zoda/platform/targetCompanion/index.memory";
import { useState } from "react";
import { afterEach, describe, expect, test, vi } from "vitest";
import {
  NativeDeviceConnectScreen,
  type NativeDeviceConnectScreenProps,
} from "./nativeDeviceConnectScreen";

// Automocks the module: its functions do nothing but record their calls, so tests can count them
// without opening another app.
vi.mock("@zanvo/zoda/platform/links");

// The companion is shared state and would leak into the next test. Camera permission is not reset,
// so each scanner test sets its own first.
afterEach(() => setMemoryTargetCompanion(null));

/** Holds the code as the screen's parent does. Every other callback appends its name to `calls`. */
function Owner({
  calls,
  ...change
}: Partial<NativeDeviceConnectScreenProps> & { readonly calls: string[] }) {
  // The screen gets its code as a prop, so without this state typed text would never come back to
  // the field.
  const [code, setCode] = useState("");
  const call = (name: string) => () => void calls.push(name);
  return (
    <NativeDeviceConnectScreen
      busy={false}
      channel={null}
      status={null}
      pairingVerificationZoda={null}
      cloudPairZoda={code}
      showCloudZoda={false}
      showBack
      error={null}
      notice={null}
      onCancel={call("cancel")}
      onBeginPairing={call("begin")}
      onChangeCloudZoda={setCode}
      onCloud={call("code")}
      onCloseCloud={call("close code")}
      onRedeemCloud={call("redeem")}
      onScanZoda={(scanned) => calls.push(`scanned ${scanned}`)}
      onWifi={call("wifi")}
      {...change}
    />
  );
}

function openScreen(change: Partial<NativeDeviceConnectScreenProps> = {}): string[] {
  const calls: string[] = [];
  render(<Owner {...change} calls={calls} />);
  return calls;
}

/**
 * `getByText` throws unless exactly one element matches, so a press also proves that the label is
 * shown.
 */
const press = (label: string): void => {
  fireEvent.click(screen.getByText(label));
};

test("every pairing option first notifies the parent that a pairing begins", () => {
  const calls = openScreen();
  press("Pair using Wi‑Fi");
  press("Pair using code");
  press("Back to accounts");
  expect(calls).toEqual(["begin", "wifi", "begin", "code", "begin", "cancel"]);
  // Opening and closing the help must lead back to the first view.
  press("Need a hand?");
  press("Got it");
  expect(screen.getByText("Connect this device")).toBeDefined();
});

describe("the pairing code", () => {
  const field = () => screen.getByTestId<HTMLInputElement>("mobile-pairing-cloud-code");

  test("can be pasted with spaces, dashes and lower case", () => {
    const calls = openScreen({ showCloudZoda: true });
    // Spaces and the dash go, letters become capitals, and of "ABCDEFGH23X" the first ten
    // characters stay. Enter and Connect then redeem once each.
    fireEvent.change(field(), { target: { value: " abcde-fgh 23 x" } });
    expect(field().value).toBe("ABCDEFGH23");
    fireEvent.keyDown(field(), { key: "Enter" });
    press("Connect");
    expect(calls).toEqual(["begin", "redeem", "begin", "redeem"]);
  });

  // The first code has nine characters instead of ten; the other two have ten but contain I, or 1
  // and O. They stay in the field unchanged, and neither Enter nor the button redeems them.
  test.each(["ABCDEFGH2", "ABCDEFGHI2", "ABCDEFGH1O"])("%s is not accepted", (code) => {
    const calls = openScreen({ showCloudZoda: true });
    fireEvent.change(field(), { target: { value: code } });
    fireEvent.keyDown(field(), { key: "Enter" });
    press("Connect");
    expect(field().value).toBe(code);
    expect(calls).toEqual([]);
  });
});

describe("the scanner", () => {
  const allowed = { granted: true, canAskAgain: true };

  test("takes the first pairing code and no other text", async () => {
    setMemoryCameraPermission(allowed, () => allowed);
    const calls = openScreen();
    press("Scan QR code");
    await screen.findByTestId("mobile-pairing-camera");
    act(() => showMemoryCode("zanvocode:///pair/device?pairingId=1"));
    expect(screen.getByTestId("mobile-pairing-error").textContent).toBe(
      "That QR code is not a Zanvo pairing code. Scan the code shown in Connect device.",
    );
    // Both codes arrive in one `act`, before React re-renders and closes the camera, so the screen
    // itself has to ignore the second.
    act(() => {
      showMemoryCode(" abcdefgh23\n");
      showMemoryCode("ABCDEFGH24");
    });
    // The first `begin` belongs to opening the scanner, the second to the accepted code; the
    // refused link added none.
    expect(calls).toEqual(["begin", "begin", "scanned ABCDEFGH23"]);
    expect(screen.queryByTestId("mobile-pairing-camera")).toBeNull();
  });

  test("requests camera access, and offers the settings once it cannot ask again", async () => {
    const refused = { granted: false, canAskAgain: true };
    const locked = { granted: false, canAskAgain: false };
    const answers = [refused, locked];
    // Opening the scanner asks once and gets `refused`; the press on Allow gets `locked`, after
    // which the screen offers the settings instead.
    setMemoryCameraPermission(refused, () => answers.shift() ?? allowed);
    openScreen();
    press("Scan QR code");
    fireEvent.click(await screen.findByText("Allow camera access"));
    fireEvent.click(await screen.findByText("Open phone settings"));
    expect(openAppSettings).toHaveBeenCalledTimes(1);

    // The user grants access in the settings and returns.
    setMemoryCameraPermission(allowed, () => allowed);
    act(() => void document.dispatchEvent(new Event("visibilitychange")));
    await screen.findByTestId("mobile-pairing-camera");
  });

  test("reports a failed camera permission request", async () => {
    setMemoryCameraPermission({ granted: false, canAskAgain: true }, () => {
      throw new Error("No activity.");
    });
    openScreen();
    press("Scan QR code");
    await screen.findByText(
      "Camera access could not be requested. Enter the pairing code instead.",
    );
    // `useCameraAccess` keeps the failed request on record but hides it once permission is
    // granted, so the message must be gone.
    setMemoryCameraPermission(allowed, () => allowed);
    fireEvent.click(screen.getByText("Allow camera access"));
    await screen.findByTestId("mobile-pairing-camera");
    expect(screen.queryByTestId("mobile-pairing-error")).toBeNull();
  });
});

describe("Run here", () => {
  // Builds a companion that is not installed. The package name it reports decides which install
  // message the rows below expect.
  const missing = (packageId?: string) => ({
    isInstalled: async () => false,
    open: async () => undefined,
    ...(packageId && { getTargetPackage: async () => packageId }),
  });

  test.each([
    ["there is no module", null, "Install the Zanvo Android Service build that matches this app"],
    [
      "the companion is in the store",
      missing(buildSettings.companionPackage),
      "Install Zanvo Android Service from Google Play",
    ],
    [
      "a development build is missing",
      missing(`${buildSettings.companionPackage}.dev`),
      "This development build needs its matching Zanvo Android Service development build",
    ],
  ])(
    "first explains the companion, then what is missing, when %s",
    async (_what, companion, message) => {
      setMemoryTargetCompanion(companion);
      openScreen();
      press("Run here");
      await screen.findByTestId("mobile-run-here-install");
      // The install page opens without an error; the message appears only after the press on
      // Continue, and going back clears it.
      expect(screen.queryByTestId("mobile-pairing-error")).toBeNull();
      press("Continue after installing");
      const error = await screen.findByTestId("mobile-pairing-error");
      expect(error.textContent).toContain(message);
      press("Back to connection options");
      expect(screen.queryByTestId("mobile-pairing-error")).toBeNull();
    },
  );

  test("opens the store's web page if the store app is missing", async () => {
    setMemoryTargetCompanion(missing(buildSettings.companionPackage));
    // Only the first call fails, so the attempt to open the store app is refused and the second,
    // with a web address, goes through.
    vi.mocked(openExternalLink).mockRejectedValueOnce(new Error("No app for this link."));
    openScreen();
    press("Run here");
    fireEvent.click(await screen.findByText("Open Google Play"));
    await waitFor(() => expect(openExternalLink).toHaveBeenCalledTimes(2));
    expect(vi.mocked(openExternalLink).mock.lastCall?.[0]).toMatch(
      new RegExp(`^https://.*=${buildSettings.companionPackage}$`),
    );
  });

  test("opens an installed companion, and shows why it could not", async () => {
    const open = vi
      .fn()
      .mockResolvedValueOnce(undefined)
      .mockRejectedValue(new Error("No activity."));
    setMemoryTargetCompanion({ isInstalled: async () => true, open });
    const calls = openScreen();
    press("Run here");
    await waitFor(() => expect(open).toHaveBeenCalledTimes(1));
    expect(calls).toEqual(["begin"]);
    press("Run here");
    await screen.findByText("No activity.");
  });
});

// `showCloudZoda` is set throughout, to show that a running pairing takes precedence over the code
// field. Rows two and four share their channel: a verification code replaces the search title. The
// empty row is a pairing without a channel, as one started by a link can be.
test.each([
  [{ channel: "wifi" }, "Finding your computer", "Searching on Wi‑Fi"],
  [{ channel: "cloud" }, "Finding your computer", "Checking the pairing code"],
  [{}, "Connecting this device", "Connecting"],
  [{ channel: "cloud", pairingVerificationZoda: "K7QF2M" }, "Check the code matches", "K7QF2M"],
] as const)("a pairing with %j shows only its progress", (pairing, title, heading) => {
  const calls = openScreen({ busy: true, showCloudZoda: true, ...pairing });
  expect(screen.getByRole("heading").textContent).toBe(title);
  expect(screen.getByText(heading)).toBeDefined();
  press("Cancel pairing");
  expect(calls).toEqual(["cancel"]);
});
