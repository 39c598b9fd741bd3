/** Receives the pairing datagrams that computers broadcast on the local network. */
export interface LanPairingListener {
  /** Resolves with the first datagram's text, or null on timeout. */
  listen(milliseconds: number): Promise<string | null>;
}

/** Null where the device has no such listener. A web page cannot receive UDP. */
export function lanPairingListener(): LanPairingListener | null {
  return null;
}
