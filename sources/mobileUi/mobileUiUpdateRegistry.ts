// Records which mobile UI updates this phone has accepted, and checks the running UI against them.

import { createSerialQueue } from "@zanvo/zoda/lib/concurrency";
import { isFilledText, isRecord, ownValue, parseJson } from "@zanvo/zoda/lib/records";
import { launchItems } from "./launch/launchItems";
import {
  isDigest,
  isReleaseVersion,
  isRuntimeVersion,
  isSameUpdate,
  isSourceCommit,
  isUpdateId,
  isWholeNumber,
} from "./valueForms";

/** Where an accepted mobile UI came from. */
export type MobileUiUpdateSource = PublishedFeedSource | PairedBackendSource;

/**
 * All three values take part in comparing sources, so the same commit with another digest is a
 * different source.
 */
export interface PublishedFeedSource {
  readonly kind: "published-feed";
  readonly sourceSha: string;
  readonly componentDigest: string;
  readonly desktopVersion: string;
}

/**
 * The identity must not be blank and may have at most 256 characters. It is compared exactly,
 * including case.
 */
export interface PairedBackendSource {
  readonly kind: "paired-backend";
  readonly serverIdentity: string;
}

/** A mobile UI that this phone accepted. One update from two sources counts as two registrations. */
export interface VerifiedMobileUiUpdate {
  /**
   * The format of a single entry. The list around the entries has its own number, so one can
   * change without the other.
   */
  readonly schemaVersion: 1;
  readonly updateId: string;
  readonly runtimeVersion: string;
  /** Null when the manifest declares none. */
  readonly mobileUiApiVersion: number | null;
  readonly source: MobileUiUpdateSource;
}

/**
 * Without a source, an update matches wherever it came from. An update ID of null is allowed for
 * launches that have none, and finds nothing.
 */
export interface VerifiedMobileUiQuery {
  readonly updateId: string | null;
  readonly runtimeVersion: string;
  readonly source?: MobileUiUpdateSource;
}

/** The running UI, as the update engine reports it. */
export interface LaunchedMobileUi {
  readonly updatesEnabled: boolean;
  readonly isEmbeddedLaunch: boolean;
  readonly updateId: string | null;
  readonly runtimeVersion: string | null;
  /**
   * Comes from outside and has no known shape, so its fields are read only after it has been
   * checked to be a record.
   */
  readonly manifest: unknown;
}

export type LaunchVerification =
  | { readonly status: "development" }
  | { readonly status: "invalid"; readonly reason: string }
  | { readonly status: "verified"; readonly registration: VerifiedMobileUiUpdate };

/**
 * Holds both the present list and the single registration of older clients. Under another name,
 * what those clients stored would no longer be found.
 */
const HISTORY_ITEM = "zanvo.verified-mobile-ui-update.v1";
const HISTORY_SCHEMA = 2;
/**
 * Applied on reading and on writing. The list is newest first, so the oldest entries fall off the
 * end.
 */
const MAX_REGISTRATIONS = 16;
const MAX_SERVER_IDENTITY_LENGTH = 256;
const PUBLISHED_API_VERSION = 1;

/**
 * Recording reads the history, adds to it and writes it back. Without the queue, two recordings
 * could start from the same history and the later write would lose the other's entry.
 */
const enqueueHistoryMutation = createSerialQueue();

/**
 * Builds and checks a registration but does not store it; the caller has to pass it to
 * recordVerifiedMobileUiUpdate for that.
 */
export function createVerifiedMobileUiUpdate(update: {
  readonly updateId: string;
  readonly runtimeVersion: string;
  readonly manifest: unknown;
  readonly source: MobileUiUpdateSource;
}): VerifiedMobileUiUpdate {
  const { updateId, runtimeVersion, manifest, source } = update;
  // The ID is compared exactly here, so a manifest that spells it in other letter case is refused.
  if (
    !isRecord(manifest) ||
    manifest.id !== updateId ||
    manifest.runtimeVersion !== runtimeVersion
  ) {
    throw new Error(
      "The verified mobile UI manifest identity does not match the downloaded update.",
    );
  }
  const declared = declaredApiVersion(manifest.metadata);
  // Undefined means that no version was declared, which is allowed. A declared null, 0 or text is
  // an error.
  if (declared !== undefined && !isWholeNumber(declared, 1)) {
    throw new Error("The downloaded mobile UI declares an invalid API version.");
  }
  const mobileUiApiVersion = declared ?? null;
  // Gives a published update without version 1 its own message. The general check below would
  // refuse it too, but would blame the source identity.
  if (source?.kind === "published-feed" && mobileUiApiVersion !== PUBLISHED_API_VERSION) {
    throw new Error("A published mobile UI must use the signed API v1 manifest.");
  }
  const registration = {
    schemaVersion: 1,
    updateId,
    runtimeVersion,
    mobileUiApiVersion,
    source,
  } as const;
  // Covers what was not checked above: the form of the ID and runtime, and the contents of the
  // source.
  assertRegistration(registration);
  return registration;
}

