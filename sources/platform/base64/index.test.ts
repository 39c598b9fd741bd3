import { expect, test, vi } from "vitest";
import { deviceBase64 } from "./index.native";

/** As lenient as the phone's decoder, which also drops the upper half of each character. */
vi.mock("react-native-quick-base64", () => ({
  fromByteArray: (bytes: Uint8Array) => Buffer.from(bytes).toString("base64"),
  toByteArray(text: string) {
    const ascii = Buffer.from(text, "latin1").toString("latin1");
    if (/[^\w+/= \t-]/.test(ascii)) throw new Error("Input is not valid base64-encoded data");
    return new Uint8Array(Buffer.from(ascii, "base64"));
  },
}));

test("the phone's codec reads only what it would write itself", () => {
  for (const text of ["", "QQ==", "QUI=", "+/+/"]) {
    const bytes = deviceBase64?.decode(text);
    // Empty text decodes to an empty array, which is truthy, so it is encoded too.
    expect(bytes && deviceBase64?.encode(bytes)).toBe(text);
  }
  for (const text of [
    "QQ",
    "QQ=",
    "QR==",
    "-_-_",
    "Q Q=",
    "QQ==\n",
    "QQ==QQ==",
    "QUJ\u0144",
    "%",
  ]) {
    expect(deviceBase64?.decode(text), text).toBeNull();
  }
});
