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
const MISSING_IN_HERMES: Readonly<Record<string, readonly string[]>> = {
  globalThis: ["FinalizationRegistry", "Iterator", "WebAssembly"],
  Intl: ["DisplayNames", "ListFormat", "Locale", "PluralRules", "RelativeTimeFormat", "Segmenter"],
  Map: ["groupBy"],
  Object: ["groupBy"],
  "Array.prototype": ["toSorted"],
  // What all typed arrays share, and all iterators.
  "Object.getPrototypeOf(Uint8Array.prototype)": ["toReversed", "toSorted", "with"],
  "Object.getPrototypeOf(Object.getPrototypeOf([].values()))": [
    "drop",
    "every",
    "filter",
    "find",
    "flatMap",
    "forEach",
    "map",
    "reduce",
    "some",
    "take",
    "toArray",
  ],
};

/** Hermes calls what `finally` is given without a check, and knows no "v" flag. */
const HERMES_BEHAVIOUR = `
  Promise.prototype.finally = function (work) {
    return this.then(
      (value) => Promise.resolve(work()).then(() => value),
      (error) => Promise.resolve(work()).then(() => { throw error; }),
    );
  };
  RegExp = new Proxy(RegExp, {
    construct(target, [source, flags], constructor) {
      if (String(flags).includes("v")) throw new SyntaxError("Invalid flags");
      return Reflect.construct(target, [source, flags], constructor);
    },
  });
`;

export function createRealm(): Realm {
  const globals: Record<string, unknown> = {};
  const context = createContext(globals);
  const run = (script: string, filename: string): unknown =>
    runInContext(script, context, { filename });
  for (const [owner, names] of Object.entries(MISSING_IN_HERMES)) {
    for (const name of names) run(`delete ${owner}.${name}`, "realm");
  }
  run(HERMES_BEHAVIOUR, "realm");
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