export async function recordVerifiedMobileUiUpdate(
  registration: VerifiedMobileUiUpdate,
): Promise<void> {
  // Done before queueing, so an invalid registration rejects without touching the stored history.
  assertRegistration(registration);
  await enqueueHistoryMutation(async () => {
    // The new entry goes in front, so if the update is already listed from the same source, the
    // new one is kept and the old one dropped.
    const updates = withoutRepeats([registration, ...(await readHistory())]);
    await launchItems.set(HISTORY_ITEM, JSON.stringify({ schemaVersion: HISTORY_SCHEMA, updates }));
  });
}

/** The newest registration that matches the query, or the newest of all without a query. */
export async function readVerifiedMobileUiUpdate(
  query?: VerifiedMobileUiQuery,
): Promise<VerifiedMobileUiUpdate | null> {
  if (!query) return (await readHistory())[0] ?? null;
  const { updateId, runtimeVersion, source } = query;
  // A malformed ID or runtime gives null without a read from the store.
  if (!isUpdateId(updateId) || !isRuntimeVersion(runtimeVersion)) return null;
  // The history is newest first, so the first match is also the newest.
  const found = (await readHistory()).find(
    (update) =>
      isSameUpdate(update.updateId, updateId) &&
      update.runtimeVersion === runtimeVersion &&
      (!source || mobileUiUpdateSourceMatches(update.source, source)),
  );
  return found ?? null;
}

export async function clearVerifiedMobileUiUpdate(): Promise<void> {
  // Queued like the recordings, so one that was started earlier cannot write its entry back after
  // the removal.
  await enqueueHistoryMutation(() => launchItems.remove(HISTORY_ITEM));
}

export function mobileUiUpdateSourceMatches(
  left: MobileUiUpdateSource,
  right: MobileUiUpdateSource,
): boolean {
  // Compares the kind and all identifying fields at once, so sources of different kinds are never
  // equal.
  return sourceText(left) === sourceText(right);
}

/** Checks that the running UI is the one accepted under this registration. */
export function verifyLaunchedMobileUiUpdate(
  launch: LaunchedMobileUi & {
    readonly development: boolean;
    readonly registration: VerifiedMobileUiUpdate | null;
  },
): LaunchVerification {
  const { updateId, runtimeVersion, manifest, registration } = launch;
  const invalid = (reason: string): LaunchVerification => ({ status: "invalid", reason });
  // Comes before the other checks, so a development build is not refused for lacking a
  // registration.
  if (launch.development) return { status: "development" };
  if (!launch.updatesEnabled) {
    return invalid("Over-the-air updates are not enabled for the downloaded app.");
  }
  if (launch.isEmbeddedLaunch) {
    return invalid("The full app did not start from a downloaded mobile UI update.");
  }
  if (!registration) {
    return invalid("No accepted mobile UI update is registered for this installation.");
  }
  // The manifest is compared with the launch, then the launch with the registration. Agreement of
  // the launch and the registration alone would not show that the manifest belongs to them. The
  // first check also gives the manifest the type that the lines below rely on.
  if (
    !isLaunchOf(manifest, updateId, runtimeVersion) ||
    !isSameUpdate(updateId, registration.updateId) ||
    runtimeVersion !== registration.runtimeVersion
  ) {
    return invalid("The launched update does not match its accepted runtime and update identity.");
  }
  const declared = declaredApiVersion(manifest.metadata);
  // Metadata without a version means null. Missing metadata gives NaN, which matches nothing.
  const apiVersion =
    isRecord(manifest.metadata) && declared === undefined ? null : (declared ?? NaN);
  // A declared null also becomes NaN, so it does not match a registration that holds null. A
  // declared 1 matches only 1.
  if (apiVersion !== registration.mobileUiApiVersion) {
    return invalid("The launched update does not match its accepted mobile UI API version.");
  }
  // The registration is taken as given and not validated here, so the rule for published updates
  // is applied again.
  if (registration.source.kind === "published-feed" && apiVersion !== PUBLISHED_API_VERSION) {
    return invalid("A published mobile UI must use the signed API v1 manifest.");
  }
  return { status: "verified", registration };
}

/** Whether an unregistered launch may be registered after the fact. */
export function canRecoverUnregisteredMobileUiLaunch(launch: LaunchedMobileUi): boolean {
  const { updateId, runtimeVersion, manifest } = launch;
  // Applies the checks that need no registration. The version may be missing or 1, while a
  // declared null or 2 rules the launch out. The cast only satisfies the type of the list.
  return (
    launch.updatesEnabled &&
    !launch.isEmbeddedLaunch &&
    isLaunchOf(manifest, updateId, runtimeVersion) &&
    [undefined, PUBLISHED_API_VERSION].includes(declaredApiVersion(manifest.metadata) as number)
  );
}

