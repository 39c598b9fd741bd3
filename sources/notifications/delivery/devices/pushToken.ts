import { loadNotificationService } from "@zanvo/zoda/platform/notifications";
import { currentLiveOwnerKey } from "../../live/liveOwner";
import { isGranted } from "../native/phoneBackend";
import { registerDevicePushToken } from "./devicesApi";

let registered: { readonly owner: string; readonly token: string } | null = null;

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

    const owner = currentLiveOwnerKey();
    if (registered?.owner === owner && registered.token === token) return;
    await registerDevicePushToken(token, "fcm");
    registered = { owner, token };
  } catch {
    // This device has no push service, or the server is unreachable. The next call tries again.
  }
}
