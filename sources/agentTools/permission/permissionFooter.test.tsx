/*
 * Renders the real footer with mocked handlers and checks which answers it offers, what each press
 * sends and what remains on screen afterwards. `open` mounts it for a pending Bash request and
 * returns the mocks along with ways to rerender and unmount. Time is faked, because approvals
 * ignore presses for a short while after they appear; `press` therefore lets that time pass before
 * it clicks. Later tests cover failed, late and repeated answers, the reason field and expiry.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { AgentPermissionFooter, type AgentPermissionFooterProps } from "./permissionFooter";
import { PermissionTicket } from "./permissionTicket";
import type { AgentPermissionActionHandlers } from "./permissionTypes";

// Only these three are faked. Promises still settle by themselves, so awaiting an async `act`
// needs no clock.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] }));
afterEach(() => vi.useRealTimers());

/** Lets the time pass in which an approval takes no press. */
const settle = () => act(() => void vi.advanceTimersByTime(500));

const labels = {
  yes: "Yes",
  claudeYesAllowAllEdits: "All edits",
  claudeYesForTool: "Always",
  claudeNoTellClaude: "No",
  codexYesForSession: "Session",
  codexStopAndExplain: "Stop",
};
/**
 * Must equal the footer's fallback text, because `labels` leaves out `denyWithReason`.
 */
const WITH_REASON = "No, tell the agent…";
const native = (...nativeApprovalActions: string[]) => ({
  isCodex: true,
  toolInput: { nativeRuntimeApproval: true, nativeApprovalActions },
});
/**
 * Called without a status, it rejects with `status: undefined`, which the footer reports as
 * unconfirmed rather than rejected.
 */
const failing = (status?: number) =>
  vi.fn(() => Promise.reject(Object.assign(new Error("Failed."), { status })));

type Props = Partial<AgentPermissionFooterProps>;

function open(props: Props = {}, handlers: Partial<AgentPermissionActionHandlers> = {}) {
  const actions = {
    approvePermission: vi.fn(async () => {}),
    denyPermission: vi.fn(async () => {}),
    ...handlers,
  };
  // Later spreads win: `more` over `props` over the defaults. Each change therefore starts from
  // the props given to `open`, not from the previous change, and `change({})` restores the first
  // state.
  const footer = (more: Props) => (
    <AgentPermissionFooter
      permission={{ id: "r1", status: "pending" }}
      sessionId="s1"
      toolName="Bash"
      {...{ labels, actions }}
      {...props}
      {...more}
    />
  );
  const view = render(footer({}));
  // Lets approvals become pressable before a test looks at them or clicks them directly.
  settle();
  return {
    ...actions,
    text: () => view.container.textContent,
    change: (more: Props) => view.rerender(footer(more)),
    unmount: view.unmount,
  };
}

/**
 * The promise executor runs at once, so `finish` already holds `resolve` when this returns.
 * Calling it inside an async `act` also flushes what the footer does after the answer arrives.
 */
function deferred() {
  let finish = (): void => {};
  const promise = new Promise<void>((resolve) => {
    finish = resolve;
  });
  return { handler: vi.fn(() => promise), finish: () => act(async () => finish()) };
}

const button = (name: string) => screen.getByRole("button", { name });
/**
 * The wait comes before the click, since a rerender may just have made the approvals count as new.
 */
async function press(name: string): Promise<void> {
  settle();
  await act(async () => button(name).click());
}
/**
 * Uses `queryAllByRole`, so a footer without buttons yields an empty list instead of throwing.
 */
const enabled = () =>
  screen
    .queryAllByRole("button")
    .filter((each) => each.getAttribute("aria-disabled") !== "true")
    .map((each) => each.textContent);

// The native row lists its actions in reverse to show that approvals move to the front. It also
// has no reason button.
test.each<[Props, string[]]>([
  [{}, ["Yes", "Always", "No", WITH_REASON]],
  [{ toolName: "Write" }, ["Yes", "All edits", "No", WITH_REASON]],
  [{ toolName: undefined }, ["Yes", "No", WITH_REASON]],
  [{ isCodex: true }, ["Yes", "Session", "Stop", WITH_REASON]],
  [native("cancel", "decline", "accept"), ["Allow once", "Cancel turn", "Deny"]],
  [{ externallyResolving: true }, []],
  [{ permission: { id: "r1", status: "approved" } }, []],
])("%j offers %j", (props, answers) => {
  open(props);
  expect(enabled()).toEqual(answers);
});

// "shrug" is neither accept, decline nor cancel, so the whole list is refused and the alert takes
// the place of the buttons.
test("a native request without a valid choice says so", () => {
  open(native("shrug"));
  expect(screen.getByRole("alert").textContent).toMatch(/no supported response/);
});

