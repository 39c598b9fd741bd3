/** Makes the two artwork files of a provider family. */
import { createHash } from "node:crypto";
import { crc32, deflateSync } from "node:zlib";

export interface ArtworkFile {
  readonly mediaType: string;
  readonly bytes: Buffer<ArrayBuffer>;
  /** In hexadecimal. */
  readonly sha256: string;
}

const PNG_SIDE = 96;

export function svgFile(markup: string): ArtworkFile {
  return artworkFile("image/svg+xml", Buffer.from(markup));
}

/** A filled circle in one colour, such as "#7C5CFF". */
export function pngDisc(color: string): ArtworkFile {
  // "#7C5CFF" becomes [124, 92, 255].
  const rgb = [...Buffer.from(color.slice(1), "hex")];
  const radius = PNG_SIDE / 2;
  const scanlines: number[] = [];
  // Counting from 0.5 measures from pixel centres. The corner pixel lies about 67 from the centre,
  // beyond the radius of 48, and so is transparent.
  for (let y = 0.5; y < PNG_SIDE; y += 1) {
    // With this byte, each row takes 1 + 96 × 4 = 385 bytes.
    scanlines.push(0); // No filter.
    for (let x = 0.5; x < PNG_SIDE; x += 1) {
      scanlines.push(...rgb, Math.hypot(x - radius, y - radius) < radius ? 255 : 0);
    }
  }
  // Bit depth 8 and colour type 6 (RGBA), then the standard compression and filter methods and no
  // interlacing.
  const eightBitRgba = Buffer.from([8, 6, 0, 0, 0]);
  return artworkFile(
    "image/png",
    Buffer.concat([
      Buffer.from("89504e470d0a1a0a", "hex"),
      pngChunk("IHDR", Buffer.concat([uint32(PNG_SIDE), uint32(PNG_SIDE), eightBitRgba])),
      pngChunk("IDAT", deflateSync(Buffer.from(scanlines))),
      pngChunk("IEND", Buffer.alloc(0)),
    ]),
  );
}

function artworkFile(mediaType: string, bytes: Buffer<ArrayBuffer>): ArtworkFile {
  return { mediaType, bytes, sha256: createHash("sha256").update(bytes).digest("hex") };
}

/**
 * The length counts only the data, but the checksum also covers the type. IEND thus has length 0
 * and a checksum of its four letters.
 */
function pngChunk(type: string, data: Buffer): Buffer {
  const content = Buffer.concat([Buffer.from(type), data]);
  return Buffer.concat([uint32(data.length), content, uint32(crc32(content))]);
}

/**
 * PNG stores its integers with the most significant byte first.
 */
function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}
