/** Carries out what the user did on the live summary: Open, Approve or Ask. */
import { ZANVO_ZODA_SCHEME } from "@zanvo/zoda/lib/appLinks";
import { quietly } from "@zanvo/zoda/lib/quietly";
import {
  asRecord,
  definedFields,
  finiteNumberOrNull,
  firstString,
  isOneOf,
  parseJson,
} from "@zanvo/zoda/lib/records";
import { buildZodaSessionNotificationDeepLink } from "@zanvo/zoda/notifications/delivery/sessions/sessionLinks";
import { isAppActive, onAppActiveChange } from "@zanvo/zoda/platform/appState";
import {
  isFreshAction,
  type ZanvoLiveApprovalReceipt,
  type ZanvoLiveApproveAction,
  zanvoLiveApprovalController,
} from "./liveApprovalController";
import { liveDependencies } from "./liveDependencies";
import { openZanvoLiveLink, ZANVO_LIVE_ASK_LINK, ZANVO_LIVE_OPEN_LINK } from "./liveLinks";
import { republishZanvoLive } from "./livePublisher";
import { normalizeAskText, offerQuickAsk } from "./liveQuickAsk";

/**
 * Serves both as the source of the action type and as the list that `parseActions` checks at run
 * time.
 */
const ACTION_TYPES = ["open", "approve", "ask"] as const;
const MAX_OPEN_LINK_LENGTH = 2048;

export interface ZanvoLiveAction extends ZanvoLiveApproveAction {
  readonly type: (typeof ACTION_TYPES)[number];
  readonly text?: string;
  readonly link?: string;
}

/**
 * "opened" also covers an Approve that was not carried out and an Ask that was dropped. It does
 * not prove that a screen appeared, because `open` swallows failures.
 */
export type ZanvoLiveActionResult = "opened" | "approved" | "asked" | "ignored";

/**
 * `token` is the fingerprint that the action carried. Tests can replace single members.
 */
export interface ZanvoLiveActionDeps {
  isApprovalPending(
    sessionId: string,
    requestId: string,
    token: string,
  ): Promise<boolean> | boolean;
  allow(sessionId: string, requestId: string, token: string): Promise<unknown>;
  openLink(link: string): Promise<unknown>;
  /** Where the user can review a request that was not approved. */
  approvalLink(sessionId: string, requestId: string): Promise<string | null>;
  now(): number;
}

export async function handleZanvoLiveAction(
  action: ZanvoLiveAction,
  overrides?: Partial<ZanvoLiveActionDeps>,
): Promise<ZanvoLiveActionResult> {
  const guarded = action.type === "approve";
  // Captured before the first await, so the pending check, the approval and the choice of link all
  // consult the same receipt, even if the account changes meanwhile.
  const receipt = guarded ? zanvoLiveApprovalController.capture(action) : null;
  // An override replaces just its own member: with another `approvalLink`, the default `openLink`
  // still applies the receipt's guard.
  const deps = { ...defaultActionDeps(receipt, guarded), ...overrides };
  switch (action.type) {
    case "open":
      // A missing, overlong or foreign link falls back to the drawer instead of failing.
      await open(isOwnLink(action.link) ? action.link : ZANVO_LIVE_OPEN_LINK, deps);
      return "opened";
    case "approve":
      return approve(action, deps);
    case "ask":
      return ask(action, deps);
    default:
      return "ignored";
  }
}

/** Pulls pending actions now, on each native event and whenever the app comes to the front. */
export function startZanvoLiveActionListener(): () => void {
  const native = liveDependencies.native();
  if (!native) return () => undefined;
  let stopped = false;

  const drain = (): void => {
    quietly(async () => {
      // Actions run one after another, and one that fails does not hold up the rest. The flag is
      // checked before each, so stopping lets a running action finish but starts no further one.
      for (const action of parseActions(await native.drainPendingActions())) {
        if (stopped) return;
        await handleZanvoLiveAction(action).catch(() => undefined);
      }
    });
    // Runs beside the actions rather than after them, so a slow approval does not delay the new
    // summary.
    quietly(async () => {
      // A push has replaced our summary with the server's, which carries no approval token.
      const replaced = isAppActive() && (await native.consumePushRendered?.()) === true;
      if (replaced && !stopped) republishZanvoLive();
    });
  };

  let subscription: { remove(): void } | undefined;
  quietly(() => {
    subscription = native.addListener("zanvoLiveAction", drain);
  });
  const unsubscribe = onAppActiveChange((active) => active && drain());
  // Picks up actions that were queued before the listener existed.
  drain();
  return () => {
    // Set first, so a drain that is still waiting for the native module does nothing with its
    // result. Clearing the controller also withdraws approvals that were already offered.
    stopped = true;
    zanvoLiveApprovalController.clear();
    quietly(() => subscription?.remove());
    unsubscribe();
  };
}

