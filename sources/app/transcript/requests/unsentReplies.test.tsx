/*
 * Checks where a half-written reply ends up once its request is settled, answered from here or
 * reloaded. Each test opens a transcript, presses the button that reveals the reply field and
 * types into it. Later calls of `show` pass the rows again with the settled state, which makes the
 * app look for replies to rescue. The result is read from the session's composer draft, or from
 * the field and session storage after a reload.
 */
import { act, cleanup, fireEvent, screen } from "@testing-library/react";
import { windowDraftMemory } from "@zanvo/zoda/drafts/windowDraftMemory";
import {
  gateAnswer,
  gateStart,
  toolEnd,
  toolStart,
  turnStart,
  userText,
} from "@zanvo/zoda/projection/testing/transcriptRows";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { expect, onTestFinished, test } from "vitest";
import { sessionDraft } from "../../composer/openDraft";
import { openTranscript, press } from "../testing/openTranscript";

const GATE = "zoda:bash:1";
const question = toolStart("q1", "znv_ask", {
  header: "Data",
  question: "Which data shall I use?",
  choices: ["All", "Some"].map((label) => ({ id: label, label, description: "For the tests." })),
  recommended_choice_id: "All",
  allow_custom_input: true,
});
const request = gateStart(GATE, "znv_bash", { command: "ls" });
/**
 * Carries no reason, so a typed reply cannot be recognised in it and counts as undelivered.
 */
const denied = gateAnswer(GATE, { result: "denied" });

/**
 * The tests share the draft of session "s1", so it is emptied first and retained until the test
 * ends.
 */
function open(denyPermission = async () => {}) {
  const view = openTranscript({ denyPermission });
  const account = view.host.ui?.accountSession ?? { accountId: "", serverUrl: "" };
  const draft = sessionDraft(account, "s1");
  onTestFinished(draft.retain());
  draft.text.set("");
  return { ...view, composed: draft.text };
}

/**
 * Finds a field only after the reply button was pressed, and throws if there is more than one.
 */
const write = (value: string) =>
  fireEvent.change(screen.getByRole("textbox"), { target: { value } });

test.each([
  ["request", "No, tell the agent…", request, [request, denied]],
  ["question", /own words/, question, [question, toolEnd("q1", { state: "answered" })]],
])(
  "a reply to a %s that another device settles goes behind the composer's text",
  async (...row) => {
    const [, button, asked, settled] = row;
    const { show, composed } = open();
    composed.set("And then?\n");
    show(turnStart(), asked);
    await press(button);
    write("Use the small");
    show(turnStart(), ...settled);
    expect(composed.getSnapshot()).toBe("And then?\nUse the small");
    // The further row triggers another rescue, which must not append the text twice.
    show(turnStart(), ...settled, userText("y"));
    expect(composed.getSnapshot()).toBe("And then?\nUse the small");
  },
);

// A resolved response drops the reply. A rejected one keeps it for the composer, unless the
// settled request's reason equals the text and so proves that it arrived.
test.each([
  ["arrives", denied, ""],
  ["is refused", denied, "Use the small"],
  ["loses its response", gateAnswer(GATE, { result: "denied", reason: "Use the small" }), ""],
])(
  "what is left in the composer when the answer with one's own reply %s",
  async (outcome, settled, kept) => {
    const response = deferred();
    const { show, composed } = open(() => response.promise);
    show(turnStart(), request);
    await press("No, tell the agent…");
    write("Use the small");
    await act(async () => void fireEvent.keyDown(screen.getByRole("textbox"), { key: "Enter" }));
    show(turnStart(), request, settled);
    // The response is still pending, so the rescue must leave the reply alone although the request
    // is already settled.
    expect(composed.getSnapshot()).toBe("");
    await act(async () =>
      outcome === "arrives" ? response.resolve() : response.reject(new Error("Already answered.")),
    );
    show(turnStart(), request, settled, userText("y"));
    expect(composed.getSnapshot()).toBe(kept);
  },
);

test("a reply that was begun is there again after a reload, until its account leaves", async () => {
  const { show } = open();
  show(turnStart(), request);
  await press("No, tell the agent…");
  write("Use the small");
  cleanup();
  // A reload loses all that the window itself keeps.
  const [key = ""] = Object.keys(sessionStorage);
  // With the window's copy gone, the reply can only come from session storage.
  windowDraftMemory.removeItem(key);
  open().show(turnStart(), request);
  expect(screen.getByRole<HTMLInputElement>("textbox").value).toBe("Use the small");
  windowDraftMemory.forget("account-1");
  expect(sessionStorage).toHaveLength(0);
});
