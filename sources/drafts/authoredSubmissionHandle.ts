/** The scope and handle of an unresolved authored submission, and their validation. */
import type {
  AuthoredSubmissionHandle,
  AuthoredSubmissionScope,
  AuthoredSubmissionSurface,
} from "@zanvo/zoda/host/accountServices";
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { isBoundedText, isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { sameAccount } from "@zanvo/zoda/records/ownerScope";

const MAX_ID_LENGTH = 128;
const MAX_SERVER_URL_LENGTH = 1024;
/**
 * Limits the whole handle in UTF-8 bytes, on top of the limits on single fields. A server URL of
 * 1000 "€" signs is within 1024 characters but takes 3000 bytes, so the handle is refused.
 */
const MAX_HANDLE_BYTES = 2048;
const HANDLE_KEYS = [
  "schemaVersion",
  "identity",
  "projectId",
  "surface",
  "workItemId",
  "idempotencyKey",
];

export function exceedsHandleSize(json: string): boolean {
  return encodeUtf8(json).length > MAX_HANDLE_BYTES;
}

/**
 * Throws on the first bad field and otherwise returns a fresh object, so later changes to the
 * caller's value do not affect it.
 */
export function validateSubmissionScope(value: unknown): AuthoredSubmissionScope {
  if (!hasExactly(value, ["accountId", "serverUrl", "projectId", "surface"])) {
    throw new Error("Authored submission scope contains unsupported fields.");
  }
  return {
    accountId: textField("accountId", value.accountId),
    serverUrl: textField("serverUrl", value.serverUrl, MAX_SERVER_URL_LENGTH),
    projectId: textField("projectId", value.projectId),
    surface: surfaceField(value.surface),
  };
}

/** Returns a copy with its keys in a fixed order, so that equal handles have equal JSON. */
export function validateSubmissionHandle(
  value: unknown,
  scope: AuthoredSubmissionScope,
): AuthoredSubmissionHandle {
  if (!hasExactly(value, HANDLE_KEYS)) {
    throw new Error("Authored submission handle contains unsupported fields.");
  }
  const { schemaVersion, identity } = value;
  // Both versions have the same fields, and the version is kept as given. Handles that differ only
  // in version therefore have different JSON.
  if (
    (schemaVersion !== 1 && schemaVersion !== 2) ||
    !hasExactly(identity, ["accountId", "serverUrl"])
  ) {
    throw new Error("Authored submission handle has an unsupported schema.");
  }
  // The order of these keys decides the JSON that the store compares, so it must not depend on the
  // input's order.
  const handle: AuthoredSubmissionHandle = {
    schemaVersion,
    identity: {
      accountId: textField("identity.accountId", identity.accountId),
      serverUrl: textField("identity.serverUrl", identity.serverUrl, MAX_SERVER_URL_LENGTH),
    },
    projectId: textField("projectId", value.projectId),
    surface: surfaceField(value.surface),
    workItemId: textField("workItemId", value.workItemId),
    idempotencyKey: textField("idempotencyKey", value.idempotencyKey),
  };
  // Measured on the rebuilt handle, since fields that are each short enough can still be too large
  // together.
  if (exceedsHandleSize(JSON.stringify(handle))) {
    throw new Error("Authored submission handle exceeds its size limit.");
  }
  if (!matchesScope(handle, scope)) {
    throw new Error("Authored submission handle does not match its storage scope.");
  }
  return handle;
}

/**
 * The work item and idempotency key are left out, because they tell apart handles within one
 * scope.
 */
function matchesScope(handle: AuthoredSubmissionHandle, scope: AuthoredSubmissionScope): boolean {
  return (
    sameAccount(handle.identity, scope) &&
    handle.projectId === scope.projectId &&
    handle.surface === scope.surface
  );
}

/** A plain object with these data properties and nothing else: no class, symbol or getter. */
function hasExactly(value: unknown, keys: readonly string[]): value is UnknownRecord {
  if (!isRecord(value)) return false;
  // Objects without a prototype are accepted too, but class instances are not, even with the right
  // keys.
  const prototype: unknown = Object.getPrototypeOf(value);
  // The count includes symbols and non-enumerable keys. With an equal count and each listed key
  // present, nothing else can be there, provided the list has no duplicates. A getter's descriptor
  // has no "value", so it fails without being run.
  return (
    (prototype === null || prototype === Object.prototype) &&
    Reflect.ownKeys(value).length === keys.length &&
    keys.every((key) => "value" in (Object.getOwnPropertyDescriptor(value, key) ?? {}))
  );
}

/**
 * The error names the field but leaves out its value.
 */
function textField(name: string, value: unknown, maximum = MAX_ID_LENGTH): string {
  if (!isBoundedText(value, maximum)) throw new Error(`Authored submission ${name} is invalid.`);
  return value;
}

function surfaceField(value: unknown): AuthoredSubmissionSurface {
  if (value === "composer" || value === "task-editor") return value;
  throw new Error("Authored submission surface is invalid.");
}