/**
 * Accepts JSON text or a parsed value, and one action or a list. An unknown type drops the action,
 * while an unusable field drops only that field: `{ type: "open", link: 7 }` still opens the
 * drawer.
 */
function parseActions(payload: unknown): ZanvoLiveAction[] {
  const value = typeof payload === "string" ? parseJson(payload) : payload;
  return (Array.isArray(value) ? value : [value]).map(asRecord).flatMap((fields) => {
    const { type } = fields;
    if (!isOneOf(ACTION_TYPES, type)) return [];
    return definedFields({
      type,
      sessionId: firstString(fields.sessionId),
      requestId: firstString(fields.requestId),
      fingerprint: firstString(fields.fingerprint),
      text: firstString(fields.text),
      link: firstString(fields.link),
      at: finiteNumberOrNull(fields.at) ?? undefined,
    });
  });
}

/** Whatever goes wrong, the user ends up where they can see the request. */
async function approve(
  { sessionId, requestId, fingerprint: token, at }: ZanvoLiveAction,
  deps: ZanvoLiveActionDeps,
): Promise<ZanvoLiveActionResult> {
  // Without both ids there is no request to show. A missing fingerprint or an old press is
  // different: it leads to the approval screen.
  if (!sessionId || !requestId) return "ignored";
  try {
    if (
      token &&
      isFreshAction(at, deps.now()) &&
      (await deps.isApprovalPending(sessionId, requestId, token))
    ) {
      await deps.allow(sessionId, requestId, token);
      return "approved";
    }
  } catch {
    // The approval screen shows whether the request is still open.
  }
  // If no link can be built nothing is opened, yet the result is still "opened".
  const link = await deps.approvalLink(sessionId, requestId).catch(() => null);
  if (link) await open(link, deps);
  return "opened";
}

async function ask(
  { text }: ZanvoLiveAction,
  deps: ZanvoLiveActionDeps,
): Promise<ZanvoLiveActionResult> {
  const question = normalizeAskText(text);
  // A question that is empty after normalizing is not offered at all.
  const outcome = question ? await offerQuickAsk(question) : "dropped";
  // Unless a handler took the question, the Ask screen opens. One that was kept for later counts
  // as "asked" all the same.
  if (outcome !== "taken") await open(ZANVO_LIVE_ASK_LINK, deps);
  return outcome === "dropped" ? "opened" : "asked";
}

async function open(link: string, deps: ZanvoLiveActionDeps): Promise<void> {
  await deps.openLink(link).catch(() => undefined);
}

function isOwnLink(link: string | undefined): link is string {
  return (
    link !== undefined &&
    link.length <= MAX_OPEN_LINK_LENGTH &&
    link.toLowerCase().startsWith(`${ZANVO_ZODA_SCHEME}://`)
  );
}

/**
 * Without a receipt nothing is pending, `allow` rejects and the link is the plain drawer, so an
 * Approve cannot go through.
 */
function defaultActionDeps(
  receipt: ZanvoLiveApprovalReceipt | null,
  guarded: boolean,
): ZanvoLiveActionDeps {
  const canReview = () => receipt?.canReview() ?? false;
  return {
    isApprovalPending: (...request) => receipt?.isPending(...request) ?? false,
    allow: (...request) =>
      receipt?.allow(...request) ??
      Promise.reject(new Error("No current permission publication receipt.")),
    // The guard is passed as a function, so it is asked when the link is opened and not when the
    // action arrives. Open and Ask need no receipt and get no guard.
    openLink: (link) => openZanvoLiveLink(link, undefined, guarded ? canReview : undefined),
    approvalLink: async (sessionId, requestId) =>
      canReview()
        ? buildZodaSessionNotificationDeepLink({ sessionId, focus: "approval", requestId })
        : ZANVO_LIVE_OPEN_LINK,
    now: liveDependencies.now,
  };
}
