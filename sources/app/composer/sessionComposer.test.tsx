/*
 * Drives the real `SessionComposer` over a scripted host and checks above all that a text is
 * neither lost nor sent twice. Most tests mount the screen with `open`, type and press through the
 * helpers, and hold a request open with `deferred` in order to act in the middle of a send. Drafts
 * outlive the screen through storage and through the drafts that `openDraft` keeps during a send,
 * so a second `open` in one test plays the user who returns. The later tests cover the queue,
 * stopping the agent and the pickers.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import {
  measureViews,
  messageInput,
  pressKey,
  typeMessage,
} from "@zanvo/zoda/agentChat/composer/testing/composerScreen";
import { draftScopeName } from "@zanvo/zoda/drafts/draftStorage";
import { SharedDraft } from "@zanvo/zoda/drafts/sharedDraft";
import { saveSharedDraftsNow } from "@zanvo/zoda/drafts/sharedDraftKeeper";
import { forgetAccountDrafts, openDraftChannel } from "@zanvo/zoda/drafts/windowDraftMemory";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import type { ZanvoZodaHostSessions } from "@zanvo/zoda/host/hostTypes";
import { createListeners } from "@zanvo/zoda/lib/store";
import type { QueuedMessage, QueuedMessagesListener } from "@zanvo/zoda/records/outgoingMessage";
import { mergeSession, mergeWorkspace } from "@zanvo/zoda/store/mergeRules";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { press } from "@zanvo/zoda/testing/press";
import {
  defaultZodaRunDefaults,
  saveZodaGlobalDefaults,
} from "@zanvo/zoda/zodaSessions/defaults/runDefaults";
import { Profiler, type ReactNode, StrictMode } from "react";
import { Text, TextInput, View } from "react-native";
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { ComposerHosts } from "./composerHosts";
import { OpenDraft, sessionDraft } from "./openDraft";
import { SessionComposer } from "./sessionComposer";
import { createComposerHarness } from "./testing/composerHarness";

/**
 * Mounts the composer beside a transcript whose renders are counted. In development, `StrictMode`
 * runs the effects of a mount twice, so subscriptions and retained drafts must undo themselves
 * properly. The harness's own members are handed on along with `unmount`.
 */
async function open(options?: Parameters<typeof createComposerHarness>[0]) {
  measureViews();
  const harness = createComposerHarness(options);
  const onTranscriptRender = vi.fn();
  const transcript = (
    <Profiler id="transcript" onRender={onTranscriptRender}>
      <Text>Transcript</Text>
    </Profiler>
  );
  const { unmount } = await act(async () =>
    render(harness.screen(transcript), { wrapper: StrictMode }),
  );
  return { ...harness, unmount, onTranscriptRender };
}

/**
 * Leaves the composition open, as an input method does between two keys. A test that wants it to
 * end has to fire `compositionEnd` itself.
 */
async function compose(text: string): Promise<void> {
  fireEvent.compositionUpdate(messageInput());
  await typeMessage(text);
}

// Most tests use the same account and session, so a draft left in storage would turn up in the
// next test's composer.
beforeEach(() => localStorage.clear());

test("a draft comes back for its own account only, and typing renders nothing else", async () => {
  const first = await open({ accountId: "ada" });
  // Mounting has rendered the transcript already; only renders caused by typing should count.
  first.onTranscriptRender.mockClear();
  // The last text ends in an unfinished mention, so opening the suggestions is covered by the same
  // check.
  for (const text of ["u", "unsent", "unsent @gr"]) await typeMessage(text);
  await screen.findByTestId("native-autocomplete-popup");
  expect(first.onTranscriptRender).not.toHaveBeenCalled();
  first.unmount();

  const other = await open({ accountId: "bob" });
  expect(messageInput().value).toBe("");
  other.unmount();
  await open({ accountId: "ada" });
  expect(messageInput().value).toBe("unsent @gr");
});

