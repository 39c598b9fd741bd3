import { isRecord } from "@zanvo/zoda/lib/records";

/** An object of the public API, as the server sent it. */
export type PublicDto = Record<string, unknown>;

export function parsePublicDto(value: unknown): PublicDto {
  if (!isRecord(value)) throw new TypeError("public dto must be an object");
  return value as PublicDto;
}

/**
 * The server may add enum values at any time, so any string is accepted. `_known` only types the
 * result with the values that this client recognizes.
 */
export function parseExtensibleEnum<Known extends string>(
  value: unknown,
  _known: readonly Known[],
): Known | "unknown" | (string & {}) {
  return typeof value === "string" ? value : "unknown";
}
