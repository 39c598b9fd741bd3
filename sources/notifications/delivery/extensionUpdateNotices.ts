/** Records which extension updates were announced, so each is shown once across devices. */
import { activeAccountId } from "@zanvo/zoda/host/defaultHost";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { asRecord, lookUp, numberOr, parseJson, textOf } from "@zanvo/zoda/lib/records";
import { readStoredText, writeStoredText } from "@zanvo/zoda/platform/webStorage";
import { accountScopedStorageKey } from "@zanvo/zoda/storage/accountScopedStorage";
import { type KvItem, kvGet, kvSet } from "./keyValueClient";

export const EXTENSION_UPDATE_NOTICE_KEY = "zanvo-zoda.extension-update-notices.v1";
export const EXTENSION_UPDATE_NOTIFICATION_CATEGORY = "extension.updateAvailable";

/**
 * Counts rounds of read and write. The client retries inside each round as well, so an unreachable
 * server costs three reads of three tries each, with 120 + 240 = 360 ms of waiting per read.
 */
const ATTEMPTS = 3;

interface ExtensionUpdateNotice {
  readonly latestVersion: string;
  readonly notifiedAt: number;
  /**
   * Absent until the first dismissal. A claim does not look at it: the stored version alone
   * decides.
   */
  readonly dismissedAt?: number;
}

export interface ExtensionUpdateNoticeState {
  readonly version: 1;
  /** By extension id. */
  readonly notices: Readonly<Record<string, ExtensionUpdateNotice>>;
}

export interface ExtensionUpdateNoticePersistence {
  read(): Promise<KvItem | null>;
  /**
   * Must reject when the stored version differs from `expectedVersion`, which is -1 for no item.
   * That rejection is what lets only one of two simultaneous claims win.
   */
  write(text: string, expectedVersion: number): Promise<unknown>;
  /** The local mirror stands in while the server cannot be reached. */
  readLocal?(): string | null;
  writeLocal?(text: string): void;
}

/** Returns the notice to store, or null to leave the record as it is. */
type NoticeChange = (current: ExtensionUpdateNotice | undefined) => ExtensionUpdateNotice | null;

const memoryMirrors = new Map<string, string>();

/** Resolves to true when the caller should announce the update. */
export async function claimExtensionUpdateNotice(
  extensionId: string,
  latestVersion: string,
  persistence = defaultPersistence(),
  notifiedAt = Date.now(),
): Promise<boolean> {
  const identity = extensionUpdateNoticeIdentity({ extensionId, latestVersion });
  if (!identity) return false;
  // Compares for equality, not order: with 3.0 stored, a claim for 2.0 also succeeds and replaces
  // the notice.
  const claim: NoticeChange = (current) =>
    current?.latestVersion === identity.latestVersion
      ? null
      : { latestVersion: identity.latestVersion, notifiedAt };

  const outcome = await changeStoredNotice(persistence, identity.extensionId, claim);
  // "unchanged" means that this version was already claimed, here or on another device.
  if (outcome !== "unavailable") return outcome === "written";
  // From here on the claim is exclusive only among callers that share this mirror.
  const mirror = changedText(persistence.readLocal?.(), identity.extensionId, claim);
  if (mirror) persistence.writeLocal?.(mirror);
  return mirror !== null;
}

/** A dismissal that cannot reach the server is dropped. */
export async function dismissExtensionUpdateNotice(
  extensionId: string,
  latestVersion: string,
  persistence = defaultPersistence(),
  dismissedAt = Date.now(),
): Promise<void> {
  const identity = extensionUpdateNoticeIdentity({ extensionId, latestVersion });
  if (!identity) return;
  // A late dismissal of 1.0 leaves a stored 2.0 alone, and a second dismissal keeps the time of
  // the first.
  await changeStoredNotice(persistence, identity.extensionId, (current) =>
    current?.latestVersion === identity.latestVersion && !current.dismissedAt
      ? { ...current, dismissedAt }
      : null,
  );
}

export function extensionUpdateNoticeIdentity(
  data: unknown,
): { readonly extensionId: string; readonly latestVersion: string } | null {
  const extensionId = textOf(asRecord(data), "extensionId");
  const latestVersion = textOf(asRecord(data), "latestVersion");
  return extensionId && latestVersion ? { extensionId, latestVersion } : null;
}