test("without a page's storage, as on a phone, a draft still comes back", async () => {
  // The getter itself throws, as it does in a browser that denies storage. The draft then has to
  // live in the window's memory, which `localStorage.clear` does not reach, hence an account that
  // no other test uses.
  const storage = vi.spyOn(window, "localStorage", "get").mockImplementation(() => {
    throw new Error("Access is denied.");
  });
  onTestFinished(() => storage.mockRestore());
  const { unmount } = await open({ accountId: "eve" });
  await typeMessage("unsent");
  unmount();
  await open({ accountId: "eve" });
  expect(messageInput().value).toBe("unsent");
});

test("the composer says while the session's computer is offline", async () => {
  const { host, updateSession } = await open();
  const reportMachine = (active: boolean) =>
    act(async () => host.store.getSnapshot().applyMachines([{ id: "m1", active }]));
  await reportMachine(true);
  // The notice finds its computer through the session's target, so until this update there is
  // nothing it could report on.
  await act(async () =>
    updateSession({
      executionEnvironmentId: "e1",
      executionTarget: { kind: "registered-machine", machineId: "m1" },
    }),
  );
  const notice = /^The paired execution host for Laptop is offline/;
  expect(screen.queryByText(notice)).toBeNull();
  await reportMachine(false);
  await screen.findByText(notice);
  await reportMachine(true);
  expect(screen.queryByText(notice)).toBeNull();
});

test("pasted code keeps its indentation, and its retry the id under which it was first sent", async () => {
  const sendMessage = vi.fn<ZanvoZodaHostSessions["sendMessage"]>();
  // Only the first call rejects. Later ones return undefined, which counts as a success when it is
  // awaited.
  sendMessage.mockRejectedValueOnce(new TypeError("Failed to fetch"));
  await open({ sessions: { sendMessage } });
  await typeMessage("\n  shop:\n    port: 3000\n");
  for (let count = 0; count < 2; count += 1) await press("Send message");
  const [failed, retried] = sendMessage.mock.calls;
  // The blank lines around the text are dropped, but the two spaces before "shop" belong to the
  // code and stay.
  expect(failed?.[1]).toBe("  shop:\n    port: 3000");
  // Equal calls mean an equal local id too, by which the retry can be recognised as the same
  // message.
  expect([retried, messageInput().value]).toEqual([failed, ""]);
});

test("a failed send keeps the text and says so; its retry has the same id", async () => {
  const sendMessage = vi.fn<ZanvoZodaHostSessions["sendMessage"]>();
  sendMessage.mockRejectedValueOnce(new Error("The server is busy."));
  await open({ sessions: { sendMessage } });
  await typeMessage("hello ");
  await press("Send message");
  expect(screen.getByRole("alert").textContent).toContain(
    "Your message was not sent. The server is busy.",
  );
  // The draft keeps even its trailing space, since a failure leaves the text as the user wrote it.
  expect(messageInput().value).toBe("hello ");

  await press("Send message");
  expect([messageInput().value, screen.queryByRole("alert")]).toEqual(["", null]);
  await typeMessage("hello");
  await press("Send message");
  // Three calls are compared: the failed one, its retry, and the same word typed again after the
  // success. The success ended the first message, so the third call needs an id of its own.
  const [failed, retried, repeated] = sendMessage.mock.calls;
  expect(retried).toEqual(failed);
  expect(repeated?.[2]?.localId).not.toBe(failed?.[2]?.localId);
});

// Without edits, the stored attempt still matches the text and lends its id to the resend.
// Emptying the field gives that attempt up, so "hello" typed again gets a second id.
test.each([
  { between: [], ids: 1 },
  { between: ["", "hello"], ids: 2 },
])(
  "a resend in a new composer, after edits $between, uses $ids id(s)",
  async ({ between, ids }) => {
    const sendMessage = vi.fn<ZanvoZodaHostSessions["sendMessage"]>();
    sendMessage.mockRejectedValueOnce(new TypeError("Failed to fetch"));
    const { unmount } = await open({ sessions: { sendMessage } });
    await typeMessage("hello");
    await press("Send message");
    unmount();

    // The first composer's draft was retired with it, so the earlier id can only come from storage
    // here.
    await open({ sessions: { sendMessage } });
    for (const text of between) await typeMessage(text);
    await press("Send message");
    expect(new Set(sendMessage.mock.calls.map(([, , options]) => options?.localId)).size).toBe(ids);
    // A successful send clears both the draft and the record of the unconfirmed attempt.
    expect([messageInput().value, localStorage.length]).toEqual(["", 0]);
  },
);

