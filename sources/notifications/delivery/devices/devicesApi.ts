/** The account's list of devices on the code server, and what this device reports about itself. */
import { asArray, asRecord, isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { pathSegment } from "@zanvo/zoda/lib/urlPath";
import { requestJson } from "@zanvo/zoda/server/requests";
import type { NotificationDeliveryTarget } from "../notificationPolicy";

/**
 * Only `id` is verified when a list is read. The other fields are whatever the server sent,
 * whatever their declared types say.
 */
export interface DeviceRecord extends UnknownRecord {
  readonly id: string;
  readonly label?: string | null;
  readonly product?: string;
}

export interface DeviceHeartbeat {
  readonly state: "foreground" | "background";
  /** The session that the app shows. */
  readonly sessionId?: string | null;
  readonly platform?: string;
  readonly deliveryTarget?: NotificationDeliveryTarget;
  readonly liveNotificationRunningEligible?: boolean;
  readonly liveNotificationAttentionEligible?: boolean;
  readonly liveSummaryPushCapable?: boolean;
  /** Asks the server to make this device's execution runtime ready. */
  readonly ensureRuntime?: boolean;
}

export interface DeviceHeartbeatResult {
  readonly ok: boolean;
  readonly runtimeReady: boolean;
}

/**
 * While this is set, `listDevices` makes no request. Renaming, revoking and the reports about this
 * device still go to the server.
 */
let fixture: readonly DeviceRecord[] | null = null;

export async function listDevices(): Promise<DeviceRecord[]> {
  if (fixture) return copiesOf(fixture);
  // Entries that are not records or lack a string `id` are left out without an error.
  return asArray(asRecord(await requestJson("/v1/devices")).devices).filter(isDeviceRecord);
}

export async function renameDevice(deviceId: string, label: string): Promise<void> {
  await requestJson(devicePath(deviceId), { method: "PATCH", body: JSON.stringify({ label }) });
}

export async function revokeDevice(deviceId: string): Promise<void> {
  await requestJson(devicePath(deviceId), { method: "DELETE" });
}

export async function registerDevicePushToken(token: string, provider: string): Promise<void> {
  const body = JSON.stringify({ token, provider });
  await requestJson("/v1/devices/self/push-token", { method: "POST", body });
}

/**
 * Rejects when the request does. The heartbeat loop catches that and carries on with its next
 * tick.
 */
export async function sendDeviceHeartbeat(
  heartbeat: DeviceHeartbeat,
): Promise<DeviceHeartbeatResult> {
  // `JSON.stringify` omits undefined fields. With `||`, null, an empty string and false are
  // omitted as well, so `ensureRuntime` is sent only when true. With `??`, false is kept, so a
  // device that cannot show live notifications says so explicitly.
  const body = JSON.stringify({
    state: heartbeat.state,
    sessionId: heartbeat.sessionId || undefined,
    platform: heartbeat.platform || undefined,
    deliveryTarget: heartbeat.deliveryTarget || undefined,
    liveNotificationRunningEligible: heartbeat.liveNotificationRunningEligible ?? undefined,
    liveNotificationAttentionEligible: heartbeat.liveNotificationAttentionEligible ?? undefined,
    liveSummaryPushCapable: heartbeat.liveSummaryPushCapable ?? undefined,
    ensureRuntime: heartbeat.ensureRuntime || undefined,
  });
  const result = asRecord(
    await requestJson("/v1/devices/self/heartbeat", { method: "POST", body }),
  );
  // Anything but a literal true counts as false. An empty answer thus reports no ready runtime,
  // and the heartbeat loop skips its machine refresh.
  return { ok: result.ok === true, runtimeReady: result.runtimeReady === true };
}

/** Makes `listDevices` return these records. The returned function never removes a newer fixture. */
export function installConnectedDevicesFixture(devices: readonly DeviceRecord[]): () => void {
  // The copy shields the fixture from later changes to the caller's records. It is also a new
  // array on each call, so its identity tells this installation from another, even one of the same
  // records.
  const installed = copiesOf(devices);
  fixture = installed;
  return () => {
    if (fixture === installed) fixture = null;
  };
}

/**
 * Searches label and product together, ignoring case, for a known word anywhere in the text. The
 * order decides: "Edge on iPhone" is a phone although "edge" names a browser. A device with
 * neither field matches nothing and gets the desktop icon.
 */
export function deviceIcon({
  label,
  product,
}: DeviceRecord): "device-phone" | "device-browser" | "device-desktop" {
  const text = `${label ?? ""} ${product ?? ""}`;
  if (/android|ios|mobile|phone|tablet/i.test(text)) return "device-phone";
  return /web|browser|chrome|firefox|safari|edge/i.test(text) ? "device-browser" : "device-desktop";
}

/**
 * Encoding keeps an id with a slash in one segment: "a/b" gives "/v1/devices/a%2Fb".
 */
function devicePath(deviceId: string): string {
  return `/v1/devices/${pathSegment(deviceId)}`;
}

function isDeviceRecord(value: unknown): value is DeviceRecord {
  return isRecord(value) && typeof value.id === "string";
}

/**
 * Copies one level deep: top-level fields can be changed freely, but nested objects stay shared
 * with the source.
 */
function copiesOf(devices: readonly DeviceRecord[]): DeviceRecord[] {
  return devices.map((device) => ({ ...device }));
}
