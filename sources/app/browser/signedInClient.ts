/** Everything behind the gate, as one chunk that loads on demand. */
export { createAuthV3Runtime } from "@zanvo/zoda/accountRuntime/createAuthV3Runtime";
export { SignedInApp } from "../signedInApp";