test("removing an account leaves nothing of its unconfirmed message in storage", async () => {
  const sendMessage = () => Promise.reject(new TypeError("Failed to fetch"));
  await open({ accountId: "removed", sessions: { sendMessage } });
  await typeMessage("hello");
  await press("Send message");
  // The failed send has left the draft and its attempt in storage, and both contain the user's
  // words.
  forgetAccountDrafts("removed");
  expect(localStorage.length).toBe(0);
});

test("a draft that cannot be saved says so until a save succeeds", async () => {
  await open();
  const setItem = vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new DOMException("The storage is full.", "QuotaExceededError");
  });
  onTestFinished(() => setItem.mockRestore());
  await typeMessage("hello");
  expect(screen.queryByText(/could not be saved/)).not.toBeNull();
  setItem.mockRestore();
  // Saves at once rather than when the keeper would next do so. The notice follows the keeper's
  // save error, so it goes with the first save that works.
  act(() => void saveSharedDraftsNow());
  expect(screen.queryByText(/could not be saved/)).toBeNull();
});

test.each([
  ["takes the focus from the pane around it", "pane", false, "Message"],
  ["leaves the focus where the user has put it", "search", false, "search"],
  ["opens no touch keyboard", "pane", true, "pane"],
])("the composer %s", async (_, focused, isTouch, expected) => {
  // Every media query gets the same answer, so `true` also makes the pointer coarse, which stands
  // for a touch keyboard.
  vi.stubGlobal("matchMedia", () => ({ matches: isTouch, addEventListener() {} }));
  onTestFinished(() => void vi.unstubAllGlobals());
  measureViews();
  const { screen: composer, updateSession } = createComposerHarness();
  // A session that has a message is not new. A new one would take the focus even from the search
  // field.
  updateSession({ lastMessageAt: 1 });
  const pane = (content?: ReactNode) => (
    <View aria-label="pane" tabIndex={-1}>
      <TextInput aria-label="search" />
      {content}
    </View>
  );
  // The pane is rendered without the composer first, because the focus has to be somewhere before
  // the composer mounts and decides whether to take it.
  const { rerender } = render(pane());
  screen.getByLabelText(focused).focus();
  await act(async () => rerender(pane(composer())));
  expect(document.activeElement?.getAttribute("aria-label")).toBe(expected);
});

// The last two columns are the messages sent and whether the key's default action was prevented. A
// held Enter is swallowed without sending, while Shift+Enter and Enter under a touch keyboard are
// left to break the line.
test.each([
  ["Enter with a keyboard", {}, false, ["hello"], true],
  ["an Enter that is held down", { repeat: true }, false, [], true],
  ["Shift+Enter", { shiftKey: true }, false, [], false],
  ["Enter under a touch keyboard", {}, true, [], false],
])("%s sends %j", async (_, modifiers, isTouch, expected, isHandled) => {
  vi.stubGlobal("matchMedia", () => ({ matches: isTouch, addEventListener() {} }));
  onTestFinished(() => void vi.unstubAllGlobals());
  const { sent } = await open();
  await typeMessage("hello");
  // A key that sends must not break the line as well.
  expect(await pressKey("Enter", modifiers)).toBe(isHandled);
  expect(sent).toEqual(expected);
});

test("an Enter that was meant for a reply does not send it as a message", async () => {
  const { host, sent } = await open({ accountId: "replying" });
  // Only the timers are replaced, so promises still settle. It has to happen before `takeReply`,
  // whose timer would otherwise be a real one.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const account = host.ui?.accountSession ?? expect.unreachable();
  // The mounted composer retains its draft, so this returns that same object and the reply appears
  // in the field.
  act(() => sessionDraft(account, "session-1").takeReply("Not that"));
  // The early Enter counts as handled, so it neither sends the reply nor adds a line break to it.
  expect(await pressKey("Enter")).toBe(true);
  expect([sent, messageInput().value]).toEqual([[], "Not that"]);
  // Exactly the time for which `takeReply` ignores Enter.
  vi.advanceTimersByTime(500);
  await pressKey("Enter");
  expect(sent).toEqual(["Not that"]);
});

