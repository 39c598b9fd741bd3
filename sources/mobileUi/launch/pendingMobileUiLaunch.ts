// Persists what the next app start should do, so that it survives the reload into a downloaded UI.

import { createSerialQueue } from "@zanvo/zoda/lib/concurrency";
import { isRecord, parseJson } from "@zanvo/zoda/lib/records";
import * as v from "valibot";
import { isCandidateFeedReference } from "../published/publishedFeed";
import { isDigest, isRuntimeVersion, isToken, isUpdateId } from "../valueForms";
import { launchItems } from "./launchItems";

/** The purpose of Run here: open an account on the phone's own target, or create one. */
export type PendingRunHereIntentKind = "open-local-profile" | "create-local-account";

const launchModeSchema = v.picklist(["demo", "run-here"]);

const candidateLaunchSchema = v.pipe(
  v.object({
    mode: launchModeSchema,
    expectedUpdateId: v.custom<string>(isUpdateId),
    expectedRuntimeVersion: v.custom<string>(isRuntimeVersion),
    candidateFeedReference: v.object({
      url: v.string(),
      sha256: v.string(),
      sizeBytes: v.number(),
    }),
    planSha256: v.custom<string>(isDigest),
    nonce: v.custom<string>(isToken),
  }),
  v.check(({ candidateFeedReference, expectedRuntimeVersion, expectedUpdateId }) =>
    isCandidateFeedReference(candidateFeedReference, expectedRuntimeVersion, expectedUpdateId),
  ),
  v.readonly(),
);

export type MobileUiLaunchMode = v.InferOutput<typeof launchModeSchema>;

/** The release that a native acceptance command pinned a launch to. */
export type MobileUiCandidateLaunch = v.InferOutput<typeof candidateLaunchSchema>;

/** What the next app start should do. The downloaded UI reads this record too. */
export interface PendingMobileUiLaunch {
  readonly version: 2;
  readonly mode: MobileUiLaunchMode | null;
  readonly runHereIntent: PendingRunHereIntentKind;
  readonly candidateLaunch: MobileUiCandidateLaunch | null;
}

const LAUNCH_ITEM = "zanvo.pending-mobile-ui-launch.v2";

/** Version 1 stored the mode, the intent and the candidate as separate items. */
const FIRST_VERSION_ITEMS = [
  "zanvo.pending-mobile-ui-launch.v1",
  "zanvo.pending-mobile-ui-run-here-intent.v1",
  "zanvo.pending-mobile-ui-candidate-launch.v1",
] as const;

const enqueue = createSerialQueue();

let writeInFlight: { readonly signature: string; readonly written: Promise<void> } | null = null;
let verifiedCandidate: MobileUiCandidateLaunch | null = null;

/** Keeps the stored intent if none is passed. Identical concurrent calls share one write. */
export async function persistPendingMobileUiLaunch(
  mode: MobileUiLaunchMode,
  runHereIntent?: PendingRunHereIntentKind,
  candidateLaunch?: MobileUiCandidateLaunch,
): Promise<void> {
  const candidate = readCandidate(candidateLaunch);
  if (candidateLaunch && !candidate) throw new Error("Invalid pinned mobile UI launch.");
  if (candidate && candidate.mode !== mode) {
    throw new Error("The mobile UI candidate launch mode does not match its intent.");
  }
  if (candidate || verifiedCandidate?.mode !== mode) verifiedCandidate = null;

  const signature = JSON.stringify([mode, runHereIntent ?? "preserve-current", candidate]);
  if (writeInFlight?.signature === signature) return writeInFlight.written;
  const written = enqueue(async () => {
    const stored = await readRecord();
    await writeRecord(launchRecord(mode, runHereIntent ?? stored.runHereIntent, candidate));
  });
  const write = { signature, written };
  writeInFlight = write;
  try {
    await written;
  } finally {
    if (writeInFlight === write) writeInFlight = null;
  }
}

export async function readPendingMobileUiLaunch(): Promise<MobileUiLaunchMode | null> {
  return (await enqueue(readRecord)).mode;
}

export async function readPendingMobileUiRunHereIntent(): Promise<PendingRunHereIntentKind> {
  return (await enqueue(readRecord)).runHereIntent;
}

export async function readPendingMobileUiCandidateLaunch(): Promise<MobileUiCandidateLaunch | null> {
  return (await enqueue(readRecord)).candidateLaunch;
}

export function clearPendingMobileUiCandidateLaunch(): Promise<void> {
  writeInFlight = null;
  return enqueue(async () => writeRecord({ ...(await readRecord()), candidateLaunch: null }));
}

export function clearPendingMobileUiLaunch(): Promise<void> {
  verifiedCandidate = null;
  writeInFlight = null;
  return enqueue(() => {
    verifiedCandidate = null;
    return writeRecord(launchRecord(null));
  });
}

/** Makes a verified candidate available to the next update attempt in this process. */
export function exposeVerifiedMobileUiCandidateForStartup(
  candidate: MobileUiCandidateLaunch | null,
): void {
  verifiedCandidate = candidate && structuredClone(candidate);
}

/** Returns the candidate at most once. A candidate for another mode is discarded. */
export function consumeVerifiedMobileUiCandidateForStartup(
  mode: MobileUiLaunchMode,
): MobileUiCandidateLaunch | null {
  const candidate = verifiedCandidate;
  verifiedCandidate = null;
  return candidate?.mode === mode ? candidate : null;
}

async function readRecord(): Promise<PendingMobileUiLaunch> {
  const stored = await launchItems.get(LAUNCH_ITEM);
  if (stored !== null) return parseLaunchRecord(stored);
  const earlier = await Promise.all(FIRST_VERSION_ITEMS.map(launchItems.get));
  const [mode = null, runHereIntent, candidate] = earlier;
  const record = launchRecord(
    v.is(launchModeSchema, mode) ? mode : null,
    runHereIntent,
    parseJson(candidate ?? ""),
  );
  if (earlier.some((item) => item !== null)) await writeRecord(record);
  return record;
}

async function writeRecord(record: PendingMobileUiLaunch): Promise<void> {
  await launchItems.set(LAUNCH_ITEM, JSON.stringify(record));
  for (const item of FIRST_VERSION_ITEMS) await launchItems.remove(item).catch(() => undefined);
}

function parseLaunchRecord(text: string): PendingMobileUiLaunch {
  const stored = parseJson(text);
  if (!isRecord(stored) || stored.version !== 2 || !v.is(launchModeSchema, stored.mode)) {
    return launchRecord(null);
  }
  return launchRecord(stored.mode, stored.runHereIntent, stored.candidateLaunch);
}

/** Builds a record, dropping an intent or candidate that does not belong to the mode. */
function launchRecord(
  mode: MobileUiLaunchMode | null,
  runHereIntent?: unknown,
  candidate?: unknown,
): PendingMobileUiLaunch {
  const createsAccount = mode === "run-here" && runHereIntent === "create-local-account";
  const candidateLaunch = readCandidate(candidate);
  return {
    version: 2,
    mode,
    runHereIntent: createsAccount ? "create-local-account" : "open-local-profile",
    candidateLaunch: candidateLaunch?.mode === mode ? candidateLaunch : null,
  };
}

function readCandidate(value: unknown): MobileUiCandidateLaunch | null {
  const result = v.safeParse(candidateLaunchSchema, value);
  return result.success ? result.output : null;
}
