/*
 * Checks how a Run here intent passes from its preparation through the link to a listener, and
 * which steps also write it to the pending launch record. Both the in-memory intent and the stored
 * record are reset before each test.
 */
import { beforeEach, expect, test } from "vitest";
import {
  clearPendingMobileUiLaunch,
  readPendingMobileUiLaunch,
  readPendingMobileUiRunHereIntent,
} from "./pendingMobileUiLaunch";
import {
  consumePendingRunHereIntent,
  consumePendingRunHereIntentKind,
  hasPendingRunHereIntent,
  onPendingRunHereIntent,
  preparePendingRunHereIntent,
  rememberPendingRunHereIntent,
  restorePendingRunHereIntent,
} from "./pendingRunHereIntent";

beforeEach(async () => {
  consumePendingRunHereIntent();
  // Waits behind writes that an earlier test started without awaiting, so none of them can land in
  // this test.
  await clearPendingMobileUiLaunch();
});

test("the link picks up the prepared intent and persists it across the reload", async () => {
  const received: unknown[] = [];
  const stopListening = onPendingRunHereIntent(() =>
    received.push(consumePendingRunHereIntentKind()),
  );
  preparePendingRunHereIntent("create-local-account");
  expect(received).toEqual([]);
  rememberPendingRunHereIntent();
  rememberPendingRunHereIntent();
  // The listener consumed the prepared intent on the first link, so the second link falls back to
  // the default.
  expect(received).toEqual(["create-local-account", "open-local-profile"]);
  expect(hasPendingRunHereIntent()).toBe(false);
  stopListening();

  // Prepared again because the second link persisted the default intent over the first.
  preparePendingRunHereIntent("create-local-account");
  rememberPendingRunHereIntent();
  expect(received).toHaveLength(2);
  expect(await readPendingMobileUiLaunch()).toBe("run-here");
  expect(await readPendingMobileUiRunHereIntent()).toBe("create-local-account");
});

test("a restored intent does not replace a pending one and is not persisted", async () => {
  restorePendingRunHereIntent("create-local-account");
  restorePendingRunHereIntent();
  expect(consumePendingRunHereIntentKind()).toBe("create-local-account");
  expect(consumePendingRunHereIntent()).toBe(false);
  expect(await readPendingMobileUiLaunch()).toBeNull();
});
