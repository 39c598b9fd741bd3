/** The account and server for which notifications are listed and answered. */
import { isFilledText } from "@zanvo/zoda/lib/records";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";

/** The form in which server URLs are compared; empty for anything but a plain HTTP(S) address. */
export function normalizeServerUrl(text: string | null | undefined): string {
  if (!text || !URL.canParse(text)) return "";
  const { protocol, username, password, search, hash, host, pathname } = new URL(text);
  if ((protocol !== "http:" && protocol !== "https:") || username || password || search || hash)
    return "";
  return `${protocol}//${host}${pathname.replace(/\/$/, "")}`;
}

export function isValidScope({ accountId, serverUrl }: RequestIdentity): boolean {
  return isFilledText(accountId) && normalizeServerUrl(serverUrl) !== "";
}

export function isSameScope(a: RequestIdentity, b: RequestIdentity): boolean {
  return (
    a.accountId === b.accountId &&
    normalizeServerUrl(a.serverUrl) === normalizeServerUrl(b.serverUrl)
  );
}
