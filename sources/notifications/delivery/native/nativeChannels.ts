/** Chooses and describes the Android channel of a notification. */
import { definedFields } from "@zanvo/zoda/lib/records";
import type { ChannelSettings } from "@zanvo/zoda/platform/notifications/notificationTypes";
import type { NotificationChannel, ZanvoNotificationRequest } from "../notificationRequest";
import { toSystemId } from "./nativeIdentifiers";

export const LIVE_RUNNING_CHANNEL: NotificationChannel = {
  id: "zanvo-live-running",
  name: "Zanvo running sessions",
  description: "Ongoing Zanvo agent work.",
  importance: "low",
  sound: false,
  badge: false,
  lockScreenVisibility: "secret",
};

export const LIVE_ATTENTION_CHANNEL: NotificationChannel = {
  id: "zanvo-live-attention",
  name: "Zanvo session attention",
  description: "Sessions waiting for review or another response.",
  importance: "high",
  sound: true,
  badge: true,
  lockScreenVisibility: "secret",
};

const ALERTS_CHANNEL = { id: "zanvo-alerts", name: "Zanvo alerts", importance: "high" };
/**
 * Its id also stands in for a channel id that is blank.
 */
const GENERAL_CHANNEL = { id: "zanvo-general", name: "Zanvo", importance: "default" };

/**
 * A request's own channel wins, but just when it is an object. Other values fall back to the
 * choice by urgency and kind.
 */
export function channelFor(request: ZanvoNotificationRequest): NotificationChannel {
  const own = request.native?.channel;
  return own && typeof own === "object" ? own : defaultChannelFor(request);
}

/**
 * An error goes to the alerts channel whatever its urgency, so `kind: "error"` with urgency
 * "passive" still alerts.
 */
function defaultChannelFor({ urgency, kind }: ZanvoNotificationRequest): NotificationChannel {
  const alerts = urgency === "critical" || urgency === "timeSensitive" || kind === "error";
  return alerts ? ALERTS_CHANNEL : GENERAL_CHANNEL;
}

/**
 * Used both to create the channel and to post to it, so the two ids stay equal after cleaning. "my
 * channel" becomes "my-channel".
 */
export function channelIdOf(channel: NotificationChannel): string {
  return toSystemId(channel.id, 80) || GENERAL_CHANNEL.id;
}

/**
 * `sound` has three outcomes: true or missing leaves the field out, a string names the sound, and
 * false becomes `null`, which means silence and must not be mistaken for a missing field.
 */
export function channelSettingsOf(channel: NotificationChannel): ChannelSettings {
  const { sound = true } = channel;
  return definedFields({
    name: channel.name ?? humanizeChannelId(channelIdOf(channel)),
    description: channel.description,
    importance: channel.importance,
    ...(sound !== true && { sound: typeof sound === "string" ? sound : null }),
    vibrationPattern: channel.vibrationPattern,
    enableLights: channel.lights,
    bypassDnd: channel.bypassDnd,
    showBadge: channel.badge,
    lockScreenVisibility: channel.lockScreenVisibility,
  });
}

function humanizeChannelId(id: string): string {
  // "zanvo-build-status" loses its prefix, turns into "build status" and ends as "Build Status".
  // An id of just "zanvo" leaves nothing, so the fallback applies.
  const words = id
    .replace(/^zanvo[-_.]?/i, "")
    .replace(/[-_.]+/g, " ")
    .trim();
  return words.replace(/\b\w/g, (letter) => letter.toUpperCase()) || "Zanvo";
}
