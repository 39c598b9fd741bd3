import { currentAccountKey } from "@zanvo/zoda/host/readOwnerScope";
import { createSharedOperations } from "@zanvo/zoda/lib/concurrency";
import { loadNotificationService } from "@zanvo/zoda/platform/notifications";
import { isGranted } from "../native/phoneBackend";
import { registerDevicePushToken } from "./devicesApi";

/** By owner and token. The phone's start-up registers twice at once: with and without the prompt. */
const registrations = createSharedOperations<string, void>();
let registeredKey: string | null = null;

/** Registers again when the account or the token has changed. Never rejects. */
export async function registerNativePushTokenIfAvailable({
  requestPermission = true,
}: {
  readonly requestPermission?: boolean;
} = {}): Promise<void> {
  try {
    const service = await loadNotificationService();
    const permitted =
      isGranted(await service.getPermission()) ||
      (requestPermission && isGranted(await service.requestPermission()));
    const token = permitted && (await service.pushToken());
    if (!token || typeof token !== "string") return;

    const key = `${currentAccountKey()}:${token}`;
    if (key === registeredKey) return;
    await registrations.run(key, () => registerDevicePushToken(token, "fcm"));
    registeredKey = key;
  } catch {
    // This device has no push service, or the server is unreachable. The next call tries again.
  }
}
