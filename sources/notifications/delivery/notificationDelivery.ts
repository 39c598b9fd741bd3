/** Takes a notification through grant and policy into the history, the system's shade and a toast. */
import { EXTENSION_RUNTIME_CAPABILITIES } from "@zanvo/zoda/extensions/grants/capabilities";
import { extensionHoldsCapability } from "@zanvo/zoda/extensions/state/extensionQueries";
import type { PlatformExtensionState } from "@zanvo/zoda/extensions/state/stateTypes";
import { dropOldest } from "@zanvo/zoda/lib/collections";
import { finiteNumberOrNull } from "@zanvo/zoda/lib/records";
import {
  dismissInAppNotification,
  getNotificationCenterScope,
  getNotificationCenterSnapshot,
  type InAppNotificationInput,
  isCurrentNotificationScope,
  markNotificationRead,
  type NotificationScope,
  pushInAppNotification,
  recordNotification,
} from "./inAppNotifications";
import {
  currentNotificationOs,
  deliverNativeNotification,
  dismissNativeNotification,
  isZanvoAppForeground,
  type NativeDeliveryResult,
} from "./nativeNotifications";
import {
  loadNotificationPolicy,
  notificationPolicyForOrigin,
  notificationTierPolicy,
  type OriginNotificationPolicy,
  type TierNotificationPolicy,
} from "./notificationPolicy";
import {
  type NormalizedNotificationRequest,
  type NotificationNativeMode,
  type NotificationOrigin,
  normalizeZanvoNotificationRequest,
  notificationId,
  type ZanvoNotificationRequest,
} from "./notificationRequest";
import { isExecutionCommunicationCategory, notificationTierForCategory } from "./notificationTiers";

const MAX_EXECUTION_IDS = 1000;
const SCOPE_CHANGED = "notification runtime scope changed";

export interface NotificationDeliveryOptions {
  readonly origin: NotificationOrigin;
  /** Pass it for every extension origin: without it, the extension's grant goes unchecked. */
  readonly extensionState?: PlatformExtensionState;
  /** Captured by the producer. The delivery stops as soon as the center has another scope. */
  readonly notificationScope?: NotificationScope;
  readonly recordOnly?: boolean;
  readonly markRecordedRead?: boolean;
  /** The time that the history shows, if not the present. */
  readonly historyCreatedAt?: number;
  /** Replaces `deliverNativeNotification`, for a producer that must order its native calls. */
  readonly presentNatively?: (request: ZanvoNotificationRequest) => Promise<NativeDeliveryResult>;
}

export interface NotificationDeliveryResult {
  readonly id: string;
  /** "native" is the system's notification, "ide" the toast. */
  readonly delivered: readonly ("native" | "ide")[];
  readonly skipped: readonly string[];
  /** Present when a grant or the policy refused the request. */
  readonly denied?: string;
}

/** One request that has passed grant and policy, and what has become of it so far. */
interface Delivery {
  readonly id: string;
  readonly request: NormalizedNotificationRequest;
  readonly options: NotificationDeliveryOptions;
  readonly originPolicy: OriginNotificationPolicy;
  readonly tierPolicy: TierNotificationPolicy;
  readonly delivered: ("native" | "ide")[];
  readonly skipped: string[];
}

/**
 * The ids of the execution updates delivered so far, oldest first. They last as long as the history:
 * after a lock, the same account and epoch return with an empty one, which the transcripts refill.
 */
const executionIds = new WeakMap<NotificationScope, Set<string>>();
/** The deliveries that have not finished presenting, by id. */
const presentations = new Map<string, Promise<unknown>>();

/** A refusal is a result, not an error. Rejects only for a request without a title. */
export async function deliverZanvoNotification(
  given: ZanvoNotificationRequest,
  options: NotificationDeliveryOptions,
): Promise<NotificationDeliveryResult> {
  const request = normalizeZanvoNotificationRequest(given);
  const id = request.id || notificationId(originPrefix(options.origin));
  const skip = (reason: string) => ({ id, delivered: [], skipped: [reason] });
  const deny = (denied: string) => ({ id, delivered: [], skipped: [], denied });

  if (scopeChanged(options)) return skip(SCOPE_CHANGED);
  if (lacksGrant(options)) return deny("notifications.create was not granted for this extension");
  if (!targetsThisSystem(request)) return skip("target OS does not include this device");

  const policy = loadNotificationPolicy();
  const originPolicy = notificationPolicyForOrigin(policy, options.origin);
  if (!originPolicy.enabled) return deny("notifications disabled by policy");
  const tier = notificationTierForCategory(request.category);
  const tierPolicy = notificationTierPolicy(policy, tier);
  if (!tierPolicy.enabled) return deny(`notifications for ${tier} disabled by policy`);

  const claimed = isExecutionCommunicationCategory(request.category) ? currentExecutionIds() : null;
  if (claimed && !claimExecutionId(claimed, id)) {
    if (options.markRecordedRead) markNotificationRead(id);
    return skip("duplicate execution update");
  }

  const { allowed, skipped } = limitRequest(request, originPolicy);
  const delivery: Delivery = {
    id,
    request: allowed,
    options,
    originPolicy,
    tierPolicy,
    delivered: [],
    skipped,
  };
  record(delivery);
  if (options.recordOnly) return skip("recorded without presentation");

  // An update that reached nobody must not make its next delivery count as a repeat.
  const releaseId = () => claimed?.delete(id);
  const presentation = present(delivery);
  presentations.set(id, presentation);
  try {
    if (!(await presentation)) skipped.push(SCOPE_CHANGED);
    else if (delivery.delivered.length === 0) releaseId();
  } catch (error) {
    releaseId();
    throw error;
  } finally {
    if (presentations.get(id) === presentation) presentations.delete(id);
  }
  return { id, delivered: delivery.delivered, skipped };
}

