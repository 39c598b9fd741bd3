import { createContext, runInContext } from "node:vm";

/** The phone's JavaScript realm: its own globals, sharing no objects with the test. */
export interface Realm {
  readonly globals: Record<string, unknown>;
  run(script: string, fileName: string): unknown;
  /** Native modules must return objects, bytes and errors that belong to this realm. */
  object<Value extends object>(value: Value): Value;
  buffer(bytes: Uint8Array): ArrayBuffer;
  bytes(bytes: Uint8Array): Uint8Array;
  error(message: string): Error;
}

/** Node has these and Hermes may not, so a use of them must fail here too. */
const MISSING_IN_HERMES = [
  "Array.prototype.toSorted",
  "Intl.DisplayNames",
  "Intl.ListFormat",
  "Intl.Locale",
  "Intl.PluralRules",
  "Intl.RelativeTimeFormat",
  "Intl.Segmenter",
  "globalThis.FinalizationRegistry",
  "globalThis.WebAssembly",
];

export function createRealm(): Realm {
  const globals: Record<string, unknown> = {};
  const context = createContext(globals);
  const run = (script: string, filename: string): unknown =>
    runInContext(script, context, { filename });
  for (const name of MISSING_IN_HERMES) run(`delete ${name}`, "realm");
  const [Json, Buffer, Bytes, Failure] = run("[JSON, ArrayBuffer, Uint8Array, Error]", "realm") as [
    JSON,
    ArrayBufferConstructor,
    Uint8ArrayConstructor,
    ErrorConstructor,
  ];

  function buffer(bytes: Uint8Array): ArrayBuffer {
    const copy = new Buffer(bytes.length);
    new Uint8Array(copy).set(bytes);
    return copy;
  }

  return {
    globals,
    run,
    object: (value) => Json.parse(JSON.stringify(value)),
    buffer,
    bytes: (bytes) => new Bytes(buffer(bytes)),
    error: (message) => new Failure(message),
  };
}
