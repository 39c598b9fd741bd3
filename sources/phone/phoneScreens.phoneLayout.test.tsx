/*
 * Checks that the phone's setup and startup screens have no layout faults on phone-sized windows.
 * Helpers build each screen with long names and messages, so that text has the most chance to
 * overflow or push controls out of place. A table pairs every screen with the presses that lead to
 * the view under test, and a single parameterized test renders it, makes the presses and measures
 * the result twice, at normal and at enlarged text size. The accounts and the setup state are
 * prepared while the module loads, because the table uses them immediately.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { AuthV3ConnectStep } from "@zanvo/zoda/accountScreens/connectStep";
import { AuthV3RecoveryStep, RecoveryWarningDialog } from "@zanvo/zoda/accountScreens/createSteps";
import { AuthV3EntryStep } from "@zanvo/zoda/accountScreens/entryStep";
import { AuthV3SetupSurface, SetupError } from "@zanvo/zoda/accountScreens/setupSurface";
import { faultsOnPhones } from "@zanvo/zoda/testing/phoneLayout/phoneWindow";
import type { ComponentProps, ReactElement } from "react";
import { expect, test, vi } from "vitest";
import { AccountSetupForm, type AccountSetupFormProps } from "./accounts/accountSetupForm";
import { NativePhonePinUnlock } from "./accounts/nativePhonePinUnlock";
import { Loading } from "./accounts/setupPieces";
import { createSetupScreen } from "./accounts/setupScreenState";
import { StoredAccountsPage } from "./accounts/storedAccountsPage";
import { NativeDeviceConnectScreen } from "./pairing/nativeDeviceConnectScreen";
import { MobileUiAttemptPage } from "./startup/mobileUiAttemptPage";
import type { MobileUiBootstrap } from "./startup/mobileUiBootstrap";
import { storeAccount } from "./testing/testAccounts";

/** The top of the text sizes that every Android phone offers. */
const LARGEST_TEXT = 1.3;

/**
 * Stands in for every callback. Its calls are not checked, since only the layout matters here.
 */
const press = vi.fn();
/**
 * Long enough to wrap on a narrow screen, and reused wherever a screen accepts an error.
 */
const failure = "The computer did not answer. Check that it is on, then try again.";

/**
 * Awaited at the top level because the table below needs the finished profile. The long account
 * and computer names put pressure on the rows that show them, and the PIN protection suits the
 * unlock screen.
 */
const ada = await storeAccount("ada", {
  accountName: "Ada of the analytical engine",
  pairedMachine: { machineId: "machine", displayName: "The computer in the study upstairs" },
  transportPreference: "webrtc",
  protection: "pin",
  pin: "0481",
});
/**
 * The second account has a short name and default settings, so the list shows two unlike rows.
 */
const profiles = [ada, await storeAccount("grace")];
const setup = createSetupScreen({ reopenPending: false }, press);
// Must come before the table, which calls setup.read() while it is being built and would otherwise
// capture a state without these accounts.
setup.change({ profiles, selectedProfile: ada });

/**
 * By default the options view shows its notice, error and back arrow together, which makes it as
 * tall as it gets. An entry changes only what its view needs: with busy set, for example, the
 * progress view appears and these three are not drawn.
 */
function connect(
  change: Partial<ComponentProps<typeof NativeDeviceConnectScreen>> = {},
): ReactElement {
  // The changes are spread last so that they override the defaults. onOpenRunHere is left out, so
  // Run here takes the screen's own path to the companion.
  return (
    <NativeDeviceConnectScreen
      busy={false}
      channel={null}
      status={null}
      pairingVerificationZoda={null}
      cloudPairZoda=""
      showCloudZoda={false}
      showBack
      error={failure}
      notice="The pairing was cancelled."
      onCancel={press}
      onBeginPairing={press}
      onChangeCloudZoda={press}
      onCloud={press}
      onCloseCloud={press}
      onRedeemCloud={press}
      onScanZoda={press}
      onWifi={press}
      {...change}
    />
  );
}

/**
 * Always passes an error, so that each form is measured with the message taking up space.
 */
function account(form: Pick<AccountSetupFormProps, "mode" | "createOnPhone">): ReactElement {
  return (
    <AccountSetupForm
      {...form}
      externalError={failure}
      onUnlocked={press}
      onProfilesChanged={press}
      onCancel={press}
    />
  );
}

/**
 * The merge is shallow: passing download replaces the whole object, so an entry that sets progress
 * has to repeat begin and cancel.
 */
function attempt(change: Partial<MobileUiBootstrap> = {}): ReactElement {
  const bootstrap: MobileUiBootstrap = {
    needsAccount: false,
    requireExplicitAccountSelection: false,
    status: "Looking for your computer…",
    error: null,
    isDownloadOffered: false,
    download: { progress: null, begin: press, cancel: press },
    openProfile: press,
    retry: press,
    confirmDownload: press,
    backToAccounts: press,
    ...change,
  };
  return <MobileUiAttemptPage bootstrap={bootstrap} />;
}

