/*
 * Types into both places where a session takes text, the message field and the reason for a
 * denial, then deletes the session from the store and reads what the screen still shows.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { buildStoreMessages } from "@zanvo/zoda/projection/messages/storeMessages";
import { gateStart, transcript } from "@zanvo/zoda/projection/testing/transcriptRows";
import { press } from "@zanvo/zoda/testing/press";
import { expect, test } from "vitest";
import { createComposerHarness } from "../composer/testing/composerHarness";
import { SessionScreen } from "./sessionScreen";

const write = (name: string, value: string) =>
  fireEvent.change(screen.getByRole("textbox", { name }), { target: { value } });

test("what one was writing can be copied when another window deletes the session", async () => {
  const { host, showMessages } = createComposerHarness();
  // The pending request brings the button pressed below, and with it the second text field.
  const request = gateStart("zoda:bash:1", "znv_bash", { command: "ls" });
  showMessages(buildStoreMessages(transcript(request)).messages);
  const removal = { archive() {}, restore() {}, askToDelete() {} };
  const { container } = render(
    <ZanvoZodaHostProvider host={host}>
      <SessionScreen sessionId="session-1" start={undefined} isOnlyPane={false} removal={removal} />
    </ZanvoZodaHostProvider>,
  );
  write("Message", "And then?");
  await press("No, tell the agent…");
  write("Reason for denying this request", "Use the small data set");

  // Deleting in the store itself leaves the screen's own removal callbacks, which are empty here,
  // out of play.
  act(() => host.store.getSnapshot().deleteSession("session-1"));
  expect(container.textContent).toContain("This session is not available");
  // `textContent` puts no space between heading and text, and `\s+` matches the blank line between
  // the two texts.
  expect(container.textContent).toMatch(
    /What you had not sent yet:And then\?\s+Use the small data set$/,
  );
});
