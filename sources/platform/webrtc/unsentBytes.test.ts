/*
 * Tests the byte count on a bare channel, without a peer connection.
 */
import { expect, test } from "vitest";
import { countUnsentBytes } from "./unsentBytes";

/** Reports as the phone's library does: how much left since the previous report. */
class LibraryChannel extends EventTarget {
  bufferedAmountLowThreshold = 0;
  private reported = 0;
  get bufferedAmount(): number {
    return this.reported;
  }
  send(_message: unknown): void {}
  reportSent(bytes: number): void {
    this.reported = bytes;
    // The event fires only below the threshold, so a report of 400 reaches the counter only
    // because `countUnsentBytes` raised the threshold from 0 to infinity.
    if (bytes < this.bufferedAmountLowThreshold) this.dispatchEvent(new Event("bufferedamountlow"));
  }
}

test("bufferedAmount counts what was queued and has not been reported as sent", () => {
  const channel = new LibraryChannel();
  countUnsentBytes(channel);
  channel.send(new Uint8Array(1000));
  channel.send("é");
  expect(channel.bufferedAmount).toBe(1002);
  // Two equal reports must both be subtracted: 1002 - 400 - 400 = 202.
  channel.reportSent(400);
  channel.reportSent(400);
  expect(channel.bufferedAmount).toBe(202);
});
