let pendingLink: string | null = null;

/** Keeps a pairing link until the setup screen is there to take it. */
export function rememberPendingDevicePairing(link: string): void {
  pendingLink = link;
}

/** Gives the kept link once. */
export function consumePendingDevicePairing(): string | null {
  const link = pendingLink;
  pendingLink = null;
  return link;
}
