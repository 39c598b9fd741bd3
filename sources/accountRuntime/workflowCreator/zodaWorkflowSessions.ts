/*
 * Binds the shared leases to one account: sessions open with the account's fields plus the
 * callbacks and signal from the leases, and activations are closed through its `authorizedFetch`.
 * The leases decide when either happens; no state is kept here.
 */
import { closeActivationFromCode } from "./creatorRequests";
import { openEmbeddedWorkflowSession, type WorkflowAccount } from "./embeddedWorkflowSession";
import { createEmbeddedWorkflowLeases, type ZodaWorkflowSessions } from "./workflowLeases";

/** The service through which the workflow designer gets its session for one account. */
export function createZodaWorkflowSessions(account: WorkflowAccount): ZodaWorkflowSessions {
  return createEmbeddedWorkflowLeases({
    openSession: (onActivationCreated, signal, revokeOpeningActivation) =>
      openEmbeddedWorkflowSession({
        ...account,
        onActivationCreated,
        signal,
        revokeOpeningActivation,
      }),
    revokeActivation: (activationId) =>
      closeActivationFromCode(account.authorizedFetch, activationId),
  });
}
