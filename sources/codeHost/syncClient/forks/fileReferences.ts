/** Reads the addresses under which a transcript names generated files. */

const FILE_REF = /^file_[\w-]{1,59}$/i;
const FILE_PATH = /^\/v1\/files\/(file_[\w-]{1,59})$/i;
const SESSION_ARTIFACT_PATH = /^\/v3\/sessions\/([^/?#]+)\/artifacts\/(file_[\w-]{1,59})$/i;
const HTTP_ORIGIN = /^https?:\/\/[^/?#]+(?=\/)/i;
const MAX_FILE_URL_LENGTH = 2048;

export interface FileReference {
  readonly ref: string;
  readonly referencedSessionId?: string;
  /** Addresses on other origins under which file events offered the file. */
  readonly originalUrls?: readonly string[];
}

export function invalidReferenceError(): Error {
  return new Error("This generated-file reference cannot be verified. Nothing was forked.");
}

export function forkArtifactPath(ref: string): string {
  if (!FILE_REF.test(ref)) throw invalidReferenceError();
  return `/v1/files/${ref}`;
}

/** The file that a path, or an address on the server's own origin, names. */
export function parseReference(token: string, serverUrl: string): FileReference | null {
  const address = resolveAddress(token, serverUrl);
  if (!address?.isOnServer) return null;
  const [, fileRef] = FILE_PATH.exec(address.path) ?? [];
  if (fileRef) return { ref: fileRef };
  const [, sessionId, ref] = SESSION_ARTIFACT_PATH.exec(address.path) ?? [];
  if (!sessionId || !ref) return null;
  try {
    return { ref, referencedSessionId: decodeURIComponent(sessionId) };
  } catch {
    throw invalidReferenceError();
  }
}

/** A file event may name another origin, but its path must be spelled canonically. */
export function parseFileEventReference(url: string, serverUrl: string): FileReference | null {
  const address = url.length <= MAX_FILE_URL_LENGTH && resolveAddress(url, serverUrl);
  if (!address) return null;
  const path = url.replace(HTTP_ORIGIN, "");
  const reference = parseReference(path, serverUrl);
  if (!reference || path !== canonicalPath(reference)) return null;
  return address.isOnServer ? reference : { ...reference, originalUrls: [url] };
}

function canonicalPath({ ref, referencedSessionId }: FileReference): string {
  return referencedSessionId === undefined
    ? forkArtifactPath(ref)
    : `/v3/sessions/${encodeURIComponent(referencedSessionId)}/artifacts/${ref}`;
}

/** Accepts a server-relative path or an http(s) address without credentials, query or fragment. */
function resolveAddress(token: string, serverUrl: string) {
  if (/[\s\\?#]/.test(token) || !/^(?:\/(?!\/)|https?:\/\/)/i.test(token)) return null;
  try {
    const url = new URL(token, serverUrl);
    if (!/^https?:$/.test(url.protocol) || url.username || url.password) return null;
    return { path: url.pathname, isOnServer: url.origin === new URL(serverUrl).origin };
  } catch {
    return null;
  }
}