/**
 * The notification center passes in the entries it marks read, removes or clears, whatever their
 * category, hence the filter.
 */
export function persistExtensionUpdateNoticeDismissal(
  category: string | undefined,
  data: unknown,
): void {
  if (category !== EXTENSION_UPDATE_NOTIFICATION_CATEGORY) return;
  const identity = extensionUpdateNoticeIdentity(data);
  if (!identity) return;
  quietly(() => dismissExtensionUpdateNotice(identity.extensionId, identity.latestVersion));
}

/**
 * Rebuilds the state from checked fields alone. A format version other than 1 gives no notices. An
 * entry without `latestVersion` or with `notifiedAt` 0 is left out on its own, so the next write
 * no longer contains it.
 */
export function parseNoticeState(text: string | null | undefined): ExtensionUpdateNoticeState {
  const stored = asRecord(parseJson(text ?? ""));
  const entries = Object.entries(asRecord(stored.version === 1 && stored.notices));
  const notices = entries.flatMap(([id, value]): [string, ExtensionUpdateNotice][] => {
    const entry = asRecord(value);
    const latestVersion = textOf(entry, "latestVersion");
    const notifiedAt = numberOr(entry.notifiedAt, 0);
    const dismissedAt = numberOr(entry.dismissedAt, 0);
    if (!id.trim() || !latestVersion || notifiedAt <= 0) return [];
    return [[id, { latestVersion, notifiedAt, ...(dismissedAt > 0 && { dismissedAt }) }]];
  });
  return { version: 1, notices: Object.fromEntries(notices) };
}

/**
 * `change` can run once per attempt, each time on freshly read state, so it should only compute.
 * The result is "unavailable" when the attempts run out or the stored format is newer.
 */
async function changeStoredNotice(
  persistence: ExtensionUpdateNoticePersistence,
  extensionId: string,
  change: NoticeChange,
): Promise<"written" | "unchanged" | "unavailable"> {
  for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
    try {
      const item = await persistence.read();
      // A newer client wrote a format that we cannot read. Writing ours would erase its notices.
      if (item && numberOr(asRecord(parseJson(item.value)).version, 1) > 1) break;
      // With no item on the server, the mirror supplies the starting state, so notices claimed
      // while the server was unreachable enter the first write. Once an item exists, the mirror is
      // not consulted here.
      const text = changedText(item ? item.value : persistence.readLocal?.(), extensionId, change);
      if (!text) return "unchanged";
      await persistence.write(text, item?.version ?? -1);
      persistence.writeLocal?.(text);
      return "written";
    } catch {
      // Another device may have written meanwhile, so the next attempt reads again.
    }
  }
  return "unavailable";
}

function changedText(
  storedText: string | null | undefined,
  extensionId: string,
  change: NoticeChange,
): string | null {
  const { notices } = parseNoticeState(storedText);
  const notice = change(lookUp(notices, extensionId));
  // The text replaces the whole stored state, so the notices of the other extensions must be
  // copied along.
  return notice && JSON.stringify({ version: 1, notices: { ...notices, [extensionId]: notice } });
}

function defaultPersistence(): ExtensionUpdateNoticePersistence {
  // Fixed when a claim or dismissal starts, so that all its attempts belong to one account.
  const accountId = activeAccountId();
  const mirrorKey = accountScopedStorageKey(EXTENSION_UPDATE_NOTICE_KEY, accountId);
  /** Requests go to whichever account is active, and must not carry this account's notices there. */
  function requireSameAccount(): void {
    // `changeStoredNotice` catches this and ends as "unavailable". A claim then goes to the mirror
    // of the account it began in.
    if (activeAccountId() !== accountId) throw new Error("The account changed.");
  }
  return {
    async read() {
      requireSameAccount();
      return kvGet(null, EXTENSION_UPDATE_NOTICE_KEY);
    },
    async write(text, version) {
      requireSameAccount();
      return kvSet(null, EXTENSION_UPDATE_NOTICE_KEY, text, version);
    },
    readLocal: () =>
      mirrorKey && (readStoredText("local", mirrorKey) || (memoryMirrors.get(mirrorKey) ?? null)),
    writeLocal(text) {
      if (!mirrorKey) return;
      // `readLocal` falls back to this copy when web storage returns no text.
      memoryMirrors.set(mirrorKey, text);
      writeStoredText("local", mirrorKey, text);
    },
  };
}
