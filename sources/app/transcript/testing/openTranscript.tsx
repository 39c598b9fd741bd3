/*
 * Sets up a rendered transcript on a test host and returns handles to fill it, read it and mount
 * it again. The host and its store outlive a remount, so messages applied earlier are still there
 * after reopening.
 */
import { act, render, screen } from "@testing-library/react";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { buildStoreMessages } from "@zanvo/zoda/projection/messages/storeMessages";
import { transcript } from "@zanvo/zoda/projection/testing/transcriptRows";
import { aimAt } from "@zanvo/zoda/testing/aimAt";
import { vi } from "vitest";
import { SessionTranscript } from "../sessionTranscript";

/** Shows the transcript of session "s1", which is empty until `show` is called. */
export function openTranscript(sessions: ZanvoZodaHost["sessions"] = {}) {
  const host = setTestHost({ sessions });
  const onForked = vi.fn();
  const renderTranscript = () =>
    render(
      <ZanvoZodaHostProvider host={host}>
        <SessionTranscript sessionId="s1" onForked={onForked} />
      </ZanvoZodaHostProvider>,
    );
  // Reassigned by reopen, so that a second reopen unmounts the current tree and text reads from
  // it.
  let { container, unmount } = renderTranscript();
  const store = host.store.getSnapshot();
  return {
    host,
    store,
    container,
    onForked,
    text: () => container.textContent,
    // Applied within act, so React has rendered the new rows before the call returns.
    show: (...records: unknown[]) =>
      act(() =>
        store.applySessionMessages("s1", buildStoreMessages(transcript(...records)).messages),
      ),
    reopen(): void {
      unmount();
      ({ container, unmount } = renderTranscript());
    },
  };
}

export async function press(name: string | RegExp, index = 0): Promise<void> {
  // The index picks among buttons of the same name: with two matches, 1 is the second and 2 throws
  // below.
  const button = screen.getAllByRole("button", { name })[index];
  if (!button) throw new Error(`There is no such button: ${name} ${index}`);
  await aimAt(button);
  // The async form of act also lets promise callbacks started by the click settle before the test
  // goes on.
  await act(async () => button.click());
}
