/** The JSON document of the shared device vault, which other clients on this device read and write too. */
import {
  asRecord,
  deepEqual,
  isRecord,
  nullableString,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { filledText } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import type { EncryptedBytes } from "../profileEncryption";
import { encryptedBytesSchema } from "../profileEncryption";
import { headerSchema } from "../profileRules";
import type { BrowserProfileHeader } from "../profileTypes";

export interface SharedDeviceVaultEntry {
  readonly header: BrowserProfileHeader;
  readonly recoveryConfirmationHash: string;
  /** In clear, for the protection "device". The local server must guard the document. */
  readonly secrets?: unknown;
  readonly protector?: { readonly kind: "pin"; readonly salt: string };
  readonly payload?: EncryptedBytes;
  readonly wrappedProfileKey?: EncryptedBytes;
}

const entrySchema = v.looseObject({
  header: headerSchema,
  recoveryConfirmationHash: v.fallback(v.string(), ""),
  protector: v.fallback(
    v.optional(v.object({ kind: v.literal("pin"), salt: filledText })),
    undefined,
  ),
  payload: v.fallback(v.optional(encryptedBytesSchema), undefined),
  wrappedProfileKey: v.fallback(v.optional(encryptedBytesSchema), undefined),
});

/** Immutable. Entries and fields that this build cannot read are written back untouched. */
export class SharedDeviceVaultDocument {
  private constructor(
    private readonly fields: UnknownRecord,
    private readonly storedEntries: readonly unknown[],
    /** The server holds data in an unknown format. It reads as empty and must not be overwritten. */
    readonly isForeign: boolean,
  ) {}

  static parse(body: unknown): SharedDeviceVaultDocument {
    const fields = asRecord(body);
    const { version, profiles } = fields;
    if (version === 1 && Array.isArray(profiles)) {
      return new SharedDeviceVaultDocument(fields, profiles, false);
    }
    const holdsProfiles = Object.keys(profiles ?? {}).length > 0;
    return new SharedDeviceVaultDocument({}, [], holdsProfiles || (version ?? 1) !== 1);
  }

  get activeProfileId(): string | null {
    return nullableString(this.fields.activeProfileId);
  }

  get isEmpty(): boolean {
    return this.storedEntries.length === 0;
  }

  /** Copies, so that callers who share one read cannot affect each other. */
  entries(): SharedDeviceVaultEntry[] {
    return this.storedEntries.flatMap((stored) => {
      const entry = v.safeParse(entrySchema, structuredClone(stored));
      return entry.success ? [entry.output] : [];
    });
  }

  find(profileId: string): SharedDeviceVaultEntry | undefined {
    return this.entries().find(({ header }) => header.profileId === profileId);
  }

  /** True also for an entry that this build cannot read. */
  has(profileId: string): boolean {
    return this.storedEntry(profileId) !== undefined;
  }

  /** Appends the entry, or replaces the one with its id. */
  withEntry(entry: SharedDeviceVaultEntry): SharedDeviceVaultDocument {
    const { profileId } = entry.header;
    const entries = this.has(profileId)
      ? this.storedEntries.map((stored) => (profileIdOf(stored) === profileId ? entry : stored))
      : [...this.storedEntries, entry];
    return new SharedDeviceVaultDocument(this.fields, entries, this.isForeign);
  }

  /** Writes only the fields that differ, so that the rest of the entry stays as another client wrote it. */
  withHeader(header: BrowserProfileHeader): SharedDeviceVaultDocument {
    const { profileId } = header;
    const known = asRecord(this.find(profileId)?.header);
    const changes = Object.entries(header).filter(
      ([name, value]) => !deepEqual(value, known[name]),
    );
    const entries = this.storedEntries.map((stored) => {
      if (profileIdOf(stored) !== profileId) return stored;
      const entry = asRecord(stored);
      return { ...entry, header: { ...asRecord(entry.header), ...Object.fromEntries(changes) } };
    });
    return new SharedDeviceVaultDocument(this.fields, entries, this.isForeign);
  }

  withoutEntry(profileId: string): SharedDeviceVaultDocument {
    const entries = this.storedEntries.filter((stored) => profileIdOf(stored) !== profileId);
    const rest = new SharedDeviceVaultDocument(this.fields, entries, this.isForeign);
    return this.activeProfileId === profileId ? rest.withActive(profileIdOf(entries[0])) : rest;
  }

  withActive(activeProfileId: string | null): SharedDeviceVaultDocument {
    const fields = { ...this.fields, activeProfileId };
    return new SharedDeviceVaultDocument(fields, this.storedEntries, this.isForeign);
  }

  /** False if `stored` has an entry as it was in `previous`, although this document changed it. */
  survivesIn(stored: SharedDeviceVaultDocument, previous: SharedDeviceVaultDocument): boolean {
    const ids = [...previous.storedEntries, ...this.storedEntries].map(profileIdOf);
    return ids.every((id) => {
      const before = previous.storedEntry(id);
      return deepEqual(this.storedEntry(id), before) || !deepEqual(stored.storedEntry(id), before);
    });
  }

  toJSON(): object {
    const { activeProfileId, storedEntries } = this;
    return { ...this.fields, version: 1, activeProfileId, profiles: storedEntries };
  }

  private storedEntry(profileId: string | null): unknown {
    return this.storedEntries.find((stored) => profileIdOf(stored) === profileId);
  }
}

function profileIdOf(stored: unknown): string | null {
  return isRecord(stored) ? nullableString(asRecord(stored.header).profileId) : null;
}
