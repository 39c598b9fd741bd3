import { cleanup, configure, getConfig } from "@testing-library/react";
import { afterEach } from "vitest";

// jsdom brings a Uint8Array of its own, which the cryptography library refuses.
globalThis.Uint8Array = Object.getPrototypeOf(Buffer.prototype).constructor;

/** Taken before a test stops the clock. */
const inNextTurn = setImmediate;
const { asyncWrapper } = getConfig();

// React runs a component's effects a turn after it has drawn it. Without them, what a test has waited for
// may not answer a press yet.
configure({
  asyncWrapper: (wait) =>
    asyncWrapper(async () => {
      const result = await wait();
      await new Promise((resolve) => inNextTurn(resolve));
      return result;
    }),
});

afterEach(cleanup);
