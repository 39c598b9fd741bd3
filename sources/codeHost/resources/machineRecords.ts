/** Turns the server's machine rows into records, decrypting their encrypted fields. */
import { type ReadOwnerScope, readOwnerScopeKey } from "@zanvo/zoda/host/readOwnerScope";
import { decodeAnyBase64 } from "@zanvo/zoda/lib/bytes";
import {
  asRecord,
  finiteNumberOrNull,
  isRecord,
  nullableString,
  numberOr,
  recordOrNull,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { timestampOr } from "@zanvo/zoda/lib/time";
import type { Machine, MachineSummary } from "@zanvo/zoda/records/machine";
import {
  machineRuntimeDaemonPort,
  machineRuntimeToHealthStatus,
} from "@zanvo/zoda/records/machineRuntimeReaders";
import { deriveMachineRuntimeState } from "@zanvo/zoda/records/machineRuntimeState";
import type { Encryption } from "../syncClient/encryptionTypes";
import type { SyncCrypto } from "../syncClient/syncClientTypes";
import { requiredString } from "../syncClient/wireValues";

/** Resolves with null for a value that does not decrypt. */
export type MachineRecordDecryptor = (encrypted: unknown, wrappedKey: unknown) => Promise<unknown>;

export type MachineRecordDecryptorFactory = () => Promise<MachineRecordDecryptor | null>;

/**
 * The content key and the owner scope are read through functions because both can change during
 * the life of one factory.
 */
export interface MachineRecordDecryptorDependencies {
  readonly syncCrypto?: SyncCrypto;
  getAccountContentKey(): Promise<Uint8Array | null>;
  readCurrentOwnerScope(): ReadOwnerScope | null;
}

/** Creates the content encryption once per owner scope. A failed creation is tried again next time. */
export function createMachineRecordDecryptorFactory({
  syncCrypto,
  getAccountContentKey,
  readCurrentOwnerScope,
}: MachineRecordDecryptorDependencies): MachineRecordDecryptorFactory {
  // Holds the promise rather than its result, so callers that overlap wait for the same creation.
  let entry: {
    readonly owner: string | null;
    readonly encryption: Promise<Encryption | null>;
  } | null = null;
  return async () => {
    if (!syncCrypto) return null;
    const scope = readCurrentOwnerScope();
    // Without a scope the owner is null, while a missing entry yields undefined below. The two
    // differ, so the first call still creates an encryption, and later calls with a null owner
    // reuse it.
    const owner = scope && readOwnerScopeKey(scope);
    if (entry?.owner !== owner) {
      entry = {
        owner,
        encryption: getAccountContentKey().then((key) => key && syncCrypto.create(key)),
      };
    }
    // The entry may be replaced by another owner's call during the await, so this call keeps hold
    // of its own.
    const awaited = entry;
    let encryption: Encryption | null = null;
    try {
      encryption = await awaited.encryption;
    } finally {
      // Runs for a rejection and for a missing account key alike, so neither is remembered. The
      // comparison protects an entry that a newer owner has put in place meanwhile.
      if (!encryption && entry === awaited) entry = null;
    }
    return encryption && decryptorOf(encryption);
  };
}

/**
 * Only a missing id makes a row fail outright; the other fields fall back. A row without updatedAt
 * takes createdAt, and then also uses that time for seq and activeAt.
 */
export async function normalizeMachine(
  value: unknown,
  decrypt?: MachineRecordDecryptor | null,
): Promise<Machine> {
  const row = asRecord(value);
  const id = requiredString(row, "id");
  const createdAt = timestampOr(row.createdAt, Date.now());
  const updatedAt = timestampOr(row.updatedAt, createdAt);
  // A field that already is an object passes through unchanged. Anything else goes to the
  // decryptor, and a result that is not a record, such as a decrypted array, becomes null.
  const readField = async (field: unknown): Promise<UnknownRecord | null> =>
    isRecord(field) ? field : recordOrNull(await decrypt?.(field, row.dataEncryptionKey));

  const machine = {
    id,
    seq: numberOr(row.seq, updatedAt),
    createdAt,
    updatedAt,
    priority: finiteNumberOrNull(row.priority),
    active: row.active === true,
    activeAt: timestampOr(row.activeAt, updatedAt),
    metadata: await readField(row.metadata),
    metadataVersion: numberOr(row.metadataVersion, 0),
    daemonState: await readField(row.daemonState),
    daemonStateVersion: numberOr(row.daemonStateVersion, 0),
    runtimeState: await readField(row.runtimeState),
    runtimeStateVersion: numberOr(row.runtimeStateVersion, 0),
  };
  // The runtime state is derived last because the derivation takes the whole machine, including
  // the fields decrypted above.
  return { ...machine, runtimeState: deriveMachineRuntimeState(machine) };
}

export function toMachineSummary(machine: Machine): MachineSummary {
  const metadata = asRecord(machine.metadata);
  // The id stands in for a missing host, and the host for a missing display name: with host "box"
  // alone the name is "box", with neither it is the machine's id.
  const host = nullableString(metadata.host) ?? machine.id;
  const runtimeState = deriveMachineRuntimeState(machine);
  return {
    id: machine.id,
    host,
    name: nullableString(metadata.displayName) ?? host,
    os: nullableString(metadata.platform),
    status: machineRuntimeToHealthStatus(runtimeState),
    daemonPort: machineRuntimeDaemonPort(runtimeState),
    runtimeState,
  };
}

/**
 * Binds one encryption to the decryptor, so rows of a list that is being read keep using it even
 * if the owner changes.
 */
function decryptorOf(encryption: Encryption): MachineRecordDecryptor {
  return async (encrypted, wrappedKey) => {
    // Both the value and its wrapped key must be non-empty strings. Rows without encryption end
    // here with null.
    if (
      typeof encrypted !== "string" ||
      !encrypted ||
      typeof wrappedKey !== "string" ||
      !wrappedKey
    )
      return null;
    const dataKey = await encryption.decryptEncryptionKey(wrappedKey);
    const sealed = decodeAnyBase64(encrypted);
    try {
      if (!dataKey || !sealed) return null;
      const encryptor = await encryption.openEncryption?.(dataKey);
      // The encryptor works on batches, so the single value goes in as a list of one and the first
      // result is taken.
      return (await encryptor?.decrypt([sealed]))?.[0] ?? null;
    } catch {
      return null;
    }
  };
}
