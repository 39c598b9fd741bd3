/** The short texts beside the rows of the live summary. */
import { isFiniteNumber } from "@zanvo/zoda/lib/records";
import type { ZanvoLiveCounts, ZanvoLiveProgress } from "./liveTypes";

/** With the "u" flag, the two halves of a whole character do not match. */
const LONE_SURROGATES = /[\uD800-\uDFFF]/gu;

export function zanvoLiveSummaryText({ running, needsYou }: ZanvoLiveCounts): string {
  const parts = [running > 0 && `${running} running`, needsYou > 0 && `${needsYou} needs you`];
  return parts.filter(Boolean).join(" · ") || "Nothing running";
}

export function zanvoLiveProgressText({ done, total }: ZanvoLiveProgress): string {
  return total > 0 ? `${Math.min(done, total)}/${total}` : "";
}

export function zanvoLiveEtaText(seconds: number | null | undefined): string | null {
  if (!seconds || seconds <= 0) return null;
  const minutes = Math.ceil(seconds / 60);
  if (minutes < 60) return `${minutes}m`;
  const hours = `${Math.floor(minutes / 60)}h`;
  return minutes % 60 > 0 ? `${hours}${minutes % 60}m` : hours;
}

export function costTextOf(usd: number | null | undefined): string | null {
  if (!isFiniteNumber(usd) || usd <= 0) return null;
  if (usd < 0.01) return "~<$0.01";
  return `~$${usd >= 100 ? Math.round(usd) : usd.toFixed(2)}`;
}

/** Up to two letters that stand for a project. */
export function projectMark(title: string | null | undefined): string {
  const [first = "", second] = title?.match(/[\p{L}\p{N}]+/gu) ?? [];
  const mark = second ? first.charAt(0) + second.charAt(0) : first.slice(0, 2);
  return mark.replace(LONE_SURROGATES, "").toUpperCase() || "Z";
}
