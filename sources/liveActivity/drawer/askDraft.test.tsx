/*
 * Follows the text of an Ask from staging through editing and sending to its removal, with a test
 * host and a fake clock. Text enters through the routing functions or a quick Ask, the hook shows
 * it to a composer, and captureAccepted settles it after a send. The draft and the drawer's height
 * outlive a single test, so both are reset before each one.
 */
import { act, renderHook } from "@testing-library/react";
import { setTestHost, type TestHost } from "@zanvo/zoda/host/testing/testHost";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { openZanvoLiveLink } from "../pipeline/liveLinks";
import { offerQuickAsk, registerZanvoLiveQuickAsk } from "../pipeline/liveQuickAsk";
import { getMobileDrawerAskDraft } from "./askDraftSlot";
import {
  isMobileDrawerAskShare,
  openMobileDrawerAsk,
  openOwnedMobileDrawerAsk,
  resetMobileDrawerAskTrackingForTests,
  routeZanvoLiveQuickAsk,
  stageMobileDrawerAskDraft,
  watchMobileDrawerAskForPendingText,
} from "./askRouting";
import {
  closeMobileDrawerSheet,
  mobileDrawerSheetStore,
  openMobileDrawerSheetFromLink,
} from "./drawerSheetStore";
import { useMobileDrawerAskDraft } from "./useAskDraft";

// The rest of the module stays real. The opener records its calls and then rejects, so a quick Ask
// has to count as taken even when opening the link fails.
vi.mock(import("../pipeline/liveLinks"), async (original) => ({
  ...(await original()),
  openZanvoLiveLink: vi.fn(async () => Promise.reject(new Error("No opener."))),
}));

let host: TestHost;
/**
 * Looks the draft up anew on each call, and gives undefined when the host has none.
 */
const draftText = () => getMobileDrawerAskDraft(host)?.getSnapshot().text;
const drawerHeight = () => mobileDrawerSheetStore.getState().height;
const renderDraft = (active = true) =>
  renderHook(() => useMobileDrawerAskDraft(host, active)).result;

beforeEach(() => {
  vi.useFakeTimers();
  host = setTestHost();
  closeMobileDrawerSheet();
  resetMobileDrawerAskTrackingForTests();
});
afterEach(() => vi.useRealTimers());

test("a repeat within five seconds adds no text, but its completion still runs", () => {
  // The first completion rejects, which must not keep the second from running.
  const completions = [
    vi.fn(async () => Promise.reject(new Error("Ignored."))),
    vi.fn(async () => {}),
  ];
  // The null character and the outer blanks are dropped, so both calls stage "Why?" and the second
  // counts as a repeat.
  for (const completion of completions) stageMobileDrawerAskDraft(" Why\0? ", completion);
  expect(draftText()).toBe("Why?");
  // At exactly five seconds the same text is no longer a repeat and is added behind an empty line.
  vi.advanceTimersByTime(5000);
  stageMobileDrawerAskDraft("Why?");
  expect(draftText()).toBe("Why?\n\nWhy?");

  // The captured function settles its send once: the second call runs no completion again.
  const accept = getMobileDrawerAskDraft(host)?.captureAccepted();
  accept?.();
  accept?.();
  for (const completion of completions) expect(completion).toHaveBeenCalledOnce();
  expect(draftText()).toBe("");
});

test("text typed during a send is kept, and deleted text completes nothing", () => {
  const [deleted, sent] = [vi.fn(async () => {}), vi.fn(async () => {})];
  stageMobileDrawerAskDraft("deleted", deleted);
  const view = renderDraft();
  // Emptying the text also drops the completion staged with it, so a later send cannot report the
  // deleted text as sent.
  act(() => view.current.setText(""));
  act(() => void stageMobileDrawerAskDraft("sent", sent));
  // Holds the view of this render, as `view.current` is replaced by the next one.
  const sending = view.current;
  const accept = sending.captureAccepted();
  act(() => sending.setText((text) => `${text} and more`));
  expect(sending.isCurrent()).toBe(false);
  // The text has changed since the capture, so accepting runs the completion but removes nothing.
  act(accept);
  expect(view.current.text).toBe("sent and more");
  expect([deleted.mock.calls.length, sent.mock.calls.length]).toEqual([0, 1]);
});

