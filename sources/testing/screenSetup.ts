import { cleanup, configure, getConfig } from "@testing-library/react";
import { afterEach } from "vitest";

// jsdom has its own Uint8Array, which the cryptography library rejects.
globalThis.Uint8Array = Object.getPrototypeOf(Buffer.prototype).constructor;

/** Captured before a test can install fake timers. */
const inNextTurn = setImmediate;
const { asyncWrapper } = getConfig();

configure({
  // What appears within milliseconds can take seconds on a busy machine.
  asyncUtilTimeout: 5000,
  // React runs effects one tick after rendering. Wait for that tick too, or an element that a test
  // has just found may not respond to a press yet.
  asyncWrapper: (wait) =>
    asyncWrapper(async () => {
      const result = await wait();
      await new Promise((resolve) => inNextTurn(resolve));
      return result;
    }),
});

afterEach(cleanup);
