/**
 * Holds back frames that arrive early until the gap before them is filled. `accept` checks a
 * number before it stores anything, then releases the unbroken run that starts at the next
 * expected number.
 */
const DEFAULT_MAX_REORDERED_FRAMES = 256;

/**
 * Restores the sending order of one direction's decrypted frames and rejects replays. A rejected
 * frame leaves the window unchanged.
 */
export class ProtectedFrameReceiveWindow {
  /**
   * The lowest number not yet released. It only grows, and `clear` leaves it alone, so released
   * numbers stay refused.
   */
  private nextSequence = 1;
  private readonly pending = new Map<number, Uint8Array>();

  constructor(private readonly maxReorderedFrames = DEFAULT_MAX_REORDERED_FRAMES) {
    if (!Number.isSafeInteger(maxReorderedFrames) || maxReorderedFrames < 1) {
      throw new Error("Protected frame receive window must be a positive safe integer.");
    }
  }

  /** Returns the plaintexts that are now deliverable in order. */
  accept(sequence: number, plaintext: Uint8Array): Uint8Array[] {
    const isNew =
      Number.isSafeInteger(sequence) &&
      sequence >= this.nextSequence &&
      !this.pending.has(sequence);
    if (!isNew) throw new Error("The daemon sent a replayed protected frame.");
    // Bounds the pending map: with 1 next and the default size, 256 is accepted and 257 is
    // refused.
    if (sequence - this.nextSequence >= this.maxReorderedFrames) {
      throw new Error("The daemon sent a protected frame outside the receive window.");
    }
    this.pending.set(sequence, plaintext);

    const ready: Uint8Array[] = [];
    let next = this.pending.get(this.nextSequence);
    while (next) {
      this.pending.delete(this.nextSequence);
      this.nextSequence += 1;
      ready.push(next);
      next = this.pending.get(this.nextSequence);
    }
    return ready;
  }

  /**
   * Released frames have left the map, so wiping those is up to the caller.
   */
  clear(wipe?: (plaintext: Uint8Array) => void): void {
    if (wipe) for (const plaintext of this.pending.values()) wipe(plaintext);
    this.pending.clear();
  }
}
