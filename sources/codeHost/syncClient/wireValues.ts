/** Builds the sync client's requests and reads the fields of its responses. */
import {
  asRecord,
  finiteNumberOrNull,
  isFilledText,
  nullableString,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { timestampOr } from "@zanvo/zoda/lib/time";
import { randomUuid } from "@zanvo/zoda/platform/crypto";

export function jsonRequest(method: string, body: unknown): RequestInit & { body: string } {
  return { method, headers: { "Content-Type": "application/json" }, body: JSON.stringify(body) };
}

export function makeLocalId(): string {
  try {
    return randomUuid();
  } catch {
    // Browsers offer no UUIDs outside a secure context. A local id has to be unique, not secret.
    return `local-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 10)}`;
  }
}

/** Accepts a bare array, or an object that holds one at `key`. */
export function readRequiredArrayPayload(payload: unknown, key: string): readonly unknown[] {
  const list = Array.isArray(payload) ? payload : asRecord(payload)[key];
  if (!Array.isArray(list)) {
    throw new Error(`Malformed server response: expected an array at '${key}'.`);
  }
  return list;
}

export interface VersionedCiphertext {
  readonly version: number;
  readonly value: string | null;
}

export function versionedEncryptedOrNull(field: unknown): VersionedCiphertext | null {
  const record = asRecord(field);
  const version = finiteNumberOrNull(record.version);
  return version === null ? null : { version, value: nullableString(record.value) };
}

export function requiredString(record: UnknownRecord, key: string): string {
  const value = record[key];
  if (!isFilledText(value)) throw new Error(`Server response is missing '${key}'.`);
  return value;
}

export function requireSessionId(value: unknown, operation: string): string {
  if (!isFilledText(value)) throw new Error(`${operation} requires a non-empty session id.`);
  return value.trim();
}

/** The server writes 0 for "never". */
export function nullableTimestamp(value: unknown): number | null {
  return timestampOr(value, 0) || null;
}

export function booleanOr(value: unknown, fallback: boolean): boolean {
  return typeof value === "boolean" ? value : fallback;
}

/** Whether a request was refused with exactly this HTTP status and error code. */
export function isRefusal(error: unknown, status: number, zoda: string): boolean {
  const refusal = asRecord(error);
  return refusal.status === status && refusal.zoda === zoda;
}

/** The first of the named fields that is text. */
export function firstText(raw: UnknownRecord, ...names: readonly string[]): string | null {
  return names.map((name) => raw[name]).find((value) => typeof value === "string") ?? null;
}