/** Removes the toast and the system's notification, and marks the history entry read. */
export async function dismissZanvoNotification(given: ZanvoNotificationRequest): Promise<void> {
  const request = normalizeZanvoNotificationRequest(given);
  const id = request.id ?? request.collapseId;
  if (id) {
    dismissInAppNotification(id);
    markNotificationRead(id);
    // A delivery that still waits for the system would show the notification after we removed it.
    const presentation = presentations.get(id);
    if (presentation) {
      await presentation.catch(() => undefined);
      dismissInAppNotification(id);
    }
  }
  await dismissNativeNotification(request);
}

function originPrefix({
  kind,
  extensionId = "unknown",
  appId = "app",
}: NotificationOrigin): string {
  if (kind === "extensionApp") return `extapp:${extensionId}:${appId}`;
  return kind === "extension" ? `ext:${extensionId}` : kind;
}

function scopeChanged({ notificationScope }: NotificationDeliveryOptions): boolean {
  return notificationScope !== undefined && !isCurrentNotificationScope(notificationScope);
}

function lacksGrant({ origin, extensionState }: NotificationDeliveryOptions): boolean {
  if (!origin.extensionId || !extensionState) return false;
  const { notificationsCreate } = EXTENSION_RUNTIME_CAPABILITIES;
  return !extensionHoldsCapability(extensionState, origin.extensionId, notificationsCreate);
}

function targetsThisSystem({ target }: ZanvoNotificationRequest): boolean {
  return !target?.os?.length || target.os.includes(currentNotificationOs());
}

function currentExecutionIds(): Set<string> {
  const scope = getNotificationCenterScope();
  const ids = executionIds.get(scope) ?? new Set<string>();
  executionIds.set(scope, ids);
  return ids;
}

/** False when the id was claimed before. */
function claimExecutionId(claimed: Set<string>, id: string): boolean {
  if (claimed.has(id)) return false;
  claimed.add(id);
  dropOldest(claimed, MAX_EXECUTION_IDS);
  return true;
}

/** Reduces the request to what the policy and this client allow, with a reason for each reduction. */
function limitRequest(request: NormalizedNotificationRequest, policy: OriginNotificationPolicy) {
  const skipped: string[] = [];
  let allowed = request;
  const criticalUrgency = request.urgency === "critical";
  const criticalLevel = request.native?.interruptionLevel === "critical";
  if (!policy.allowCritical && (criticalUrgency || criticalLevel)) {
    skipped.push("critical urgency downgraded by policy");
    allowed = {
      ...request,
      ...(criticalUrgency && { urgency: "timeSensitive" }),
      ...(criticalLevel && { native: { ...request.native, interruptionLevel: "timeSensitive" } }),
    };
  }
  const scope = request.target?.scope;
  if (scope && scope !== "currentDevice" && scope !== "activeDevice") {
    skipped.push(`target scope ${scope} is reserved for paired-device fanout`);
  }
  return { allowed, skipped };
}

function record(delivery: Delivery): void {
  const { historyCreatedAt, markRecordedRead } = delivery.options;
  const createdAt = finiteNumberOrNull(historyCreatedAt) ?? undefined;
  recordNotification({ ...inAppItemOf(delivery), createdAt });
  if (markRecordedRead) markNotificationRead(delivery.id);
}

/** False when the scope changed, which a listener of the center or the native wait can bring about. */
async function present(delivery: Delivery): Promise<boolean> {
  const { request, options, originPolicy, delivered, skipped } = delivery;
  const plan = planPresentation(delivery);
  if (plan.reason) skipped.push(plan.reason);

  if (plan.native) {
    if (scopeChanged(options)) return false;
    const result = await (options.presentNatively ?? deliverNativeNotification)({
      ...request,
      native: { ...request.native, mode: modeOf(delivery) },
    });
    if (result.delivered) delivered.push("native");
    else skipped.push(result.reason ?? "native delivery unavailable");
  }
  if (scopeChanged(options)) return false;

  if (originPolicy.inApp && (plan.toast || delivered.length === 0) && showToast(delivery)) {
    delivered.push("ide");
    if (!plan.toast) skipped.push("fell back to in-app notification");
  }
  return true;
}

function modeOf({ request, originPolicy }: Delivery): NotificationNativeMode {
  return request.native?.mode ?? originPolicy.native;
}

function planPresentation(delivery: Delivery): {
  readonly native: boolean;
  readonly toast: boolean;
  readonly reason?: string;
} {
  const toastOnly = { native: false, toast: true };
  if (!delivery.tierPolicy.native) return toastOnly;
  const foreground = isZanvoAppForeground();
  switch (modeOf(delivery)) {
    case "always":
      return { native: true, toast: foreground };
    case "auto":
    case "backgroundOnly":
      return foreground
        ? { ...toastOnly, reason: "native delivery suppressed while Zanvo is foreground" }
        : { native: true, toast: true };
    case "never":
      return { ...toastOnly, reason: "native delivery disabled by policy" };
    default:
      return toastOnly;
  }
}

/** False when the center refused it, as it does for a removed id or a hidden producer. */
function showToast(delivery: Delivery): boolean {
  const id = pushInAppNotification(inAppItemOf(delivery), { recordHistory: false });
  return getNotificationCenterSnapshot().notifications.some((toast) => toast.id === id);
}

function inAppItemOf({ id, request, options }: Delivery): InAppNotificationInput {
  const { title, body, kind, deepLink, category, data } = request;
  const { origin, notificationScope: scope } = options;
  return { id, title, body, kind, origin, deepLink, category, data, scope };
}
