import { computeReconnectDecision, P2P_RECONNECT_POLICY } from "./reconnectPolicy";

type Timer = ReturnType<typeof setTimeout>;

/** Schedules redials of lost devices, with a delay that grows with each consecutive failure. */
export interface RedialSchedule {
  scheduleRedial(deviceId: string): void;
  /** The devices that have a redial pending. */
  scheduled(): string[];
  forget(deviceId: string): void;
  /** Resets the device's failure count once the connection has stayed up long enough. */
  connected(deviceId: string): void;
  disconnected(deviceId: string): void;
  close(): void;
}

export function createRedialSchedule(
  dial: (deviceId: string) => void,
  report: (message: string) => void,
): RedialSchedule {
  const failures = new Map<string, number>();
  const redials = new Map<string, Timer>();
  const healthyResets = new Map<string, Timer>();

  function cancel(timers: Map<string, Timer>, deviceId: string): void {
    clearTimeout(timers.get(deviceId));
    timers.delete(deviceId);
  }

  return {
    scheduleRedial(deviceId) {
      if (redials.has(deviceId)) return;
      const attempt = (failures.get(deviceId) ?? 0) + 1;
      failures.set(deviceId, attempt);
      const { delayMs, circuitOpen } = computeReconnectDecision(attempt);
      const seconds = Math.round(delayMs / 1000);
      report(
        circuitOpen
          ? `Peer ${deviceId} repeatedly unreachable; re-dial paused for ${Math.round(seconds / 60)}m`
          : `Peer ${deviceId} unreachable; re-dialing in ${seconds}s`,
      );
      const redial = setTimeout(() => {
        redials.delete(deviceId);
        dial(deviceId);
      }, delayMs);
      redials.set(deviceId, redial);
    },
    scheduled: () => [...redials.keys()],
    forget(deviceId) {
      cancel(redials, deviceId);
      cancel(healthyResets, deviceId);
      failures.delete(deviceId);
    },
    connected(deviceId) {
      cancel(healthyResets, deviceId);
      const reset = setTimeout(() => {
        healthyResets.delete(deviceId);
        failures.delete(deviceId);
      }, P2P_RECONNECT_POLICY.healthyResetMs);
      healthyResets.set(deviceId, reset);
    },
    disconnected: (deviceId) => cancel(healthyResets, deviceId),
    close() {
      for (const timers of [redials, healthyResets]) {
        for (const deviceId of [...timers.keys()]) cancel(timers, deviceId);
      }
      failures.clear();
    },
  };
}
