/** The code server's provider routes: catalog, artwork, integration accounts and managed sign-in. */
import * as v from "valibot";
import { Refusal } from "../refusal";
import { type AccountRoutes, newId } from "../sessions/routes";
import { ARTWORK_FILES, PROVIDER_CATALOG } from "./catalog";

interface IntegrationAccount {
  readonly id: string;
  readonly provider: string;
  readonly authMethodId: string;
  readonly label: string;
}

/**
 * Both maps belong to one account, so a continuation id from one account is unknown to another.
 */
interface ProviderData {
  readonly integrations: Map<string, IntegrationAccount>;
  /** Managed sign-ins in progress: the step that each continuation id waits at. */
  readonly signIns: Map<string, "page" | "choice">;
}

const PLANS = [
  { id: "personal", label: "Personal" },
  { id: "team", label: "Team", description: "Billed to the organisation." },
];

/**
 * An empty apiKey is refused with a 400, while a missing label is stored as an empty one.
 */
const newIntegration = v.object({
  provider: v.string(),
  authMethodId: v.string(),
  label: v.optional(v.string(), ""),
  credentials: v.object({ apiKey: v.pipe(v.string(), v.nonEmpty()) }),
});

/** A first connection has no body. */
const connectAction = v.nullable(
  v.object({
    action: v.picklist(["begin", "complete", "cancel"]),
    continuationId: v.optional(v.string()),
    choiceId: v.optional(v.string()),
  }),
);

/**
 * Keyed by the account object itself, not by an id. The entries last as long as that object does,
 * and a second object for the same account would start with no integrations.
 */
const dataByAccount = new WeakMap<object, ProviderData>();

export const providerRoutes: AccountRoutes<object> = {
  "GET /v1/llm/providers": () => PROVIDER_CATALOG,

  "GET /v1/llm/provider-family-assets/:digest": ({ param }) => {
    // Compares the bare hash, as snapshotFamily writes it into the asset URLs.
    const file = ARTWORK_FILES.find(({ sha256 }) => sha256 === param("digest"));
    if (!file) throw new Refusal(404, "not_found");
    return new Response(file.bytes, { headers: { "content-type": file.mediaType } });
  },

  "GET /v1/integrations": ({ account }) => ({
    accounts: [...dataOf(account).integrations.values()],
  }),

  // The scripted agents need no key, so it is required and then discarded.
  "POST /v1/integrations": async ({ account, body }) => {
    const { provider, authMethodId, label } = await body(newIntegration);
    // Called only for its 404, so that no account is stored for a method that the catalog does not
    // list.
    findMethod(provider, authMethodId);
    return addIntegration(dataOf(account), { provider, authMethodId, label });
  },

  "DELETE /v1/integrations/:id": ({ account, param }) => {
    // Map.delete returns false for an id that is not there, so deleting the same integration twice
    // gives 204 and then 404.
    if (!dataOf(account).integrations.delete(param("id"))) throw new Refusal(404, "not_found");
    return new Response(null, { status: 204 });
  },

  "POST /v1/llm/providers/:provider/auth-methods/:method/connect": async ({
    account,
    param,
    body,
  }) => {
    const [provider, authMethodId] = [param("provider"), param("method")];
    // An unknown method gets findMethod's 404 first. Of the known ones, "account" of the local
    // provider passes, while "api-key" and "openrouter-account" get the 400.
    if (!findMethod(provider, authMethodId).transports.includes("host-managed")) {
      throw new Refusal(400, "not_server_managed", "The server does not run this sign-in method.");
    }
    return advanceSignIn(dataOf(account), { provider, authMethodId }, await body(connectAction));
  },
};

/** A managed sign-in opens a page, then asks for a plan, then stores the account. */
function advanceSignIn(
  data: ProviderData,
  method: Pick<IntegrationAccount, "provider" | "authMethodId">,
  request: v.InferOutput<typeof connectAction>,
): object {
  // readBody turns an empty body into null, which connectAction allows. Each begin makes a new
  // continuation and leaves earlier ones waiting, so several sign-ins can run side by side.
  if (!request || request.action === "begin") {
    const continuationId = newId("signin");
    data.signIns.set(continuationId, "page");
    const url = `https://provider.zanvo.example/sign-in/${continuationId}`;
    return { kind: "host-action", action: "open-url", continuationId, url };
  }
  const { action, continuationId = "", choiceId } = request;
  const step = data.signIns.get(continuationId);
  // Completed, cancelled and invented ids are alike absent from the map and get this same answer.
  if (!step) throw new Refusal(404, "sign_in_unknown", "This sign-in has ended. Start it again.");
  if (action === "cancel") {
    data.signIns.delete(continuationId);
    return { ok: true };
  }
  // The first "complete" means that the page is done. It only moves the step on, and a choiceId
  // sent with it is ignored; the second "complete" has to carry the choice.
  if (step === "page") {
    data.signIns.set(continuationId, "choice");
    return {
      kind: "continuation",
      continuation: { id: continuationId, kind: "plan", label: "Choose a plan", choices: PLANS },
    };
  }
  const plan = PLANS.find(({ id }) => id === choiceId);
  // The step stays at "choice" after this refusal, so the client can send another plan with the
  // same continuation id.
  if (!plan) throw new Refusal(400, "choice_unknown", "Choose one of the offered plans.");
  // Without this, a repeated "complete" would store a second account.
  data.signIns.delete(continuationId);
  // The account is named after the plan: choiceId "team" gives the label "Team".
  return { kind: "server-stored", account: addIntegration(data, { ...method, label: plan.label }) };
}

function findMethod(providerId: string, methodId: string) {
  const provider = PROVIDER_CATALOG.providers.find(({ id }) => id === providerId);
  // With an unknown provider the optional chaining gives undefined, so a wrong provider and a
  // wrong method end in the same 404.
  const method = provider?.authMethods.find(({ id }) => id === methodId);
  if (!method) throw new Refusal(404, "method_unknown", "The provider has no such sign-in method.");
  return method;
}

function addIntegration(
  data: ProviderData,
  fields: Omit<IntegrationAccount, "id">,
): IntegrationAccount {
  // The map key and the row's own id must be the same, because clients delete by the id that they
  // were shown.
  const integration = { id: newId("integration"), ...fields };
  data.integrations.set(integration.id, integration);
  return integration;
}

function dataOf(account: object): ProviderData {
  const data = dataByAccount.get(account) ?? { integrations: new Map(), signIns: new Map() };
  // The first call stores the empty maps. Later calls write the same object back, so all handlers
  // of an account change the same data.
  dataByAccount.set(account, data);
  return data;
}