// A clipboard can hold a text and a picture of it together. The notice is due only when there is
// no text to paste.
test.each([
  ["a picture", "", true],
  ["a text with its picture", "text", false],
])("pasting %s says that it cannot be sent: %j, %j", async (_, text, isRefused) => {
  await open();
  const files = [new File([], "a.png", { type: "image/png" })];
  fireEvent.paste(messageInput(), { clipboardData: { files, getData: () => text } });
  expect(screen.queryByText("Pictures cannot be sent yet.") !== null).toBe(isRefused);
});

test("a file dropped on the page does not open in its place, and cannot be sent", async () => {
  await open();
  const files = [new File([], "a.txt", { type: "text/plain" })];
  const dataTransfer = { types: ["Files"], files };
  // `fireEvent` returns false when the default action was prevented. Both events need that, since
  // a browser would otherwise open the dropped file in place of the page. They are fired on the
  // body because the file may miss the composer.
  expect(fireEvent.dragOver(document.body, { dataTransfer })).toBe(false);
  expect(fireEvent.drop(document.body, { dataTransfer })).toBe(false);
  screen.getByText("Files cannot be sent yet.");
});

test("Enter sends nothing while a send is under way", async () => {
  const response = deferred();
  const sendMessage = vi.fn(() => response.promise);
  await open({ sessions: { sendMessage } });
  await typeMessage("once");
  for (let count = 0; count < 2; count += 1) await pressKey("Enter");
  expect(sendMessage).toHaveBeenCalledOnce();
  // Until it settles, a send retains its draft, which would then still be in use when the next
  // test opens the same session.
  await act(async () => response.resolve());
});

test("what is typed during a send follows its text, wherever the caret was", async () => {
  const response = deferred();
  await open({ sessions: { sendMessage: () => response.promise } });
  await typeMessage("first");
  // With the caret left at 2, further typing would land inside "first". The sent text can be taken
  // out afterwards only if it still stands unbroken at the beginning.
  messageInput().setSelectionRange(2, 2);
  await pressKey("Enter");
  expect(messageInput().selectionStart).toBe("first".length);
  await act(async () => response.resolve());
});

// In the second case the blank lines between the two texts go with the sent one, while the
// indentation before "second:" is part of the new text and stays.
test.each([
  ["first", " second", "second"],
  ["\n  first:\n    1", "\n\n  second:\n    2", "  second:\n    2"],
])(
  "a slow send removes only its own text, even after the user has left: %j",
  async (text, added, left) => {
    const response = deferred();
    const { unmount } = await open({ sessions: { sendMessage: () => response.promise } });
    await typeMessage(text);
    await press("Send message");
    await typeMessage(text + added);
    // The running send holds the draft on its own, so its text is still removed with no composer
    // on the screen.
    unmount();
    await act(async () => response.resolve());
    await open();
    expect(messageInput().value).toBe(left);
  },
);

test("a user who left during a send that failed is told on return", async () => {
  const response = deferred();
  const { screen: composer, unmount } = await open({
    sessions: { sendMessage: () => response.promise },
  });
  await typeMessage("first");
  await press("Send message");
  unmount();
  await act(async () => response.reject(new Error("Too many requests")));
  // Shows the same harness again, so the user returns to the host whose request failed and not to
  // a fresh one.
  await act(async () => render(composer()));
  expect([messageInput().value, screen.getByRole("alert").textContent]).toEqual([
    "first",
    expect.stringContaining("Your message was not sent."),
  ]);
});

