/** The forms of the ids and other short strings in a provider catalog. */
import { isBuiltInCapability, isBuiltInProtocol } from "./registries";

/** The package that the host itself ships. */
export const BUILTIN_PACKAGE_ID = "builtin.llm";

function formTest(form: RegExp) {
  return (value: unknown): value is string => typeof value === "string" && form.test(value);
}

export const isPackageId = formTest(/^[a-z0-9][a-z0-9.-]{1,127}$/);
export const isProviderId = isPackageId;
/** A family's own id within its package; sign-in method ids have the same form. */
export const isFamilyLocalId = formTest(/^[a-z0-9][a-z0-9.-]{0,63}$/);
export const isCredentialFieldName = formTest(/^[A-Za-z][\w-]{0,63}$/);
export const isAccentColor = formTest(/^#[0-9a-fA-F]{6}$/);
export const isAssetDigest = formTest(/^sha256:[0-9a-f]{64}$/);

const hasAssetPathCharacters = formTest(/^[A-Za-z0-9][\w./-]*$/);

/** A package id, "/" and a local id, such as "builtin.llm/openai". */
export function isQualifiedId(value: unknown): value is string {
  if (typeof value !== "string") return false;
  const parts = value.split("/");
  return parts.length === 2 && isPackageId(parts[0]) && isFamilyLocalId(parts[1]);
}

export function isCapabilityId(value: unknown): value is string {
  return isBuiltInCapability(value) || isQualifiedId(value);
}

export function isProtocolId(value: unknown): value is string {
  return isBuiltInProtocol(value) || isQualifiedId(value);
}

export function isPackageRelativePath(value: unknown): value is string {
  return (
    hasAssetPathCharacters(value) &&
    value.split("/").every((segment) => segment !== "" && segment !== "." && segment !== "..")
  );
}
