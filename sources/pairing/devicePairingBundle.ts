import { decryptBox } from "@zanvo/sync";
import { decodeUtf8, encodeBase64, encodeUtf8, wipe } from "@zanvo/zoda/lib/bytes";
import { parseJson } from "@zanvo/zoda/lib/records";
import * as v from "valibot";
import { normalizePairedMachineIdentity, type PairedMachineIdentity } from "./pairingIdentity";

export const DEVICE_PAIRING_BUNDLE_FORMAT = "zanvo-device-pairing-bundle-v1";

/** The ephemeral public key and the nonce that precede the box. */
const ENVELOPE_HEAD_BYTES = 56;

const trimmedText = v.pipe(v.string(), v.trim(), v.nonEmpty());

const bundleSchema = v.object({
  format: v.literal(DEVICE_PAIRING_BUNDLE_FORMAT),
  accountContentKey: trimmedText,
  machineId: trimmedText,
  machineSigningPublicKey: trimmedText,
  machineExchangePublicKey: trimmedText,
  machineDisplayName: v.optional(v.unknown()),
  hostInstanceId: v.optional(v.unknown()),
});

/**
 * What a newly paired device receives: the account's content key, in standard base64, and the
 * identity of the computer that it connects to. The computer's keys are standard or URL-safe
 * base64.
 */
export interface DevicePairingBundle {
  readonly format: typeof DEVICE_PAIRING_BUNDLE_FORMAT;
  readonly accountContentKey: string;
  readonly machineId: string;
  readonly machineSigningPublicKey: string;
  readonly machineExchangePublicKey: string;
  readonly machineDisplayName?: string;
  readonly hostInstanceId?: string;
}

/** A computer of the account as the host's store holds it. */
export interface PairableMachine {
  readonly id: string;
  readonly active: boolean;
  readonly metadata?: {
    readonly signingPublicKey?: unknown;
    readonly keyExchangePublicKey?: unknown;
    readonly hostInstanceId?: unknown;
    readonly displayName?: unknown;
  } | null;
}

type MachineWithKeys = PairableMachine & {
  readonly metadata: { readonly signingPublicKey: string; readonly keyExchangePublicKey: string };
};

/**
 * Builds the plaintext to seal for the new device. Without `machineId`, there must be exactly one
 * candidate machine.
 */
export function buildDevicePairingBundle(
  accountContentKey: Uint8Array,
  machines: ReadonlyMap<string, PairableMachine> | Readonly<Record<string, PairableMachine>>,
  machineId?: string | null,
): Uint8Array {
  if (accountContentKey.length !== 32) throw new Error("The account content key is invalid.");
  const all: Iterable<PairableMachine> =
    machines instanceof Map ? machines.values() : Object.values(machines);
  const candidates = [...all].filter(hasPairingKeys);
  const machine = machineId
    ? candidates.find(({ id }) => id === machineId)
    : onlyMachine(candidates);
  if (!machine) {
    throw new Error(
      machineId
        ? "This machine is missing its pairing keys. Check its connection in Settings > Machines and try again."
        : "Pairing requires exactly one selected machine. Stop duplicate machines and try again.",
    );
  }
  const { id, metadata } = machine;
  const identity = normalizePairedMachineIdentity({ ...metadata, machineId: id });
  const bundle: DevicePairingBundle = {
    format: DEVICE_PAIRING_BUNDLE_FORMAT,
    accountContentKey: encodeBase64(accountContentKey),
    machineId: id,
    machineSigningPublicKey: metadata.signingPublicKey.trim(),
    machineExchangePublicKey: metadata.keyExchangePublicKey.trim(),
    machineDisplayName: identity?.displayName,
    hostInstanceId: identity?.hostInstanceId,
  };
  return encodeUtf8(JSON.stringify(bundle));
}

/**
 * Decrypts the bundle that the computer sealed for this device. `failures` holds the error messages
 * to throw.
 */
export function openDevicePairingBundle(
  envelope: Uint8Array,
  privateKey: Uint8Array,
  failures: { readonly tooShort: string; readonly unreadable: string },
): DevicePairingBundle {
  if (envelope.length <= ENVELOPE_HEAD_BYTES) throw new Error(failures.tooShort);
  const plaintext = decryptBox(envelope, privateKey);
  try {
    return parseDevicePairingBundle(plaintext ?? new Uint8Array());
  } catch {
    throw new Error(failures.unreadable);
  } finally {
    wipe(plaintext);
  }
}

export function parseDevicePairingBundle(bytes: Uint8Array): DevicePairingBundle {
  const parsed = v.safeParse(bundleSchema, parseJson(decodeUtf8(bytes) ?? ""));
  if (!parsed.success) throw new Error("The sealed pairing bundle is invalid.");
  const { machineId, hostInstanceId, machineDisplayName: displayName } = parsed.output;
  const identity = normalizePairedMachineIdentity({ machineId, hostInstanceId, displayName });
  return {
    ...parsed.output,
    machineDisplayName: identity?.displayName,
    hostInstanceId: identity?.hostInstanceId,
  };
}

export function pairedMachineIdentityFromBundle(
  bundle: DevicePairingBundle,
): PairedMachineIdentity {
  const { machineId, machineDisplayName: displayName } = bundle;
  return normalizePairedMachineIdentity({ ...bundle, displayName }) ?? { machineId };
}

function hasPairingKeys(machine: PairableMachine): machine is MachineWithKeys {
  const { id, metadata } = machine;
  return [id, metadata?.signingPublicKey, metadata?.keyExchangePublicKey].every((text) =>
    v.is(trimmedText, text),
  );
}

/** Returns the only active machine or, if none is active, the only machine. */
function onlyMachine(machines: readonly MachineWithKeys[]): MachineWithKeys | undefined {
  const active = machines.filter((machine) => machine.active);
  const choice = active.length > 0 ? active : machines;
  return choice.length === 1 ? choice[0] : undefined;
}