test("a first message that failed is still reported after a look at another session", async () => {
  measureViews();
  const sendMessage = () => Promise.reject(new Error("Too many requests"));
  const { host, screen: composer } = createComposerHarness({ sessions: { sendMessage } });
  // A session that is still being started: it has no id, and its draft has no name and so begins
  // with one hold, which keeps any message from leaving.
  const start = {
    workspace: mergeWorkspace(null, { id: "w1", executionEnvironmentId: "e1" }),
    provisional: mergeSession(null, { id: "provisional" }),
    draft: new OpenDraft(),
    sessionId: null,
    failure: null,
  };
  const { unmount } = render(
    <ZanvoZodaHostProvider host={host}>
      <ComposerHosts ownerKey="provisional">
        <SessionComposer session={start.provisional} start={start} />
      </ComposerHosts>
    </ZanvoZodaHostProvider>,
  );
  await typeMessage("first");
  // Nothing is sent yet. The draft only remembers that the text is to go out once it is free.
  await pressKey("Enter");
  const account = { accountId: "account-1", serverUrl: "https://code.example" };
  // Gives the draft its name and ends the first hold, upon which the waiting text is sent and
  // rejected.
  await act(async () => start.draft.belongTo(account, "session-1"));
  unmount();
  await act(async () => render(composer()));
  expect(screen.getByRole("alert").textContent).toContain("Your message was not sent.");
});

test("the end of a slow send waits for the end of a composition", async () => {
  const response = deferred();
  const sendMessage = vi.fn((_id: string, _text: string) => response.promise);
  await open({ sessions: { sendMessage } });
  await typeMessage("first");
  await press("Send message");
  await compose("first하");
  // The next syllable begins with the key that ends this one.
  fireEvent.compositionEnd(messageInput());
  await compose("first하나");
  // Lets anything that the first `compositionEnd` has put off run now. The next syllable is
  // already being composed, so that must not pass for the end of the composition.
  await new Promise((resolve) => setTimeout(resolve));
  await act(async () => response.resolve());
  // The send has succeeded, but changing the field now would disturb the input method, so "first"
  // stays until the composition ends.
  expect(messageInput().value).toBe("first하나");
  fireEvent.compositionEnd(messageInput());
  // Submitting settles the postponed removal first, so what goes out is "하나" and not "first하나".
  await pressKey("Enter");
  expect(sendMessage.mock.calls.map(([, text]) => text)).toEqual(["first", "하나"]);
});

test("an edit in another window waits for the end of a composition", async () => {
  const { host } = await open();
  const otherWindow = openDraftChannel();
  onTestFinished(() => otherWindow?.close());
  const draft = new SharedDraft();
  // Plays the other window: it applies each change it hears to a copy of its own.
  const edits = vi.fn(({ data }) => draft.apply(data.change));
  if (otherWindow) otherWindow.onmessage = edits;
  const account = host.ui?.accountSession;
  if (!account) throw new Error("The host has no account.");
  const name = draftScopeName({ ...account, target: "session:session-1" });

  await compose("에");
  // Both sides must hold the same text before the other one edits it, so that "(에" amounts to
  // inserting one bracket.
  await vi.waitFor(() => expect(draft.text()).toBe("에"));
  const change = draft.type("(에");
  if (change) otherWindow?.postMessage({ type: "edit", name, change });
  // The reply to "hello" shows that the edit sent before it has been received as well. Without
  // that wait, the unchanged field would prove nothing.
  edits.mockClear();
  otherWindow?.postMessage({ type: "hello", name });
  await vi.waitFor(() => expect(edits).toHaveBeenCalled());
  expect(messageInput().value).toBe("에");
  await compose("에서");
  fireEvent.compositionEnd(messageInput());
  // Both edits survive: the bracket from the other window in front, and the syllable composed here
  // behind.
  await vi.waitFor(() => expect(messageInput().value).toBe("(에서"));
});

