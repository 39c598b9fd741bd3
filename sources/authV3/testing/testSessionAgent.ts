/*
 * Provides a session agent for tests whose methods answer with fixed values, apart from the given
 * `bootstrap`, and append their name and any material to one shared list.
 */
import type {
  AccountSessionAgent,
  AccountSessionMaterial,
} from "../session/accountSessionAgentTypes";

/** A fake session agent that records its calls in order. */
export interface TestSessionAgent extends AccountSessionAgent {
  readonly asked: (readonly [operation: keyof AccountSessionAgent, AccountSessionMaterial?])[];
}

export function createTestSessionAgent(bootstrap: unknown = null): TestSessionAgent {
  const asked: TestSessionAgent["asked"] = [];
  return {
    asked,
    async prepareSession(material) {
      asked.push(["prepareSession", material]);
      return { proofPublicKey: "proof key", sessionTimestampMs: 1234, sessionSignature: "signed" };
    },
    async adoptCreatedAccount(material) {
      asked.push(["adoptCreatedAccount", material]);
      return { bootstrap };
    },
    // Rejects once the call is recorded, so the code under test has to cope with an abort that
    // fails.
    async abortPreparedSession() {
      asked.push(["abortPreparedSession"]);
      throw new Error("nothing was prepared");
    },
  };
}
