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
  await clearPendingMobileUiLaunch();
});

test("the link finds the intent that was prepared for it, and keeps it across the reload", async () => {
  const heard: unknown[] = [];
  const stopListening = onPendingRunHereIntent(() => heard.push(consumePendingRunHereIntentKind()));
  preparePendingRunHereIntent("create-local-account");
  expect(heard).toEqual([]);
  rememberPendingRunHereIntent();
  rememberPendingRunHereIntent();
  expect(heard).toEqual(["create-local-account", "open-local-profile"]);
  expect(hasPendingRunHereIntent()).toBe(false);
  stopListening();

  preparePendingRunHereIntent("create-local-account");
  rememberPendingRunHereIntent();
  expect(heard).toHaveLength(2);
  expect(await readPendingMobileUiLaunch()).toBe("run-here");
  expect(await readPendingMobileUiRunHereIntent()).toBe("create-local-account");
});

test("a restored intent replaces none and is stored by nobody", async () => {
  restorePendingRunHereIntent("create-local-account");
  restorePendingRunHereIntent();
  expect(consumePendingRunHereIntentKind()).toBe("create-local-account");
  expect(consumePendingRunHereIntent()).toBe(false);
  expect(await readPendingMobileUiLaunch()).toBeNull();
});
