/*
 * Carries messages over a data channel in pieces of limited size. The sending side cuts a message
 * into self-describing fragments; the receiving side validates each header, buffers a copy of the
 * payload under its message id and joins the pieces once all indexes are present. Both sides
 * derive the fragment count from the message length with the same function, so a header whose
 * numbers disagree is refused before anything is buffered. Message ids must be distinct among a
 * sender's unfinished messages, because the id alone selects the buffer.
 */
import { wipe } from "@zanvo/zoda/lib/bytes";

/**
 * Splits data-channel messages into fragments and reassembles them. Integers are big-endian:
 *
 *   0 magic "ZNVF"   4 version   5 flags   6 message id   10 fragment index   12 fragment count
 *   14 length of the whole message   18 payload
 *
 * Every fragment but the last is full.
 */
export const DATA_CHANNEL_FRAGMENT_PAYLOAD_BYTES = 32_768;
/**
 * Equals 32 full fragments, so index and count fit easily in their 16-bit fields.
 */
export const DATA_CHANNEL_MAX_MESSAGE_BYTES = 1_048_576;

const HEADER_BYTES = 18;
const MAGIC = 0x5a4e5646;
const VERSION = 1;
const MAX_MESSAGE_ID = 0xffffffff;
/** Limits how much memory a peer can make this device hold. */
const MAX_INCOMPLETE_MESSAGES = 32;

type Bytes = Uint8Array<ArrayBuffer>;

/**
 * A message still being received. The first fragment to arrive, whatever its index, fixes the
 * total length and the count.
 */
interface MessageAssembly {
  readonly totalLength: number;
  readonly fragmentCount: number;
  readonly fragments: Map<number, Bytes>;
  receivedLength: number;
}

export function fragmentDataChannelMessage(messageId: number, bytes: Uint8Array): Bytes[] {
  // `setUint32` would silently wrap a larger number, turning 4,294,967,297 into 1.
  if (!Number.isInteger(messageId) || messageId < 1 || messageId > MAX_MESSAGE_ID) {
    throw new Error("Data-channel message id must be a non-zero uint32.");
  }
  if (bytes.length > DATA_CHANNEL_MAX_MESSAGE_BYTES) {
    throw new Error("Data-channel message exceeds the maximum size.");
  }
  const count = countFragments(bytes.length);
  return Array.from({ length: count }, (_, index) => {
    const start = index * DATA_CHANNEL_FRAGMENT_PAYLOAD_BYTES;
    // `subarray` stops at the end of the message: with 32,769 bytes, index 1 starts at 32,768 and
    // gets one byte.
    const payload = bytes.subarray(start, start + DATA_CHANNEL_FRAGMENT_PAYLOAD_BYTES);
    const fragment = new Uint8Array(HEADER_BYTES + payload.length);
    const header = new DataView(fragment.buffer);
    header.setUint32(0, MAGIC);
    // Byte 5, the flags, is never written and stays 0, the one value that the reader accepts.
    header.setUint8(4, VERSION);
    header.setUint32(6, messageId);
    header.setUint16(10, index);
    header.setUint16(12, count);
    header.setUint32(14, bytes.length);
    fragment.set(payload, HEADER_BYTES);
    return fragment;
  });
}

/**
 * Reassembles one peer's messages. Fragments of several messages may interleave and arrive in any
 * order. A rejected fragment leaves the buffered ones unchanged.
 */
export class DataChannelMessageReassembler {
  private readonly assemblies = new Map<number, MessageAssembly>();

  /** Returns the message, in a new buffer, once its last missing fragment has arrived. */
  accept(fragment: Uint8Array): Bytes | undefined {
    // All checks on the fragment itself come first, so a malformed one throws before it can take
    // up a slot.
    const { messageId, index, count, totalLength, payload } = readFragment(fragment);
    const assembly = this.assemblyFor(messageId, count, totalLength);
    if (assembly.fragments.has(index)) throw new Error("Duplicate data-channel fragment.");
    // The payload is a view of the caller's buffer. Copying it keeps later reuse of that buffer
    // from changing the message, and means that wiping touches only the reassembler's own bytes.
    assembly.fragments.set(index, new Uint8Array(payload));
    assembly.receivedLength += payload.length;
    // Indexes are distinct and below `count`, so this many entries means that none is missing.
    if (assembly.fragments.size < count) return undefined;

    try {
      return joinFragments(assembly);
    } finally {
      // Runs after the join has copied everything into a new buffer, and also when the join
      // throws, so the slot is freed either way.
      this.clearAssembly(messageId, assembly);
    }
  }

