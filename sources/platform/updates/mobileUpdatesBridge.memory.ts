/*
 * Stands in for the native updates bridge by joining the loopback endpoint to a command emitter
 * that tests control. Code under test gets the bridge from `mobileUpdatesBridge`, and tests can
 * swap it or remove it.
 */
import { createListeners } from "@zanvo/zoda/lib/store";
import { loopbackEndpoint } from "./loopbackUpdates";
import type {
  BridgeEvent,
  ClearAcknowledgement,
  MobileUpdatesBridge,
  ReportedMobileUi,
} from "./mobileUpdatesBridge.web";

export type { BridgeEvent, ClearAcknowledgement, MobileUpdatesBridge, ReportedMobileUi };

const commands = createListeners<[unknown]>();

/** Emits an acceptance command, as the device does. */
export const sendAcceptanceCommand = commands.emit;

/** A fake of the native module, without its optional methods. */
export const memoryMobileUpdatesBridge: MobileUpdatesBridge = {
  ...loopbackEndpoint,
  // Resolves without restarting anything.
  async restartIntoPendingUpdate() {},
  addListener(event, listener) {
    // Any event name other than the update request subscribes to the acceptance commands.
    const events =
      event === "ZanvoMobileUpdateRequest" ? loopbackEndpoint.onRequest : commands.subscribe;
    // Subscribing returns the function that unsubscribes, which serves as `remove`.
    return { remove: events(listener) };
  },
};

/**
 * The fake is installed from the start; a test that needs a device without the bridge sets null.
 */
let installed: MobileUpdatesBridge | null = memoryMobileUpdatesBridge;

export function setMemoryMobileUpdatesBridge(bridge: MobileUpdatesBridge | null): void {
  installed = bridge;
}

export function mobileUpdatesBridge(): MobileUpdatesBridge | null {
  return installed;
}