// The last column holds only what differs from the common fields. For Edit it also replaces the
// expected `toolName`, as it is spread last.
test.each<[Props, string, "approvePermission" | "denyPermission", object]>([
  [{}, "Yes", "approvePermission", {}],
  [
    { toolInput: { command: "ls" } },
    "Always",
    "approvePermission",
    { allowedTools: ["Bash(ls)"], decision: "approved_for_session" },
  ],
  [
    { toolName: "Edit" },
    "All edits",
    "approvePermission",
    { toolName: "Edit", mode: "acceptEdits" },
  ],
  [{}, "No", "denyPermission", {}],
  [{ isCodex: true }, "Yes", "approvePermission", { decision: "approved" }],
  [{ isCodex: true }, "Session", "approvePermission", { decision: "approved_for_session" }],
  [{ isCodex: true }, "Stop", "denyPermission", { decision: "abort" }],
  [native("cancel"), "Cancel turn", "denyPermission", { decision: "cancel" }],
])("%j: %s goes to %s and hides the footer", async (props, name, handler, fields) => {
  const footer = open(props);
  await press(name);
  expect(footer[handler]).toHaveBeenCalledExactlyOnceWith({
    sessionId: "s1",
    requestId: "r1",
    toolName: "Bash",
    ...fields,
  });
  expect(footer.text()).toBe("");
});

// All three clicks run within one `act`, so each uses the handler of the same render, in which
// nothing is in flight yet. The footer's own lock cannot stop the second and third; the ticket has
// to.
test("taps that arrive before the next render send one answer", () => {
  const footer = open({}, { approvePermission: deferred().handler });
  const [yes, no] = [button("Yes"), button("No")];
  act(() => {
    for (const tapped of [yes, yes, no]) tapped.click();
  });
  expect(footer.approvePermission).toHaveBeenCalledTimes(1);
  expect(footer.denyPermission).not.toHaveBeenCalled();
  expect(enabled()).toEqual([]);
});

// Calls the ticket directly, because a rendered footer would disappear after the first
// confirmation and leave nothing to press.
test("a confirmed ticket sends no second answer, even before the footer is hidden", async () => {
  const handlers = { approvePermission: vi.fn(async () => {}), denyPermission: vi.fn() };
  const ticket = new PermissionTicket({ sessionId: "s1", requestId: "r1" });
  for (const action of ["approve", "deny"] as const)
    await ticket.answer({ action }, { handlers, isLatest: () => true });
  expect(handlers.denyPermission).not.toHaveBeenCalled();
});

// The plain approval carries no `mode` field, even for an edit tool.
test("allowing one edit leaves the session's mode alone", async () => {
  const updateSessionPermissionMode = vi.fn(async () => {});
  open({ toolName: "Edit" }, { updateSessionPermissionMode });
  await press("Yes");
  expect(updateSessionPermissionMode).not.toHaveBeenCalled();
});

// Only the session changes, so this fails if the ticket is kept by request id alone: the answer
// would then go to "s1".
test("the same request id in another session is answered for that session", async () => {
  const footer = open();
  footer.change({ sessionId: "s2" });
  await press("Yes");
  expect(footer.approvePermission).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ sessionId: "s2" }),
  );
});

test("a reason denies the request, but not while the host is settling it", async () => {
  const footer = open();
  await press(WITH_REASON);
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "Not now" } });
  // The request stays the same, so its ticket keeps the draft. Enter reaches the same guarded send
  // as the button.
  footer.change({ externallyResolving: true });
  fireEvent.keyDown(screen.getByRole("textbox"), { key: "Enter" });
  expect(footer.denyPermission).not.toHaveBeenCalled();

  // Drops `externallyResolving` again; "Not now" is still in the field and can be sent.
  footer.change({});
  await press("Send");
  expect(footer.denyPermission).toHaveBeenCalledExactlyOnceWith({
    sessionId: "s1",
    requestId: "r1",
    toolName: "Bash",
    reason: "Not now",
  });
});

// Status 500 does not prove a refusal, so the answer counts as unconfirmed. Each pass checks the
// current notice and then asks for the next status: a failed read, "approved", "not-pending" and
// finally "pending". Even "approved" is not taken as a confirmation, because it does not unlock or
// hide anything.
test("a lost answer is never resent, and can be given again once a check finds it pending", async () => {
  const readPermissionStatus = vi
    .fn()
    .mockRejectedValueOnce(new Error("Offline."))
    .mockResolvedValueOnce("approved")
    .mockResolvedValueOnce("not-pending")
    .mockResolvedValueOnce("pending");
  const footer = open({}, { approvePermission: failing(500), readPermissionStatus });
  await press("Yes");
  for (const notice of [
    /^Response not confirmed.*Check status before/,
    /^Status check failed/,
    /outcome is not confirmed/,
    /no longer pending/,
  ]) {
    expect(screen.getByRole("alert").textContent).toMatch(notice);
    expect(enabled()).toEqual(["Check status"]);
    await press("Check status");
  }
  // The pending notice is shown with the role of text, so no alert remains although a notice is
  // visible.
  expect(screen.queryByRole("alert")).toBeNull();
  settle();
  expect(footer.approvePermission).toHaveBeenCalledTimes(1);
  await press("Yes");
  expect(footer.approvePermission).toHaveBeenCalledTimes(2);
});

