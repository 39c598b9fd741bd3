/** Hears the pairing datagrams that computers broadcast on the local network. */
export interface LanPairingListener {
  /** The text of the first datagram, or null when none came in time. */
  listen(milliseconds: number): Promise<string | null>;
}

/** Null where the device has no such listener. A page cannot hear datagrams. */
export function lanPairingListener(): LanPairingListener | null {
  return null;
}