/** Each screen, with the presses that lead to the view under test. */
const SCREENS: Readonly<Record<string, { screen: ReactElement; presses?: readonly string[] }>> = {
  "the ways to a computer": { screen: connect() },
  "the help with them": { screen: connect(), presses: ["Need a hand?"] },
  "the scanner": { screen: connect(), presses: ["Scan QR code", "Allow camera access"] },
  "what Run here needs": {
    screen: connect(),
    presses: ["Run here", "Continue after installing"],
  },
  "the pairing code": { screen: connect({ showCloudZoda: true }) },
  "the search on Wi-Fi": {
    screen: connect({ busy: true, channel: "wifi", status: "Looking for a computer…" }),
  },
  "the code to compare": {
    screen: connect({ busy: true, pairingVerificationZoda: "K7QF2-M9XRT" }),
  },
  "the PIN": {
    screen: (
      <NativePhonePinUnlock
        profile={ada}
        pin="04"
        busy={false}
        error={failure}
        onChangePin={press}
        onUnlock={press}
        onForgotPin={press}
      />
    ),
  },
  "the accounts": {
    screen: (
      <StoredAccountsPage
        screen={setup}
        state={setup.read()}
        profiles={profiles}
        error={failure}
        canRemove
      />
    ),
  },
  "the first step to an account": {
    screen: (
      <AuthV3SetupSurface variant="entry">
        <AuthV3EntryStep
          variant="no-profiles"
          pairingOnly={false}
          hasAccounts
          onCreate={press}
          onConnect={press}
          onRecover={press}
          onRestore={press}
          onBack={press}
        />
      </AuthV3SetupSurface>
    ),
  },
  "a new account": { screen: account({ mode: "create" }), presses: ["Advanced"] },
  "a new account on the phone itself": {
    screen: account({ mode: "create", createOnPhone: true }),
  },
  "an account to recover": { screen: account({ mode: "recover" }), presses: ["Change"] },
  "an account that is open elsewhere": {
    screen: (
      <AuthV3SetupSurface>
        <AuthV3ConnectStep
          pairingOnly={false}
          zoda="ABCDEFGH23"
          connecting
          verificationZoda="K7QF2-M9XRT"
          developmentPairingAvailable
          onZoda={press}
          onConnect={press}
          onFindNearby={press}
          onPairLocalServer={press}
          onBack={press}
          onRecover={press}
        />
      </AuthV3SetupSurface>
    ),
  },
  "the recovery key": {
    screen: (
      <AuthV3SetupSurface variant="wide">
        <AuthV3RecoveryStep
          accountName="Ada"
          recoveryKey={Array(8).fill("0123ABCD").join("-")}
          acknowledged
          onAcknowledged={press}
          onContinue={press}
        />
        <SetupError message={failure} />
      </AuthV3SetupSurface>
    ),
  },
  "the question before going on without it": {
    screen: <RecoveryWarningDialog visible sheet onSaveFirst={press} onContinue={press} />,
  },
  "something to wait for": { screen: <Loading label="Connecting to the target on this phone…" /> },
  "the way to the mobile UI": { screen: attempt() },
  "its download": {
    screen: attempt({
      download: {
        progress: { receivedBytes: 1_000_000, totalBytes: 20_000_000 },
        begin: press,
        cancel: press,
      },
    }),
  },
  "the offer of a download": { screen: attempt({ isDownloadOffered: true }) },
  "a mobile UI that does not open": {
    screen: attempt({ error: `${failure} https://packages.zanvo.example/mobile-ui/manifest` }),
    presses: ["Technical details"],
  },
};

// Each entry's key becomes the test name through %s, so the callback ignores its first argument.
// An entry without presses is measured as first rendered. Some values are long on purpose of the
// check: the recovery key has eight groups of 8 characters and seven hyphens, 71 characters in
// all.
test.each(Object.entries(SCREENS))(
  "%s can be read and pressed on a phone",
  async (_, { screen: element, presses = [] }) => {
    render(element);
    // The presses run in order, and findByText waits for each label, because a label may appear
    // only after the previous press has rendered. "Allow camera access", for instance, exists only
    // once the scanner is open. Changing a button's text therefore breaks its entry here.
    for (const label of presses) fireEvent.click(await screen.findByText(label));
    // Comparing with an empty list, rather than checking a length, makes a failure print the
    // faults themselves.
    expect(await faultsOnPhones()).toEqual([]);
    // Measures the same rendered view again at 1.3 times the text size, where labels that just
    // fitted may wrap or be cut off.
    expect(await faultsOnPhones({ textScale: LARGEST_TEXT })).toEqual([]);
  },
);
