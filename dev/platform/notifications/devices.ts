/** Keeps what the account's devices report about themselves. The stand-in sends no pushes. */
import * as v from "valibot";
import type { AccountRoutes } from "../sessions/routes";

const heartbeatSchema = v.looseObject({ state: v.picklist(["foreground", "background"]) });
const pushTokenSchema = v.object({ token: v.string(), provider: v.string() });

export class DeviceReports {
  lastHeartbeat: v.InferOutput<typeof heartbeatSchema> | null = null;
  /** The provider of each token. */
  readonly pushTokens = new Map<string, string>();
}

export const deviceRoutes: AccountRoutes<{ readonly devices: DeviceReports }> = {
  async "POST /v1/devices/self/heartbeat"({ account, body }) {
    account.devices.lastHeartbeat = await body(heartbeatSchema);
    // A device of this platform has no runtime of its own.
    return { ok: true, runtimeReady: false };
  },

  async "POST /v1/devices/self/push-token"({ account, body }) {
    const { token, provider } = await body(pushTokenSchema);
    account.devices.pushTokens.set(token, provider);
    return { ok: true };
  },
};
