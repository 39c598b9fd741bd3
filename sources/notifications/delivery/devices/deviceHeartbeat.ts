/** Reports this device's state to the code server, which routes notifications by it. */
import { onAppActiveChange } from "@zanvo/zoda/platform/appState";
import { sync } from "@zanvo/zoda/sync/ops/syncFacade";
import { isLiveSessionNativeEligible } from "../../live/liveSessionRequest";
import { currentNotificationOs, isZanvoAppForeground } from "../nativeNotifications";
import { loadNotificationPolicy } from "../notificationPolicy";
import {
  type DeviceHeartbeat,
  type DeviceHeartbeatResult,
  sendDeviceHeartbeat,
} from "./devicesApi";
import { getZanvoLiveSummaryPushCapable } from "./pushCapability";

const PERIOD_MS = 45_000;

interface HeartbeatRequest {
  readonly state: DeviceHeartbeat["state"];
  readonly refreshMachineSnapshot: boolean;
}

let starters = 0;
let stopLoop: (() => void) | null = null;
let heartbeatSessionId: string | null = null;

/** All starters share one loop, which ends when the last of them has called its stop function. */
export function startDeviceHeartbeat(): () => void {
  starters += 1;
  stopLoop ??= startLoop();
  let stopped = false;
  return () => {
    if (stopped) return;
    stopped = true;
    starters -= 1;
    if (starters > 0) return;
    stopLoop?.();
    stopLoop = null;
  };
}

export function setHeartbeatSession(sessionId?: string | null): void {
  heartbeatSessionId = sessionId ?? null;
}

export async function sendCurrentDeviceHeartbeat(
  state = heartbeatState(),
  ensureRuntime = false,
): Promise<DeviceHeartbeatResult> {
  const liveSummaryPushCapable = await getZanvoLiveSummaryPushCapable();
  const policy = loadNotificationPolicy();
  // The server asks what this device would show once it is in the background.
  const inBackground = { policy, foreground: false };
  return sendDeviceHeartbeat({
    state,
    sessionId: heartbeatSessionId,
    platform: currentNotificationOs(),
    deliveryTarget: policy.deliveryTarget,
    liveNotificationRunningEligible: isLiveSessionNativeEligible(inBackground),
    liveNotificationAttentionEligible: isLiveSessionNativeEligible({
      ...inBackground,
      tier: "needsYou",
    }),
    liveSummaryPushCapable,
    ensureRuntime,
  });
}

function heartbeatState(): DeviceHeartbeat["state"] {
  return isZanvoAppForeground() ? "foreground" : "background";
}

/** Sends one heartbeat at a time. Requests that arrive meanwhile collapse into one. */
function startLoop(): () => void {
  let stopped = false;
  let sending = false;
  let pending: HeartbeatRequest | null = null;

  function request(state: DeviceHeartbeat["state"], refresh: boolean): void {
    pending = {
      state,
      refreshMachineSnapshot: refresh || Boolean(pending?.refreshMachineSnapshot),
    };
    if (!sending) void drain();
  }

  async function drain(): Promise<void> {
    sending = true;
    while (pending && !stopped) {
      const { state, refreshMachineSnapshot } = pending;
      pending = null;
      try {
        const { runtimeReady } = await sendCurrentDeviceHeartbeat(state, refreshMachineSnapshot);
        if (!stopped && refreshMachineSnapshot && runtimeReady) await sync.refreshMachines();
      } catch {
        // The next tick or change of the app's state sends again.
      }
    }
    sending = false;
  }

  request(heartbeatState(), true);
  const timer = setInterval(() => request(heartbeatState(), false), PERIOD_MS);
  const unsubscribe = onAppActiveChange((active) =>
    request(active ? "foreground" : "background", active),
  );
  return () => {
    stopped = true;
    clearInterval(timer);
    unsubscribe();
  };
}
