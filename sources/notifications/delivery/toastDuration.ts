import { numberOr } from "@zanvo/zoda/lib/records";
import { isNeedsYouHeadsUpCategory } from "../live/liveCategories";
import type { ZanvoNotificationRequest } from "./notificationRequest";

const DEFAULT_DURATION_MS = 8000;

/** Null for a toast that stays, because it waits for the user or reports a problem. */
export function toastDurationOf({
  kind,
  category,
  data,
}: Pick<ZanvoNotificationRequest, "kind" | "category" | "data">): number | null {
  if (data?.toastDurationMs === null || kind === "warning" || kind === "error") return null;
  if (isNeedsYouHeadsUpCategory(category)) return null;
  return numberOr(data?.toastDurationMs, DEFAULT_DURATION_MS);
}
