import { cleanup } from "@testing-library/react";
import { afterEach } from "vitest";

// jsdom brings a Uint8Array of its own, which the cryptography library refuses.
globalThis.Uint8Array = Object.getPrototypeOf(Buffer.prototype).constructor;

afterEach(cleanup);
