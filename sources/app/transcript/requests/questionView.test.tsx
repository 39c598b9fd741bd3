/*
 * Renders a transcript from made-up records and checks how a question from the agent is shown,
 * answered, given up and closed. Each test shows its records inside a started turn, presses
 * buttons found by role and name, and then reads either the mocked session calls or the text on
 * screen. Time stands still until a test moves it on, which matters because a choice pressed too
 * soon after its question appears is ignored.
 */
import { act, fireEvent, screen } from "@testing-library/react";
import type { ZanvoZodaHostSessions } from "@zanvo/zoda/host/hostTypes";
import {
  gateStart,
  toolEnd,
  toolStart,
  turnStart,
  userText,
} from "@zanvo/zoda/projection/testing/transcriptRows";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { requireAimedPresses } from "@zanvo/zoda/ui/controls/aimedPress";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { openTranscript } from "../testing/openTranscript";

requireAimedPresses();

// Only these two timers are faked. Promises still settle by themselves, so awaiting an async act
// works without moving the clock.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => void vi.useRealTimers());

const QUESTION = {
  header: "Format",
  question: "Which format do you want?",
  choices: [
    { id: "old", label: "The old one", description: "Nothing changes." },
    { id: "new", label: "A new one", description: "It is shorter." },
  ],
  recommended_choice_id: "old",
};
/**
 * The id given here comes back as the second argument of answerUserInput. The extra fields are
 * spread last and so replace those of the sample question.
 */
const ask = (id: string, fields: object = {}) =>
  toolStart(id, "znv_ask", { ...QUESTION, ...fields });

/**
 * Handlers passed in win over the default mock. A test that brings its own answerUserInput must
 * check that one, since the mock returned here is then never called.
 */
function open(sessions: Partial<ZanvoZodaHostSessions> = {}) {
  const answerUserInput = vi.fn<ZanvoZodaHostSessions["answerUserInput"]>(async () => {});
  const { show, ...view } = openTranscript({ answerUserInput, ...sessions });
  return {
    ...view,
    answerUserInput,
    show: (...records: unknown[]) => show(userText("x"), turnStart(), ...records),
  };
}

const pass = (milliseconds: number) => act(() => void vi.advanceTimersByTime(milliseconds));
/**
 * The async act lets the promises started by the click settle before the next line runs. A name
 * that matches no button, or several, throws.
 */
const press = (name: RegExp) => act(async () => screen.getByRole("button", { name }).click());

test("a choice is sent once, and the answer stands in place of the choices", async () => {
  const { answerUserInput, show, text } = open();
  show(ask("q1"));
  pass(500);
  const choice = screen.getByRole("button", { name: /A new one/ });
  // Both clicks share one act with no wait between them, so the second comes before the first
  // answer has been awaited.
  await act(async () => {
    choice.click();
    choice.click();
  });
  expect(answerUserInput.mock.calls).toEqual([
    ["s1", "q1", { state: "answered", choiceId: "new" }],
  ]);
  expect(text()).toContain("You answered: A new one");
  expect(text()).not.toContain("The old one");
});

test("a written answer is offered only where the agent takes one", async () => {
  const { answerUserInput, show } = open();
  show(ask("q1"));
  expect(screen.queryByRole("button", { name: /own words/ })).toBeNull();
  show(ask("q2", { allow_custom_input: true }));
  pass(500);
  await press(/own words/);
  const field = screen.getByRole("textbox", { name: "Your answer" });
  fireEvent.change(field, { target: { value: " Both " } });
  await act(async () => void fireEvent.keyDown(field, { key: "Enter" }));
  // The blanks around the typed text are gone: " Both " is sent as "Both".
  expect(answerUserInput.mock.calls).toEqual([["s1", "q2", { state: "answered", text: "Both" }]]);
});

test("the field for an answer comes into sight together with its buttons", async () => {
  const revealed: (string | null)[] = [];
  // This has to be a function and not an arrow, because it reads the element being scrolled from
  // its this value.
  Element.prototype.scrollIntoView = function () {
    revealed.push(this.textContent);
  };
  onTestFinished(() => void Reflect.deleteProperty(Element.prototype, "scrollIntoView"));
  open().show(ask("q1", { allow_custom_input: true }));
  await press(/own words/);
  // Exactly one scroll, of an element that also contains the send button. Scrolling to the field
  // alone would leave that text out.
  expect(revealed).toEqual([expect.stringContaining("Send answer")]);
});