test("words that are typed anew after a failed send are a new message, not its retry", async () => {
  const sendMessage = vi.fn<ZanvoZodaHostSessions["sendMessage"]>();
  // `fetch` rejects with a `TypeError` when it gets no response, so the message may have arrived
  // all the same. The notice therefore says "may not have been sent", unlike the one for a server
  // that answered with a refusal.
  sendMessage.mockRejectedValueOnce(new TypeError("Failed to fetch"));
  await open({ sessions: { sendMessage } });
  await typeMessage("yes");
  await press("Send message");
  expect(screen.getByRole("alert").textContent).toContain(
    "Your message may not have been sent. The server cannot be reached.",
  );
  // Emptying the field in between is what makes the second "yes" a message of its own.
  for (const text of ["", "yes"]) await typeMessage(text);
  await press("Send message");
  expect(new Set(sendMessage.mock.calls.map(([, , options]) => options?.localId)).size).toBe(2);
});

describe("a message that arrived although its response was lost", () => {
  const queued = { id: "q", text: "hello", meta: {}, position: 1, version: 1 };
  const listeners = createListeners<[QueuedMessage[]]>();

  // Stops in the middle of a send, with "hello" on its way and " again" typed behind it. The
  // caller chooses when the response is lost by calling `lose`.
  async function loseResponse() {
    const response = deferred();
    const sendMessage = vi.fn<ZanvoZodaHostSessions["sendMessage"]>(() => response.promise);
    const subscribeQueuedMessages = (_id: string, listener: QueuedMessagesListener) =>
      listeners.subscribe(listener);
    const harness = await open({ sessions: { sendMessage, subscribeQueuedMessages } });
    await typeMessage("hello");
    await press("Send message");
    await typeMessage("hello again");
    const localId = sendMessage.mock.lastCall?.[2]?.localId ?? "";
    const lose = () => act(async () => response.reject(new TypeError("Failed to fetch")));
    return { ...harness, localId, lose };
  }

  const shown = () => [messageInput().value, screen.queryByRole("alert")];

  test.each(["before", "after"])(
    "leaves the draft when its row comes %s the failure",
    async (when) => {
      const { localId, lose, showMessages } = await loseResponse();
      if (when === "after") await lose();
      // The row carries the local id of the send, which proves that it arrived. If it comes first,
      // the later failure is swallowed; if it comes second, it takes back the alert. Either way
      // only "again" is left.
      act(() => showMessages([{ id: "m", seq: 1, createdAt: 1, kind: "user-text", localId }]));
      if (when === "before") await lose();
      expect(shown()).toEqual(["again", null]);
    },
  );

  test("leaves the draft when it stands in the queue", async () => {
    const { localId, lose } = await loseResponse();
    await lose();
    expect(screen.getByRole("alert").textContent).toContain("may not have been sent");
    // A queued message proves the arrival just as a row in the transcript does, by the same local
    // id.
    act(() => listeners.emit([{ ...queued, localId, createdAt: 1, updatedAt: 1 }]));
    expect(shown()).toEqual(["again", null]);
  });
});

test.each([
  ["goes out after it", "resolve", false, ["one", "two"], ""],
  ["goes out after it, even if the user has left", "resolve", true, ["one", "two"], ""],
  ["waits for the user if it fails", "reject", false, ["one"], "one two"],
] as const)("an Enter during a slow send %s", async (_, outcome, leaves, expected, left) => {
  const response = deferred();
  const sendMessage = vi.fn<ZanvoZodaHostSessions["sendMessage"]>(() => response.promise);
  const { unmount } = await open({ sessions: { sendMessage } });
  // The first Enter sends "one". The second finds that send still running and has to wait, with
  // "one two" in the field.
  for (const text of ["one", "one two"]) {
    await typeMessage(text);
    fireEvent.keyDown(messageInput(), { key: "Enter" });
  }
  if (leaves) unmount();
  await act(async () => response[outcome](undefined));
  // After a success "one" is taken out, and the waiting Enter sends the remaining "two". A failure
  // cancels the waiting Enter, so the user decides what becomes of "one two".
  expect(sendMessage.mock.calls.map(([, text]) => text)).toEqual(expected);
  if (leaves) await open();
  expect(messageInput().value).toBe(left);
});

test("a failed send parts its text from what was typed meanwhile", async () => {
  const response = deferred();
  await open({ sessions: { sendMessage: () => response.promise } });
  await typeMessage("one");
  await press("Send message");
  await typeMessage("onetwo");
  await act(async () => response.reject(new TypeError("Failed to fetch")));
  // Without the line break the two messages would run together as "onetwo". Where a space already
  // follows the sent text, none is added.
  expect(messageInput().value).toBe("one\ntwo");
});

