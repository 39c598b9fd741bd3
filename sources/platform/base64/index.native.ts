/*
 * Wraps the native base64 module so that decoding is strict: the decoded bytes are encoded again,
 * and text that differs from that result gives null.
 */
import { fromByteArray, toByteArray } from "react-native-quick-base64";
import type { DeviceBase64 } from "./index.web";

export type { DeviceBase64 };

export const deviceBase64: DeviceBase64 | null = {
  encode: (bytes) => fromByteArray(bytes),
  decode(text) {
    try {
      const bytes = toByteArray(text) as Uint8Array<ArrayBuffer>;
      // The decoder accepts both alphabets, whitespace and missing padding.
      return fromByteArray(bytes) === text ? bytes : null;
    } catch {
      return null;
    }
  },
};
