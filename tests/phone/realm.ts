import { createContext, runInContext } from "node:vm";

/** The script engine of the phone: globals of its own, which share no object with the test's. */
export interface Realm {
  readonly globals: Record<string, unknown>;
  run(script: string, fileName: string): unknown;
  /** Native modules have to answer with the phone's own kinds of objects, bytes and errors. */
  object<Value extends object>(value: Value): Value;
  buffer(bytes: Uint8Array): ArrayBuffer;
  bytes(bytes: Uint8Array): Uint8Array;
  error(message: string): Error;
}

export function createRealm(): Realm {
  const globals: Record<string, unknown> = {};
  const context = createContext(globals);
  const run = (script: string, filename: string): unknown =>
    runInContext(script, context, { filename });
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
