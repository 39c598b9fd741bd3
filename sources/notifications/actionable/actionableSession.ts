/** Ties the center to one account session and to the consumers registered for that account. */
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import {
  configureActionableNotificationCenter,
  resetActionableNotificationCenter,
} from "./center/centerStore";
import { removeConsumerItems } from "./center/readState";
import { type RefreshLoop, startRefreshLoop } from "./center/refreshLoop";
import { DEFAULT_APPLICATION_ID } from "./items/itemTypes";
import { isSameScope, isValidScope } from "./transport/accountScope";
import {
  createScopedActionableNotificationTransport,
  type ScopedActionableNotificationTransport,
  type ScopedConsumerRegistration,
} from "./transport/scopedTransport";

const DEFAULT_CONSUMER_ID = "flow";
const DEFAULT_CONSUMER_APPLICATION_ID = "app.zanvo-workflow-designer";

export interface ActionableNotificationAccount extends RequestIdentity {
  /** Must add the account's credentials to every request. */
  readonly authorizedFetch: FetchFunction;
}

export interface ActionableNotificationConsumer extends Partial<ScopedConsumerRegistration> {
  /** Used when `serverUrl` is empty. */
  readonly serverBaseUrl?: string;
}

interface ActionableNotificationSession {
  readonly transport: ScopedActionableNotificationTransport;
  /** Absent while the session is being wired, so that its first registrations cause no refresh. */
  loop?: RefreshLoop;
}

interface RetainedNotificationConsumer {
  readonly registration: ScopedConsumerRegistration;
  unbindScoped?: () => void;
}

let activeSession: ActionableNotificationSession | null = null;
/** Outlive sessions: each is bound whenever a session of its account and server is attached. */
const retainedConsumers = new Map<string, RetainedNotificationConsumer>();

/** Replaces any earlier session. Returns the function to call when the account session ends. */
export function attachActionableNotificationSession(
  account: ActionableNotificationAccount,
  currentApplicationId = DEFAULT_APPLICATION_ID,
): () => void {
  if (!isValidScope(account)) {
    throw new Error(
      "An actionable notification session requires an explicit account and HTTP server scope.",
    );
  }
  endActiveSession();

  const { accountId, serverUrl, authorizedFetch } = account;
  const session: ActionableNotificationSession = {
    transport: createScopedActionableNotificationTransport({
      accountId,
      serverUrl,
      onChanged: () => session.loop?.request(),
    }),
  };
  configureActionableNotificationCenter({ currentApplicationId, transport: session.transport });
  activeSession = session;
  session.transport.registerConsumer({
    applicationId: currentApplicationId,
    accountId,
    serverUrl,
    authorizedFetch,
  });
  for (const consumer of retainedConsumers.values()) bind(consumer);
  session.loop = startRefreshLoop();
  session.loop.request();

  return () => {
    if (activeSession === session) endActiveSession();
  };
}

/** A consumer of another account or server than the active session's is ignored, also later. */
export function registerActionableNotificationConsumer(
  consumer: ActionableNotificationConsumer,
): () => void {
  const scope = {
    accountId: consumer.accountId ?? "",
    serverUrl: consumer.serverUrl || consumer.serverBaseUrl || "",
  };
  if (!isValidScope(scope) || (activeSession && !isSameScope(activeSession.transport, scope)))
    return () => {};

  const id = consumer.id || consumer.applicationId || DEFAULT_CONSUMER_ID;
  const applicationId = consumer.applicationId || DEFAULT_CONSUMER_APPLICATION_ID;
  const retained: RetainedNotificationConsumer = {
    registration: { ...consumer, ...scope, id, applicationId },
  };
  retainedConsumers.get(id)?.unbindScoped?.();
  retainedConsumers.set(id, retained);
  bind(retained);

  return () => {
    if (retainedConsumers.get(id) !== retained) return;
    retainedConsumers.delete(id);
    retained.unbindScoped?.();
    if (activeSession && isSameScope(activeSession.transport, scope)) removeConsumerItems(id);
  };
}

/** For moments at which news is likely. Where the control hub is connected, it announces them itself. */
export function requestActionableNotificationRefresh(): void {
  activeSession?.loop?.request();
}

export function getActiveActionableNotificationSession(): RequestIdentity | null {
  if (!activeSession) return null;
  const { accountId, serverUrl } = activeSession.transport;
  return { accountId, serverUrl };
}

export function getScopedActionableNotificationTransport(): ScopedActionableNotificationTransport | null {
  return activeSession?.transport ?? null;
}

/** The scoped transport itself refuses a consumer of another account or server. */
function bind(consumer: RetainedNotificationConsumer): void {
  consumer.unbindScoped = activeSession?.transport.registerConsumer(consumer.registration);
}

function endActiveSession(): void {
  activeSession?.loop?.stop();
  activeSession?.transport.dispose();
  activeSession = null;
  resetActionableNotificationCenter();
}
