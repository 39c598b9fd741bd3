/** The broadcast on which a window announces the profile it has unlocked, for windows that follow it. */
import { quietly } from "@zanvo/zoda/lib/quietly";
import { asRecord } from "@zanvo/zoda/lib/records";
import { openBroadcastChannel } from "@zanvo/zoda/platform/browser/crossWindow";

const CHANNEL = "zanvo.device-active-profile.v1";

export function announceDeviceActiveProfile(profileId: string): void {
  const channel = openBroadcastChannel(CHANNEL);
  quietly(() => channel?.postMessage({ profileId }));
  channel?.close();
}

export function subscribeDeviceActiveProfile(listener: (profileId: string) => void): () => void {
  const channel = openBroadcastChannel(CHANNEL);
  channel?.addEventListener("message", ({ data }) => {
    const { profileId } = asRecord(data);
    if (typeof profileId === "string" && profileId !== "") listener(profileId);
  });
  return () => channel?.close();
}
