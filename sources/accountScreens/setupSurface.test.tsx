/*
 * Tests the account setup steps and the page parts around them in a rendered document. Before any
 * step module loads, the browser's worker, socket, channel and database entry points are replaced
 * by spies, so that the first test can tell whether loading alone opened something. The other
 * tests render single parts and compare their text, focus and reported actions.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { AppBrandContext } from "@zanvo/zoda/desktop/brandMark";
import { type ComponentProps, useState } from "react";
import { expect, test, vi } from "vitest";
import { AuthV3ConnectStep } from "./connectStep";
import { AuthV3CreateStep } from "./createSteps";
import { AuthV3EntryStep } from "./entryStep";
import { AuthV3RecoverStep } from "./recoverStep";
import { ServerLine } from "./serverLine";
import { AuthPageHeader, AuthV3SetupSurface } from "./setupSurface";

/**
 * vi.hoisted runs this before the imports above. As ordinary code it would run after the step
 * modules had loaded, too late to notice what they open.
 */
const opened = vi.hoisted(() => {
  const names = ["BroadcastChannel", "SharedWorker", "Worker", "WebSocket"] as const;
  const spies = names.map((name) => {
    const spy = vi.fn();
    Object.assign(globalThis, { [name]: spy });
    return spy;
  });
  const openDatabase = vi.fn();
  Object.assign(globalThis, { indexedDB: { open: openDatabase } });
  return [...spies, openDatabase];
});

test("importing the steps on the phone has none of the gate's side effects", () => {
  // Uses the steps as values, because a TypeScript build may drop an import that is never used,
  // and then nothing would be loaded to test.
  expect([AuthV3ConnectStep, AuthV3CreateStep, AuthV3EntryStep, AuthV3RecoverStep]).toHaveLength(4);
  for (const spy of opened) expect(spy).not.toHaveBeenCalled();
});

test("the footer names the product in which the account is set up", () => {
  render(
    <AppBrandContext value="flow">
      <AuthV3SetupSurface />
    </AppBrandContext>,
  );
  // The brand name sits in a nested text. The query finds the outer element by its own "Zanvo",
  // and textContent joins both parts.
  expect(screen.getByText("Zanvo", { exact: false }).textContent).toBe("Zanvo Flow");
});

test("a header shows the step count only together with a subtitle", () => {
  const step = { index: 2, total: 3 };
  const { container } = render(
    <>
      <AuthPageHeader title="One" subtitle="Two" step={step} />
      <AuthPageHeader title="Three" step={step} />
    </>,
  );
  // The second header gets the same step but no subtitle, so it adds just "Three".
  expect(container.textContent).toBe("OneStep 2 of 3 · TwoThree");
});

test.each([
  ["http://127.0.0.1:13040/", "127.0.0.1:13040"],
  ["https://zanvo.example/a/", "zanvo.example/a"],
  ["https://", "this server"],
  ["", "this server"],
])("the server %j reads %j", (serverUrl, text) => {
  render(<ServerLine value={serverUrl} onChange={() => {}} />);
  expect(screen.getByText(text)).toBeTruthy();
});

/**
 * Plays the parent that holds the URL. Without it, the edited value would not come back to the
 * line.
 */
function Line({ editable }: { readonly editable?: boolean }) {
  const [serverUrl, setServerUrl] = useState("https://one.example");
  return <ServerLine value={serverUrl} onChange={setServerUrl} editable={editable} />;
}

test("the server is edited in place, unless it is read-only", () => {
  const { rerender } = render(<Line />);
  fireEvent.click(screen.getByRole("button", { name: "Edit server URL" }));
  const input = screen.getByPlaceholderText("https://your-server");
  // Opening the input must also focus it, since it closes on blur.
  expect(document.activeElement).toBe(input);
  fireEvent.change(input, { target: { value: "https://two.example" } });
  fireEvent.blur(input);
  expect(screen.getByText("two.example")).toBeTruthy();
  rerender(<Line editable={false} />);
  expect(screen.queryByText("two.example")).toBeNull();
  expect(screen.queryByRole("button")).toBeNull();
});

test.each([
  ["no-profiles", false, "Welcome to Zanvo", "Get started", true],
  ["no-profiles", true, "Pair this device", "Get started", true],
  ["add-account", false, "Add a Zanvo account", "Create a new account", false],
  ["add-account", true, "Pair another account", "Create a new account", false],
] as const)(
  "the first step for %s, pairing only: %s",
  (variant, pairingOnly, title, create, restores) => {
    const calls: string[] = [];
    const call = (name: string) => () => void calls.push(name);
    const props: ComponentProps<typeof AuthV3EntryStep> = {
      variant,
      pairingOnly,
      hasAccounts: variant === "add-account",
      onCreate: call("create"),
      onConnect: call("connect"),
      onRecover: call("recover"),
      onRestore: call("restore"),
      onBack: call("back"),
    };
    render(<AuthV3EntryStep {...props} />);
    expect(screen.getByRole("heading").textContent).toBe(title);
    // The list is taken once, in page order, and the callbacks only record names, so no click
    // changes which buttons follow.
    for (const button of screen.getAllByRole("button")) fireEvent.click(button);
    // Comparing the whole list also proves which buttons are absent: the first account offers
    // restoring but no way back, a further account the reverse.
    expect(calls).toEqual(["create", "connect", "recover", restores ? "restore" : "back"]);
    expect(screen.getByRole("button", { name: create })).toBeTruthy();
  },
);

test('a server line without a value reads "this server"', () => {
  render(<ServerLine onChange={vi.fn()} />);
  expect(screen.queryByText("this server")).not.toBeNull();
});