test("an inactive composer cannot edit the draft", () => {
  stageMobileDrawerAskDraft("kept");
  const view = renderDraft(false);
  // Neither setting text nor accepting a send takes effect through an inactive view, which still
  // shows the draft with the reason for the lock.
  view.current.setText("changed");
  view.current.captureAccepted()();
  expect(view.current).toMatchObject({
    text: "kept",
    lockedReason: "Open the current drawer to review this draft.",
  });
});

test.each([
  ["the default host", () => void setTestHost({ accountId: "account-2" })],
  ["the account epoch", () => host.store.getSnapshot().clearAccountData()],
])("the draft is gone when %s changes", (_what, change) => {
  stageMobileDrawerAskDraft("secret");
  // Held on to because the lookup may answer differently after the change; the old object itself
  // must be emptied too.
  const earlierDraft = getMobileDrawerAskDraft(host);
  const view = renderDraft();
  act(change);
  expect(earlierDraft?.getSnapshot().text).toBe("");
  expect(view.current).toMatchObject({ text: "", lockedReason: "Sign in to review an Ask draft." });
  // Either no draft or an empty one will do here.
  expect(draftText() ?? "").toBe("");
});

test("another host gets no draft and leaves the current one alone", () => {
  // The copy has the same fields but is another object, so equal contents do not make it the
  // current host.
  expect(getMobileDrawerAskDraft({ ...host })).toBeNull();
  stageMobileDrawerAskDraft("mine");
  expect(getMobileDrawerAskDraft({ ...host })).toBeNull();
  expect(draftText()).toBe("mine");
});

test("the drawer opens even when nothing was staged, but not for an earlier owner", () => {
  // The owner is checked first: the error leaves the drawer closed and stages nothing.
  expect(() => openOwnedMobileDrawerAsk({ isCurrent: () => false }, "Hi")).toThrow(
    "earlier drawer",
  );
  expect([drawerHeight(), draftText()]).toEqual(["closed", ""]);
  // Nothing remains of this text once it is cleaned, so the result is false, yet the drawer still
  // opens to its peek height.
  expect(openMobileDrawerAsk("\0 ")).toBe(false);
  expect(drawerHeight()).toBe("peek");
});

test("a quick Ask that does not fit waits for the next Ask opening", async () => {
  // Both calls return their own removal, which runs at the end so that no later test meets these
  // listeners.
  onTestFinished(registerZanvoLiveQuickAsk(routeZanvoLiveQuickAsk));
  onTestFinished(watchMobileDrawerAskForPendingText());
  expect(await offerQuickAsk("first")).toBe("taken");
  expect(openZanvoLiveLink).toHaveBeenCalledExactlyOnceWith("zanvocode://drawer?ask=1");

  // With 131,070 characters in the draft, "second" and the empty line before it no longer fit, so
  // the offer stays pending instead of being cut.
  getMobileDrawerAskDraft(host)?.setText("x".repeat(131_070));
  expect(await offerQuickAsk("second")).toBe("pending");
  getMobileDrawerAskDraft(host)?.setText("");
  // Opening the drawer for an Ask is what delivers the waiting text, now that there is room.
  openMobileDrawerSheetFromLink("zanvocode://drawer?ask=1");
  expect(draftText()).toBe("second");
});

// Without `fromAsk`, the times decide: created after 8 seconds and judged after 20 passes, but 11
// or 40 is too late. `fromAsk` overrides them either way, and a share with files is refused even
// then.
test.each([
  [{}, 8, 20, true],
  [{}, 11, 20, false],
  [{}, 8, 40, false],
  [{ fromAsk: true }, 60, 60, true],
  [{ fromAsk: false }, 1, 1, false],
  [{ fromAsk: true, files: ["photo"] }, 1, 1, false],
])(
  "a share %j created %i s and judged %i s after an Ask opening: %s",
  (fields, created, judged, expected) => {
    // Even an empty Ask counts as the opening from which the seconds are measured.
    openMobileDrawerAsk("");
    const after = (seconds: number) => Date.now() + seconds * 1000;
    // The fields of the case come last, so they can replace the empty list of files.
    const share = { text: "Hi", files: [], createdAt: after(created), ...fields };
    expect(isMobileDrawerAskShare(share, after(judged))).toBe(expected);
  },
);