test("a slow send leaves a new text alone that only begins like the sent one", async () => {
  const response = deferred();
  await open({ sessions: { sendMessage: () => response.promise } });
  await typeMessage("no");
  await press("Send message");
  // At "n" the sent "no" is no longer in the field, so the draft gives up that attempt. Otherwise
  // the success would cut "now run the tests" down to "w run the tests".
  for (const text of ["n", "now run the tests"]) await typeMessage(text);
  await act(async () => response.resolve());
  expect(messageInput().value).toBe("now run the tests");
});

test("a user who returns during a send cannot send it again, and sees it leave", async () => {
  const response = deferred();
  const { unmount } = await open({ sessions: { sendMessage: () => response.promise } });
  await typeMessage("once");
  await press("Send message");
  unmount();
  // This `sent` belongs to the second harness, so it would list only what the returned user sent
  // again.
  const { sent } = await open();
  await press("Send message");
  await act(async () => response.resolve());
  expect([sent, messageInput().value]).toEqual([[], ""]);
});

test("no message leaves with the old permission mode while the new one is being set", async () => {
  const response = deferred();
  const { sent } = await open({ sessions: { setPermissionMode: () => response.promise } });
  await typeMessage("go");
  await press(/^Permission mode: Ask/);
  await screen.findByRole("radio", { name: "Read-only" });
  await press("Read-only", "radio");
  // The change of mode has not been answered yet, so a message leaving now could still run under
  // "Ask".
  await press("Send message");
  expect(sent).toEqual([]);
  await act(async () => response.resolve());
  await press("Send message");
  expect(sent).toEqual(["go"]);
});

test("during a turn a message steers or is queued, as preferred or the other way", async () => {
  const { sent, updateSession } = await open();
  const submit = async (text: string, button: string) => {
    await typeMessage(text);
    await press(button);
  };
  act(() => updateSession({ thinking: true }));
  await submit("steer", "Send message");
  await submit("later", "Queue instead");
  act(() => saveZodaGlobalDefaults({ ...defaultZodaRunDefaults(), messageSendMode: "queue" }));
  await submit("never", "Send message");
  // "steer" went straight into the turn. "later" was queued by its button, and "never" by the
  // changed preference, although it was sent with the ordinary button.
  expect([sent, screen.getAllByRole("listitem").length]).toEqual([["steer"], 2]);

  await press("Remove from queue: never");
  await press("Send now: later");
  expect([sent, screen.queryByRole("list")]).toEqual([["steer", "later"], null]);
});

test("a press on a queued message shows and hides all of it", async () => {
  const { updateSession } = await open();
  act(() => updateSession({ thinking: true }));
  const log = "  GET /orders\n  500 Internal Server Error\n\nWhy?";
  for (const text of [log, "Then deploy"]) {
    await typeMessage(text);
    await press("Queue instead");
  }
  const shown = () => screen.queryByRole("region", { name: "Queued message" })?.textContent;
  // The row's name is the message with each run of whitespace collapsed into one space, while the
  // opened region shows it unchanged.
  const toggle = "GET /orders 500 Internal Server Error Why?";
  await press(toggle);
  expect(shown()).toBe(log);
  // Opening one message closes the other, as there is a single open id for the whole queue.
  await press("Then deploy");
  expect(shown()).toBe("Then deploy");
  // The open text goes with its row, without a press that closes it.
  await press("Remove from queue: Then deploy");
  expect(shown()).toBeUndefined();
});

test("a queue that failed to load says so until a retry succeeds", async () => {
  // Rejects every call and not just one, since `StrictMode` makes the composer load its queue
  // twice on mounting.
  const listQueuedMessages = vi.fn().mockRejectedValue(new Error("The server is busy."));
  await open({ sessions: { listQueuedMessages } });
  screen.getByText("Queued messages could not be loaded.");
  // Forgets the calls made on mounting, so that exactly one is left to count for the retry.
  listQueuedMessages.mockClear().mockResolvedValue([]);
  await press("Try again");
  expect(listQueuedMessages).toHaveBeenCalledOnce();
  expect(screen.queryByText(/could not be loaded/)).toBeNull();
});