test("a reply that was begun is there again when the transcript is, until it is sent", async () => {
  const { show, reopen } = open({ denyPermission: async () => {} });
  const fields = () => screen.queryAllByRole<HTMLTextAreaElement>("textbox");
  const begin = async (button: RegExp, value: string) => {
    await press(button);
    // The change goes to whatever has the focus, so this also relies on the press having moved it
    // into the new field.
    fireEvent.change(document.activeElement ?? document.body, { target: { value } });
  };
  show(ask("q1", { allow_custom_input: true }), gateStart("zoda:bash:1", "znv_bash"));
  pass(500);
  await begin(/own words/, "Half an answer");
  await begin(/tell the agent/, "Half a reason");
  reopen();
  expect(fields().map(({ value }) => value)).toEqual(["Half an answer", "Half a reason"]);
  // The drafts return, but reopening the transcript must not pull the focus into one of them.
  expect(document.activeElement).toBe(document.body);
  // The fields are collected once, before the first is sent, so the loop still reaches the second
  // when the first disappears.
  for (const field of fields())
    await act(async () => void fireEvent.keyDown(field, { key: "Enter" }));
  // Opening once more shows that sent drafts are forgotten and not merely hidden.
  reopen();
  expect(fields()).toEqual([]);
});

test("the focus of a reply that is given up stays with its request", async () => {
  const { show } = open();
  show(ask("q1", { allow_custom_input: true }));
  pass(500);
  await press(/own words/);
  const field = screen.getByRole("textbox", { name: "Your answer" });
  act(() => void fireEvent.keyDown(field, { key: "Escape" }));
  expect(document.activeElement).toBe(screen.getByRole("group", { name: "Question" }));
});

test("a press that was meant for one question does not answer the next", async () => {
  const { answerUserInput, show } = open();
  show(ask("q1"));
  pass(500);
  // The second question has the same choices, so the press that follows finds a button of the same
  // name. It comes 0 ms after the change and is dropped; the same press 500 ms later counts.
  show(toolEnd("q1", { state: "cancelled" }), ask("q2"));
  await press(/A new one/);
  expect(answerUserInput).not.toHaveBeenCalled();
  pass(500);
  await press(/A new one/);
  expect(answerUserInput).toHaveBeenCalledOnce();
});

test("an answer that fails says so, and can be given again", async () => {
  const late = deferred();
  // Every call returns the same promise, so the second attempt gets the rejected one again. The
  // test therefore counts calls and does not expect success.
  const answerUserInput = vi.fn(() => late.promise);
  const { show } = open({ answerUserInput });
  show(ask("q1"));
  pass(500);
  await press(/The old one/);
  await act(async () => late.reject(new Error("The agent is no longer waiting for that answer.")));
  expect(screen.getByRole("alert").textContent).toContain(
    "Your answer was not sent. The agent is no longer waiting for that answer.",
  );
  pass(500);
  await press(/The old one/);
  expect(answerUserInput).toHaveBeenCalledTimes(2);
});

// Here the result comes from the transcript as a JSON string, without any press. A choice is
// stored by its id and shown by its label: "old" becomes "The old one".
test.each([
  [{ state: "answered", choiceId: "old" }, "You answered: The old one"],
  [{ state: "answered", text: "Both" }, "You answered: Both"],
  [{ state: "timeout" }, "no longer waits"],
])("a question with the result %j shows %j and no choices", (result, expected) => {
  const { show, text } = open();
  show(ask("q1"), toolEnd("q1", JSON.stringify(result)));
  expect(text()).toContain(expected);
  expect(screen.queryByRole("button", { name: /A new one/ })).toBeNull();
});

test("a question spells out characters that would hide or reorder its text", () => {
  const { show, text } = open();
  // U+202E reverses the direction of the text after it, and U+200B has no width. Each label
  // becomes its id plus the first of them, so "new" must appear as "new<U+202E>".
  const choices = QUESTION.choices.map((choice) => ({ ...choice, label: `${choice.id}\u202E` }));
  show(ask("q1", { header: "a\u202Eb", question: "c\u200Bd", choices }));
  for (const shown of ["a<U+202E>b", "c<U+200B>d", "new<U+202E>"]) expect(text()).toContain(shown);
});