function isLaunchOf(
  manifest: unknown,
  updateId: string | null,
  runtimeVersion: string | null,
): manifest is { readonly id: string; readonly metadata: unknown } {
  // Forms are checked as well as equality, so a null or malformed ID fails even if both sides
  // agree. The ID may differ in letter case, but the runtime has to be identical.
  return (
    isRecord(manifest) &&
    isUpdateId(updateId) &&
    isUpdateId(manifest.id) &&
    isSameUpdate(updateId, manifest.id) &&
    isRuntimeVersion(runtimeVersion) &&
    manifest.runtimeVersion === runtimeVersion
  );
}

/** Undefined if the manifest's metadata has no such field. */
function declaredApiVersion(metadata: unknown): unknown {
  // Missing metadata and metadata without the field both give undefined. Verification treats the
  // two differently and therefore looks at the metadata itself again.
  return isRecord(metadata) ? ownValue(metadata, "mobileUiApiVersion") : undefined;
}

/**
 * Returns the usable entries, newest first. Absent or unreadable text leaves nothing that passes
 * as a registration, so the result is an empty list and not an error.
 */
async function readHistory(): Promise<VerifiedMobileUiUpdate[]> {
  const stored = parseJson((await launchItems.get(HISTORY_ITEM)) ?? "");
  const isList =
    isRecord(stored) && stored.schemaVersion === HISTORY_SCHEMA && Array.isArray(stored.updates);
  // Older clients stored a single registration instead of a list.
  const updates: unknown[] = isList ? (stored.updates as unknown[]) : [stored];
  // Invalid entries go before the list is cut, so they do not push out valid ones. One bad entry
  // does not cost the others.
  return withoutRepeats(updates.filter(isRegistration));
}

function withoutRepeats(updates: readonly VerifiedMobileUiUpdate[]): VerifiedMobileUiUpdate[] {
  // A Map keeps the order of insertion, so the result has the order of the input.
  const byIdentity = new Map<string, VerifiedMobileUiUpdate>();
  for (const update of updates) {
    // Only the ID is folded to lower case. Writing the parts as a JSON array keeps them apart,
    // whatever characters they contain.
    const identity = JSON.stringify([
      update.updateId.toLowerCase(),
      update.runtimeVersion,
      update.mobileUiApiVersion,
      sourceText(update.source),
    ]);
    // The first entry wins. With the newest in front, the latest registration survives with its
    // own spelling of the ID.
    if (!byIdentity.has(identity)) byIdentity.set(identity, update);
  }
  return [...byIdentity.values()].slice(0, MAX_REGISTRATIONS);
}

/**
 * Picks the fields by name and in a fixed order, so neither extra fields nor a different field
 * order in stored data affects a comparison.
 */
function sourceText(source: MobileUiUpdateSource): string {
  return JSON.stringify(
    source.kind === "paired-backend"
      ? [source.kind, source.serverIdentity]
      : [source.kind, source.sourceSha, source.componentDigest, source.desktopVersion],
  );
}

/**
 * Turns the throwing check into a yes or no for filtering, so reading and recording follow the
 * same rules.
 */
function isRegistration(value: unknown): value is VerifiedMobileUiUpdate {
  try {
    assertRegistration(value);
    return true;
  } catch {
    return false;
  }
}

function assertRegistration(value: unknown): asserts value is VerifiedMobileUiUpdate {
  if (!isRecord(value)) throw new Error("Invalid mobile UI update registration.");
  const { mobileUiApiVersion, source } = value;
  // The version has to be present, either as null or as a whole number from 1 up. Leaving the
  // field out is not the same as null and is refused.
  if (
    value.schemaVersion !== 1 ||
    !isUpdateId(value.updateId) ||
    !isRuntimeVersion(value.runtimeVersion) ||
    (mobileUiApiVersion !== null && !isWholeNumber(mobileUiApiVersion, 1))
  ) {
    throw new Error("Invalid mobile UI update identity.");
  }
  if (!isRecord(source)) throw new Error("Invalid mobile UI update source.");
  if (source.kind === "paired-backend") {
    const { serverIdentity } = source;
    // The limit itself is allowed: 256 characters pass and 257 do not.
    if (!isFilledText(serverIdentity) || serverIdentity.length > MAX_SERVER_IDENTITY_LENGTH) {
      throw new Error("Invalid paired-backend mobile UI source identity.");
    }
  } else if (source.kind === "published-feed") {
    // Ties the source to the version: a published entry with null or 2 is invalid even if its
    // commit, digest and release are well formed.
    if (
      !isSourceCommit(source.sourceSha) ||
      !isDigest(source.componentDigest) ||
      !isReleaseVersion(source.desktopVersion) ||
      mobileUiApiVersion !== PUBLISHED_API_VERSION
    ) {
      throw new Error("Invalid published mobile UI source identity.");
    }
  } else {
    // An entry with a kind that this code does not know is refused, so on reading it is left out
    // of the history.
    throw new Error("Unknown mobile UI update source.");
  }
}
