let pendingLink: string | null = null;

/** Holds a pairing link until the setup screen is ready to consume it. */
export function rememberPendingDevicePairing(link: string): void {
  pendingLink = link;
}

/** Returns the pending link and clears it. */
export function consumePendingDevicePairing(): string | null {
  const link = pendingLink;
  pendingLink = null;
  return link;
}