test("a send that hangs does not keep the user from stopping the agent", async () => {
  const response = deferred();
  const { session, updateSession } = await open({
    sessions: { sendMessage: () => response.promise },
  });
  act(() => updateSession({ thinking: true }));
  await typeMessage("not that file");
  await press("Send message");
  await typeMessage("");
  // The send is still unanswered at this point, so stopping must not wait for the draft to be
  // free.
  await press("Stop generating");
  expect(session()?.thinking).toBe(false);
  await act(async () => response.resolve());
});

test("the agent can be stopped while a draft is in the composer", async () => {
  const { session, updateSession } = await open();
  act(() => updateSession({ thinking: true }));
  await typeMessage("not that file");
  await press("Stop generating");
  expect([session()?.thinking, messageInput().value]).toEqual([false, "not that file"]);
});

test("stopping the agent opens no touch keyboard, and sending leaves it open", async () => {
  // Only the query for a coarse pointer matches, which is enough to count as a touch keyboard.
  vi.stubGlobal("matchMedia", (query: string) => ({ matches: query === "(pointer: coarse)" }));
  onTestFinished(() => void vi.unstubAllGlobals());
  const { updateSession } = await open();
  act(() => updateSession({ thinking: true }));
  await press("Stop generating");
  expect(document.activeElement).not.toBe(messageInput());
  await typeMessage("go on");
  await press("Send message");
  // Typing has opened the keyboard here, and it should stay for the next message. After the stop
  // above, the field had no focus to keep.
  expect(document.activeElement).toBe(messageInput());
});

test("a refused stop is reported, until the turn has ended all the same", async () => {
  const abortSession = () =>
    Promise.reject(new Error("The runtime did not accept the Stop request."));
  const { updateSession } = await open({ sessions: { abortSession } });
  act(() => updateSession({ turnInFlight: true }));
  await press("Stop generating");
  expect(screen.getByRole("alert").textContent).toContain("The agent was not stopped.");
  // The turn's end is what the user wanted from the stop, so the complaint about it has no more
  // point.
  act(() => updateSession({ turnInFlight: false }));
  expect(screen.queryByRole("alert")).toBeNull();
});

test("a stop that is known before its request fails is not reported as failed", async () => {
  const response = deferred();
  const { updateSession } = await open({ sessions: { abortSession: () => response.promise } });
  act(() => updateSession({ turnInFlight: true }));
  await press("Stop generating");
  // The reverse order of the test above: the turn is over before the request fails, so no alert
  // may appear even for a moment's failure.
  act(() => updateSession({ turnInFlight: false }));
  await act(async () => response.reject(new TypeError("Failed to fetch")));
  expect(screen.queryByRole("alert")).toBeNull();
});

test("the pickers write the session's settings, and a message carries the mode that is shown", async () => {
  const sendMessage = vi.fn<ZanvoZodaHostSessions["sendMessage"]>();
  const { session } = await open({ sessions: { sendMessage } });
  // Each pattern names the value shown before the choice, so waiting for the pill also checks the
  // setting from which the picker starts.
  for (const [pill, choice] of [
    [/^Reasoning effort: auto/, "High"],
    [/^Model: Scripted large/, "Scripted small"],
    [/^Permission mode: Ask/, "Plan"],
  ] as const) {
    await screen.findByRole("button", { name: pill });
    await press(pill);
    await screen.findByRole("radio", { name: choice });
    await press(choice, "radio");
  }
  // The effort chosen first survives the change of model. The permission mode is not part of this
  // record but travels with the message, as the last check shows.
  expect(session()?.metadata?.zodaConfig).toEqual({
    modelMode: "scripted-small",
    reasoningEffort: "high",
  });
  await typeMessage("go");
  await press("Send message");
  expect(sendMessage.mock.lastCall?.[2]?.meta).toEqual({ permissionMode: "plan" });
});