test("a rejected answer blocks until the scope changes, also when the error handler throws", async () => {
  const onError = vi.fn(() => {
    throw new Error("Broken.");
  });
  // There is no `readPermissionStatus` here, so the hint says to refresh and no button stays
  // enabled. The new scope key creates a new ticket without the old notice.
  const footer = open({ scopeKey: "one" }, { denyPermission: failing(409), onError });
  await press("No");
  const message =
    "Response rejected by the server (HTTP 409). Refresh the session to check before responding again.";
  expect(screen.getByRole("alert").textContent).toBe(message);
  expect(onError).toHaveBeenCalledWith("deny", expect.any(Error), {
    sessionId: "s1",
    requestId: "r1",
    scopeKey: "one",
    stage: "response",
    message,
  });
  expect(enabled()).toEqual([]);
  footer.change({ scopeKey: "two" });
  expect(enabled()).toContain("No");
});

// Only `false` itself reopens the request. The falsy 0 leaves it blocked, so a handler that
// returns something by accident changes nothing.
test.each([
  [false, true],
  [0, false],
])("after an error handler returned %j, the request is open: %s", async (result, isOpen) => {
  open({}, { approvePermission: failing(), onError: () => result });
  await press("Yes");
  settle();
  expect(enabled().includes("Yes")).toBe(isOpen);
});

// The approval itself succeeded, so the answer buttons are gone for good. The pattern is anchored
// at both ends to prove that no button text remains.
test("a failed mode update leaves only its notice", async () => {
  const footer = open({ toolName: "Edit" }, { updateSessionPermissionMode: failing(409) });
  await press("All edits");
  expect(footer.text()).toMatch(/^Approval confirmed\..*continuing\.$/);
});

test("a late confirmation does nothing to the next request, but updates the mode after an unmount", async () => {
  const [first, second] = [deferred(), deferred()];
  const updateSessionPermissionMode = vi.fn(async () => {});
  const approvePermission = vi
    .fn()
    .mockImplementationOnce(first.handler)
    .mockImplementationOnce(second.handler);
  const footer = open({ toolName: "Edit" }, { approvePermission, updateSessionPermissionMode });
  await press("All edits");
  // The first answer is still in flight when the second request takes over. Its confirmation then
  // belongs to an outdated ticket and must not change the mode.
  footer.change({ permission: { id: "r2", status: "pending" } });
  await first.finish();
  expect(updateSessionPermissionMode).not.toHaveBeenCalled();

  await press("All edits");
  // Unmounting puts no other request in its place, so the second ticket is still the latest and
  // its mode update goes through.
  footer.unmount();
  await second.finish();
  expect(updateSessionPermissionMode).toHaveBeenCalledExactlyOnceWith({
    sessionId: "s1",
    mode: "acceptEdits",
  });
});

test("the reason field: Escape discards, Enter sends, and a failure keeps the text", async () => {
  const footer = open({ isCodex: true }, { denyPermission: failing() });
  const field = () => screen.getByRole<HTMLTextAreaElement>("textbox");
  const key = (init: object) => act(async () => void fireEvent.keyDown(field(), init));
  await press(WITH_REASON);
  fireEvent.change(field(), { target: { value: "discarded" } });
  await key({ key: "Escape" });
  await press(WITH_REASON);
  expect(field().value).toBe("");

  fireEvent.change(field(), { target: { value: " too risky " } });
  // None of these five keys may send or discard: a new line, three events from an input method
  // that is still composing (229 is the key code browsers report then), and a held key.
  await key({ key: "Enter", shiftKey: true });
  await key({ key: "Enter", isComposing: true });
  await key({ key: "Escape", isComposing: true });
  await key({ key: "Enter", keyCode: 229 });
  await key({ key: "Enter", repeat: true });
  expect(footer.denyPermission).not.toHaveBeenCalled();
  await key({ key: "Enter" });
  // The first Enter failed without a status, so the request is now blocked and this one sends
  // nothing.
  await key({ key: "Enter" });
  expect(footer.denyPermission).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ decision: "abort", reason: "too risky" }),
  );
  // The field keeps the draft with its blanks; only the sent copy was trimmed.
  expect(field().value).toBe(" too risky ");
});

// Timers hold at most 2^31 - 1 ms, so this lifetime takes two. After the first, 2^31 + 5000 -
// (2^31 - 1) = 5001 ms remain: the request is still open after 5000 more and gone after the last
// one.
test("a request disappears when it expires, also beyond the longest timer delay", () => {
  const lifetime = 2 ** 31 + 5000;
  const shownAt = Date.now();
  const footer = open({
    permission: { id: "r1", status: "pending", expiresAt: Date.now() + lifetime },
  });
  // A longer delay would fire at once, over and over.
  act(() => void vi.advanceTimersToNextTimer());
  expect(Date.now() - shownAt).toBe(2 ** 31 - 1);
  act(() => vi.advanceTimersByTime(5000));
  expect(enabled()).toContain("Yes");
  act(() => vi.advanceTimersByTime(1));
  expect(footer.text()).toBe("");
});
