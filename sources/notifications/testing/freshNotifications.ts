import {
  setTestHost,
  type TestHost,
  type TestHostOptions,
} from "@zanvo/zoda/host/testing/testHost";
import { resetMemoryNotifications } from "@zanvo/zoda/platform/notifications/index.memory";
import { setNotificationCenterScope } from "../delivery/inAppNotifications";
import { clearAllLiveSessionNotifications } from "../live/liveSessionNotifications";
import { setZanvoLiveSummaryActive } from "../live/liveSummaryState";
import { setAppActive } from "./appState";

/** Shaped like a vendor's access token. */
export const SECRET = `ghp_${"a1B2c3D4e5F6".repeat(3)}`;

let accounts = 0;

/** Signs in an account that no earlier test used, with the app in front and an empty shade. */
export async function openFreshAccount(options: TestHostOptions = {}): Promise<TestHost> {
  accounts += 1;
  const accountId = `account-${accounts}`;
  await clearAllLiveSessionNotifications();
  resetMemoryNotifications();
  setAppActive(true);
  setZanvoLiveSummaryActive(false);
  setNotificationCenterScope({ accountId, runtimeEpoch: 0 });
  return setTestHost({ accountId, ...options });
}
