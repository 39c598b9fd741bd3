/*
 * Fetches the models on offer for a session's machine and integration account and stores them
 * under the session. The owner scope and the account are noted before the request and compared
 * again after it, so an answer to an earlier choice is dropped. A failure is reported through the
 * context and turned into false, which also stands for a host without server persistence and for
 * an empty list.
 */
import { isRecord } from "@zanvo/zoda/lib/records";
import { requestQuery } from "@zanvo/zoda/server/requestPath";
import { normalizeServedModels, sameServedModels } from "@zanvo/zoda/sessions/servedModels";
import { selectedIntegrationAccount } from "@zanvo/zoda/sessions/sessionRecord";
import {
  getSessionServedModels,
  setSessionServedModels,
} from "@zanvo/zoda/sessions/sessionServedModels";
import { readSettled } from "@zanvo/zoda/sync/settledReads";
import { type HostContext, isCurrentOwner } from "../hostContext";
import { nothingSentError } from "../syncClient/readContext";
import { getSessionMachineId } from "./sessionRuntime";

/** Reads the models of the session's machine and integration account. Never rejects. */
export async function refreshServedModels(
  context: HostContext,
  sessionId: string,
): Promise<boolean> {
  if (!context.serverPersistence) return false;
  try {
    const owner = context.readCurrentOwnerScope();
    const selectedAccount = () =>
      selectedIntegrationAccount(context.store.getSnapshot().sessions.get(sessionId));
    const integrationAccountId = selectedAccount();
    const query = requestQuery({
      machine_id: getSessionMachineId(context, sessionId),
      integration_account_id: integrationAccountId,
    });
    const listed = await readSettled("llm", `servedModels:${query}`, async () => {
      // Checked right before the fetch, so a change of owner between the call and the read sends
      // no request.
      if (!isCurrentOwner(context, owner)) throw nothingSentError();
      const body = await context.api.fetchJson(`/v1/llm/models${query}`);
      if (!isRecord(body)) throw new Error("The server returned an invalid model list.");
      return body.models;
    });
    if (!isCurrentOwner(context, owner) || selectedAccount() !== integrationAccountId) return false;

    // With account i1 a model is stored with integrationAccountId i1; without an account it stays
    // untagged.
    const models = normalizeServedModels(listed).map((model) =>
      integrationAccountId ? { ...model, integrationAccountId } : model,
    );
    // An empty list leaves the models stored earlier in place.
    if (models.length === 0) return false;
    // An equal list is not written, so readers that compare by reference see no change.
    if (!sameServedModels(getSessionServedModels(sessionId), models))
      setSessionServedModels(sessionId, models);
    return true;
  } catch (error) {
    context.reportError("Failed to refresh served models.", error);
    return false;
  }
}
