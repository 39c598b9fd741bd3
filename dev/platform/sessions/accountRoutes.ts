/** The routes of everything around the sessions: machines and their pairing, projects, workspaces, models. */
import * as v from "valibot";
import { Refusal } from "../refusal";
import type { HostedAccount } from "./hostedAccount";
import { modelsOf, pricesOf } from "./models";
import type { AccountRoutes } from "./routes";

/**
 * Fields beyond these two are kept and handed on to the workspaces. PATCH uses the partial form,
 * where both may be absent but must still be strings when sent.
 */
const workspaceSchema = v.looseObject({ title: v.string(), cwd: v.string() });
/**
 * A request that lacks either field gets a 400 before the pairing is looked at.
 */
const approvalSchema = v.object({ verificationZoda: v.string(), encryptedContentKey: v.string() });

/** The lists of the account's bootstrap document. */
export function bootstrapOf({ machine, sessions, workspaces }: HostedAccount) {
  // An account has one machine and one project, yet both are wrapped in lists, as in the list
  // routes below.
  return {
    machines: [machine.toRow()],
    projects: [workspaces.project],
    workspaces: workspaces.list(),
    sessions: sessions.list().map((session) => session.toRow()),
  };
}

/**
 * Handlers return plain objects or arrays, which serveRoutes turns into JSON, and throw a Refusal
 * for anything they reject.
 */
export const accountRoutes: AccountRoutes<HostedAccount> = {
  "GET /v1/machines": ({ account }) => ({ machines: [account.machine.toRow()] }),

  "POST /v3/local/machine-pairing/claim": ({ account }) => ({
    available: true,
    pairing: account.machine.pairing,
  }),

  "POST /v3/machine-pairings/:id/approve": async ({ account: { machine }, param, body }) => {
    const { verificationZoda, encryptedContentKey } = await body(approvalSchema);
    // Read after the body has arrived, so the state tested below is not one from before that wait.
    const { pairing } = machine;
    // The id in the path and the code in the body must both belong to the current pairing. Either
    // mismatch gives the same 404.
    if (param("id") !== pairing.pairingId || verificationZoda !== pairing.verificationZoda) {
      throw new Refusal(404, "pairing_not_found");
    }
    // Two windows may both approve; the first key stays.
    if (pairing.state !== "approved") await machine.receiveContentKey(encryptedContentKey);
    // Read from the machine again, because the pairing taken above dates from before the key was
    // received and may still say "claimed".
    return machine.pairing;
  },

  "GET /v1/projects": ({ account, query }) =>
    query.get("scope") === "work" ? [] : [account.workspaces.project],

  "GET /v1/projects/:id": ({ account, param }) => {
    const { project } = account.workspaces;
    // The account's single project is the only id that can match.
    if (param("id") !== project.id) throw new Refusal(404, "project_not_found");
    return project;
  },

  "GET /v1/execution-environments": ({ account }) => ({
    executionEnvironments: [account.workspaces.environment],
  }),

  "GET /v1/execution-environments/:id": ({ account, param }) =>
    account.workspaces.requireEnvironment(param("id")),

  "GET /v1/workspaces": ({ account }) => ({ workspaces: account.workspaces.list() }),

  "POST /v1/workspaces": async ({ account, body }) =>
    account.workspaces.create(await body(workspaceSchema)),

  "PATCH /v1/workspaces/:id": async ({ account, param, body }) =>
    account.workspaces.update(param("id"), await body(v.partial(workspaceSchema))),

  "DELETE /v1/workspaces/:id": ({ account, param }) => {
    // The success below is reached only when this call does not throw.
    account.workspaces.delete(param("id"));
    return { success: true };
  },

  "GET /v1/llm/models": ({ query }) => ({
    models: modelsOf(query.get("integration_account_id")),
    catalogModels: [],
    stale: false,
  }),

  "GET /v1/llm/model-prices": ({ query }) => ({ models: pricesOf(query.getAll("ids")) }),

  "GET /v1/background-tasks": () => ({ tasks: [] }),
};
