/** Format checks for the values of a mobile UI release: versions, ids, digests and tokens. */
const RUNTIME_VERSION = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;
const CHANNEL = /^[a-z][a-z0-9-]{0,31}$/;
const UPDATE_ID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
const DIGEST = /^[0-9a-f]{64}$/;
const SOURCE_COMMIT = /^[0-9a-f]{40}$/;
const RELEASE_VERSION = /^\d+\.\d+\.\d+(?:\.[1-9]\d*)?(?:[-+][0-9A-Za-z.-]+)?$/;
const TOKEN = /^[A-Za-z0-9_-]{32,128}$/;

export const isRuntimeVersion = textTest(RUNTIME_VERSION);
export const isChannel = textTest(CHANNEL);
/** A UUID in upper or lower case. */
export const isUpdateId = textTest(UPDATE_ID);
/** SHA-256 in lower-case hexadecimal. */
export const isDigest = textTest(DIGEST);
export const isSourceCommit = textTest(SOURCE_COMMIT);
export const isReleaseVersion = textTest(RELEASE_VERSION);
/** Nonces of acceptance commands and tokens of the native bridge. */
export const isToken = textTest(TOKEN);

export function isWholeNumber(
  value: unknown,
  minimum: number,
  maximum = Infinity,
): value is number {
  return (
    Number.isSafeInteger(value) && (value as number) >= minimum && (value as number) <= maximum
  );
}

export function isSameUpdate(left: unknown, right: unknown): boolean {
  return (
    typeof left === "string" &&
    typeof right === "string" &&
    left.toLowerCase() === right.toLowerCase()
  );
}

function textTest(form: RegExp): (value: unknown) => value is string {
  return (value): value is string => typeof value === "string" && form.test(value);
}
