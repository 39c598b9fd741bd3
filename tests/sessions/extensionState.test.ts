/*
 * Boots a standalone host for a new account on a local platform and expects its extension state to
 * load as empty; refreshExtensionState takes no host, so the boot has to come first.
 */
import { bootstrapStandaloneZanvoZodaHost } from "@zanvo/zoda/codeHost/hostBootstrap";
import { refreshExtensionState } from "@zanvo/zoda/extensions/state/extensionStore";
import { expect, onTestFinished, test } from "vitest";
import { startTestPlatform } from "../../dev/platform/testing/testPlatform";

test("the extension state loads from the local platform", async () => {
  const platform = await startTestPlatform();
  onTestFinished(() => platform.close());
  const { accountId, serverUrl, accessToken } = await platform.createAccount();
  const ui = { accountSession: { accountId, serverUrl } };
  // The host boots while this argument is evaluated, and only its dispose waits for the end of the
  // test.
  onTestFinished(bootstrapStandaloneZanvoZodaHost({ serverUrl, accessToken, ui }).dispose);

  expect(await refreshExtensionState()).toEqual({
    version: 1,
    catalog: [],
    extensions: {},
    loaded: true,
  });
});
