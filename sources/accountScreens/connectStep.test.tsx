/*
 * Tests the connect and recovery steps through their rendered controls, and the conversion of a
 * local server's pairing response as a plain function. Both steps get their values as props and
 * report through callbacks, so the tests change what is shown by passing other props and judge the
 * result by the recorded calls.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { describe, expect, test, vi } from "vitest";
import { AuthV3ConnectStep } from "./connectStep";
import { devTestPairingPayload } from "./devTestPairingPayload";
import { AuthV3RecoverStep, type AuthV3RecoverStepProps } from "./recoverStep";

const nop = () => {};

test("the connect step keeps its buttons enabled while connecting and shows the verification code", () => {
  const calls: string[] = [];
  const call = (name: string) => () => void calls.push(name);
  // `connecting` also switches local pairing on, so the first render has four buttons and the
  // second has five.
  const step = (connecting: boolean, verificationZoda?: string) => (
    <AuthV3ConnectStep
      pairingOnly={false}
      zoda=""
      connecting={connecting}
      verificationZoda={verificationZoda}
      developmentPairingAvailable={connecting}
      onZoda={nop}
      onConnect={call("connect")}
      onFindNearby={call("find")}
      onPairLocalServer={call("local")}
      onBack={call("back")}
      onRecover={call("recover")}
    />
  );
  const labels = () => screen.getAllByRole("button").map((button) => button.textContent);
  const { rerender } = render(step(false));
  expect(labels()).toEqual(["Connect", "Find nearby devices", "Back", "Use recovery instead"]);
  expect(screen.queryByText("Verification code")).toBeNull();

  rerender(step(true, "482913"));
  expect(screen.getByText("482913")).toBeTruthy();
  // A disabled button would ignore the click. The clicks follow the order on the page, so the list
  // also proves that each button calls its own handler.
  for (const button of screen.getAllByRole("button")) fireEvent.click(button);
  expect(calls).toEqual(["connect", "find", "local", "back", "recover"]);
});

/**
 * The given props are spread last and replace the empty defaults, so a test names only what it is
 * about.
 */
function renderRecoverStep(props: Partial<AuthV3RecoverStepProps>) {
  render(
    <AuthV3RecoverStep
      serverUrl=""
      accountName=""
      recoveryKey=""
      onServerUrl={nop}
      onAccountName={nop}
      onRecoveryKey={nop}
      onBack={nop}
      onRecover={nop}
      {...props}
    />,
  );
}

// The columns are name, key, busy and whether recovering is possible. A name or key of spaces
// alone counts as missing.
test.each([
  ["Ada", "KEY", false, true],
  ["  ", "KEY", false, false],
  ["Ada", " ", false, false],
  ["Ada", "KEY", true, false],
])(
  "with the name %j and the key %j, busy: %s, recovering is possible: %s",
  (name, key, busy, can) => {
    const onRecover = vi.fn();
    renderRecoverStep({ accountName: name, recoveryKey: key, busy, onRecover });
    fireEvent.click(screen.getByRole("button", { name: busy ? "Recovering…" : "Recover account" }));
    expect(onRecover).toHaveBeenCalledTimes(can ? 1 : 0);
  },
);

// The text may be pasted into either field, and the outcome must be the same.
describe.each(["Account name", "Recovery key"])("pasted into the field %j,", (field) => {
  // The third row is what a single-line field makes of the first two, since it drops the line
  // break. Null means that the words before the key are a label or nothing, not a name.
  test.each([
    ["Ada 2\n", "Ada 2"],
    ["Ada 2\r\n", "Ada 2"],
    ["Ada 2", "Ada 2"],
    ["Key West", "Key West"],
    ["", null],
    ["Recovery key: ", null],
    ["Zanvo key\n", null],
    ["Ada:", null],
  ])("%j and a key give the key and the name %j", (before, name) => {
    // Eight groups of eight hex digits with seven hyphens, 71 characters in all.
    const key = Array(8).fill("ABCDEF01").join("-");
    const onAccountName = vi.fn();
    const onRecoveryKey = vi.fn();
    renderRecoverStep({ onAccountName, onRecoveryKey });
    fireEvent.change(screen.getByLabelText(field), { target: { value: before + key } });
    // Without a name the callback must not run at all, not even with an empty text, so that a name
    // entered earlier survives.
    expect(onAccountName.mock.calls).toEqual(name ? [[name]] : []);
    expect(onRecoveryKey.mock.calls).toEqual([[key]]);
  });
});

/**
 * The spaces around the id are there to show that the conversion trims it.
 */
const response = {
  pairingId: " pair ",
  claimSecret: "secret",
  serverIdentity: "server",
  protocolVersion: 3,
};

test("the local server's response is converted to a regular pairing offer", () => {
  // The slash at the end of the address and the extra field `more` must both be gone from the
  // result.
  expect(devTestPairingPayload("http://localhost:13040/", { ...response, more: 1 })).toEqual({
    ...response,
    serverUrl: "http://localhost:13040",
    pairingId: "pair",
  });
});

// The blank id is text and so passes the type check; it is refused only when the offer is parsed
// as a link.
test.each([
  ["nothing", null],
  ["a version as text", { ...response, protocolVersion: "3" }],
  ["a blank pairing id", { ...response, pairingId: "  " }],
  ["a number for a secret", { ...response, claimSecret: 7 }],
])("a response with %s is rejected", (_what, broken) => {
  expect(() => devTestPairingPayload("http://localhost:13040", broken)).toThrow(
    "Local development pairing returned an invalid response.",
  );
});