  clear(): void {
    for (const [messageId, assembly] of this.assemblies) this.clearAssembly(messageId, assembly);
  }

  clearAssembly(messageId: number, assembly: MessageAssembly): void {
    this.assemblies.delete(messageId);
    // The payloads must be wiped before the map is cleared, which drops the references to them.
    wipe(...assembly.fragments.values());
    assembly.fragments.clear();
    assembly.receivedLength = 0;
  }

  private assemblyFor(
    messageId: number,
    fragmentCount: number,
    totalLength: number,
  ): MessageAssembly {
    const known = this.assemblies.get(messageId);
    if (known) {
      if (known.totalLength !== totalLength || known.fragmentCount !== fragmentCount) {
        throw new Error("Data-channel fragment metadata changed within a message.");
      }
      return known;
    }
    // Reached only for an unknown id. Even a message of one fragment is refused while 32 others
    // are incomplete, because it needs an entry too.
    if (this.assemblies.size >= MAX_INCOMPLETE_MESSAGES) {
      throw new Error("Too many incomplete data-channel messages.");
    }
    const started = { totalLength, fragmentCount, fragments: new Map(), receivedLength: 0 };
    this.assemblies.set(messageId, started);
    return started;
  }
}

function readFragment(fragment: Uint8Array) {
  if (fragment.length < HEADER_BYTES) throw new Error("Data-channel fragment is truncated.");
  // The fragment may be a view into a larger buffer, so its own offset must be passed on.
  const header = new DataView(fragment.buffer, fragment.byteOffset, HEADER_BYTES);
  if (header.getUint32(0) !== MAGIC) throw new Error("Data-channel fragment has invalid magic.");
  if (header.getUint8(4) !== VERSION || header.getUint8(5) !== 0) {
    throw new Error("Data-channel fragment has an unsupported version or flags.");
  }
  const messageId = header.getUint32(6);
  const index = header.getUint16(10);
  const count = header.getUint16(12);
  const totalLength = header.getUint32(14);
  // The index test also rejects a count of 0.
  if (messageId === 0 || index >= count) {
    throw new Error("Data-channel fragment metadata is invalid.");
  }
  if (totalLength > DATA_CHANNEL_MAX_MESSAGE_BYTES) {
    throw new Error("Data-channel message exceeds the maximum size.");
  }
  if (count !== countFragments(totalLength)) {
    throw new Error("Data-channel fragment count does not match its message length.");
  }
  const payload = fragment.subarray(HEADER_BYTES);
  // For a message of 32,868 bytes, index 0 must carry 32,768 bytes and index 1 the remaining 100.
  const expectedLength =
    index < count - 1
      ? DATA_CHANNEL_FRAGMENT_PAYLOAD_BYTES
      : totalLength - index * DATA_CHANNEL_FRAGMENT_PAYLOAD_BYTES;
  if (payload.length !== expectedLength) {
    throw new Error("Data-channel fragment payload length is invalid.");
  }
  return { messageId, index, count, totalLength, payload };
}

function countFragments(messageLength: number): number {
  // An empty message gives 0 here without the minimum, and would then never be sent at all.
  return Math.max(1, Math.ceil(messageLength / DATA_CHANNEL_FRAGMENT_PAYLOAD_BYTES));
}

function joinFragments({ totalLength, fragmentCount, fragments, receivedLength }: MessageAssembly) {
  if (receivedLength !== totalLength) {
    throw new Error("Reassembled data-channel message length is invalid.");
  }
  const message = new Uint8Array(totalLength);
  for (let index = 0; index < fragmentCount; index += 1) {
    const payload = fragments.get(index);
    if (!payload) throw new Error("Data-channel message is missing a fragment.");
    // The position follows from the index, not from the order of arrival, and relies on every
    // fragment but the last being full.
    message.set(payload, index * DATA_CHANNEL_FRAGMENT_PAYLOAD_BYTES);
  }
  return message;
}
