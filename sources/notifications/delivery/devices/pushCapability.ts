import { asRecord } from "@zanvo/zoda/lib/records";
import { liveNotificationModule } from "@zanvo/zoda/platform/liveModules";

let cached: Promise<boolean> | null = null;

/** Whether the native module can render a pushed live summary. Only a failed query is repeated. */
export function getZanvoLiveSummaryPushCapable(): Promise<boolean> {
  cached ??= queryModule().catch(() => {
    cached = null;
    return false;
  });
  return cached;
}

export function resetZanvoLiveSummaryPushCapable(): void {
  cached = null;
}

async function queryModule(): Promise<boolean> {
  return asRecord(await liveNotificationModule()?.getCapabilities?.()).summaryPush === true;
}
