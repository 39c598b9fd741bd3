/** Hands the desktop shell's product install receipts to the account server. */
import { zanvoNativeListPendingProductInstallReceiptIds } from "@zanvo/zoda/desktop/desktopShell";
import { discardResponseBody } from "@zanvo/zoda/host/discardResponseBody";
import { onAbort } from "@zanvo/zoda/lib/abort";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { isFilledText } from "@zanvo/zoda/lib/records";
import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import * as v from "valibot";

export const ZODA_APPLICATION_ID = "app.zanvo-code";

/**
 * The two methods that the sync needs, so a plain `EventTarget` can take the place of the window
 * or document. Within this module the name hides the DOM's own `EventSource`.
 */
type EventSource = Pick<EventTarget, "addEventListener" | "removeEventListener">;

export interface ProductInstallReceiptSyncOptions {
  readonly signal: AbortSignal;
  readonly submit: () => Promise<void>;
  readonly onError?: () => void;
  readonly isVisible?: () => boolean;
  /** The window by default; null for no trigger. */
  readonly focusTarget?: EventSource | null;
  /** The document by default; null for no trigger. */
  readonly visibilityTarget?: (EventSource & { readonly visibilityState?: string }) | null;
}

/** Submits now and whenever the window returns to the foreground, one pass at a time. */
export function startProductInstallReceiptSync(options: ProductInstallReceiptSyncOptions): {
  dispose(): void;
} {
  // These defaults replace undefined but not null, which is how a caller can switch off a trigger.
  const { signal, focusTarget = pageWindow(), visibilityTarget = pageWindow()?.document } = options;
  if (signal.aborted) return { dispose() {} };
  let stopped = false;
  let running = false;
  let rerun = false;

  // Asks for a pass. During a running pass it just leaves the request in `rerun`, so three
  // triggers in that time lead to one further pass. Two passes therefore never overlap within one
  // sync.
  async function trigger(): Promise<void> {
    rerun = true;
    if (running) return;
    running = true;
    while (rerun && !stopped) {
      // Cleared before the submission, not after it, or a trigger that arrives during the pass
      // would be lost.
      rerun = false;
      try {
        await options.submit();
      } catch {
        // A failed pass must not end the loop, because `running` would stay true and block every
        // later trigger. An error in `onError` is kept from doing the same, and after a stop
        // nothing is reported.
        if (!stopped) quietly(() => options.onError?.());
      }
    }
    running = false;
  }

  // The caller's own check takes precedence, and one that throws counts as hidden. Without any
  // known visibility state the page counts as visible, so an environment that lacks the property
  // still submits.
  function isVisible(): boolean {
    try {
      if (options.isVisible) return options.isVisible();
    } catch {
      return false;
    }
    const state = visibilityTarget?.visibilityState ?? pageWindow()?.document.visibilityState;
    return state === undefined || state === "visible";
  }

  function triggerIfVisible(): void {
    if (isVisible()) void trigger();
  }

  // Stops further passes but does not interrupt one that is under way. That takes an abort of
  // `signal`, which the submission watches itself.
  function dispose(): void {
    stopped = true;
    stopListening();
    focusTarget?.removeEventListener("focus", trigger);
    visibilityTarget?.removeEventListener("visibilitychange", triggerIfVisible);
  }

  const stopListening = onAbort(signal, dispose);
  focusTarget?.addEventListener("focus", trigger);
  visibilityTarget?.addEventListener("visibilitychange", triggerIfVisible);
  // Runs up to the first wait right here, so `submit` has already been called when this function
  // returns.
  void trigger();
  return { dispose };
}

const receiptIdsSchema = v.array(v.pipe(v.string(), v.regex(/^pir_[0-9a-f]{16}$/)));

/**
 * Strict, so an unknown extra key makes the result invalid, as does `persisted: false` or a
 * generation below 1.
 */
const receiptResultSchema = v.strictObject({
  contractKind: v.literal("product-install-receipt-result"),
  contractVersion: v.literal(1),
  persisted: v.literal(true),
  applicationId: v.picklist([ZODA_APPLICATION_ID, "app.zanvo-workflow-designer"]),
  productVersion: v.pipe(v.string(), v.minLength(1), v.maxLength(100)),
  installationGeneration: v.pipe(v.number(), v.safeInteger(), v.minValue(1)),
  artifactDigest: v.pipe(v.string(), v.regex(/^sha256:[0-9a-f]{64}$/)),
});

export interface ReceiptSubmission {
  readonly applicationId: string;
  readonly accountId: string;
  readonly authenticatedAccountId: string;
  readonly authorizedFetch: FetchFunction;
  readonly signal: AbortSignal;
}

/**
 * One pass over the pending receipts. A foreign application, an empty or different account, or an
 * abort ends it quietly; malformed ids and refused receipts reject.
 */
export async function submitPendingProductInstallReceipts(
  submission: ReceiptSubmission,
): Promise<void> {
  const { applicationId, accountId, authenticatedAccountId, signal } = submission;
  const isOwnAccount = isFilledText(accountId) && accountId === authenticatedAccountId;
  if (applicationId !== ZODA_APPLICATION_ID || !isOwnAccount || signal.aborted) return;
  const ids = await zanvoNativeListPendingProductInstallReceiptIds();
  // The account can close while the shell is answering, so the signal is checked again before
  // anything is sent.
  if (signal.aborted) return;
  // The list is checked as a whole before the first request, so one malformed id stops the pass
  // with nothing sent.
  if (!v.is(receiptIdsSchema, ids)) throw new Error("product_install_receipt_ids_invalid");

  // Every pass starts with the same receipt, so a refused one must not hold back those after it.
  const failures: unknown[] = [];
  // The set drops duplicates and keeps the first order: a, b, a is sent as a, then b. Each request
  // is awaited before the next.
  for (const id of new Set(ids)) {
    await consumeReceipt(id, submission).catch((error: unknown) => failures.push(error));
    // After an abort, failures collected so far are dropped, since the request that was cut off is
    // no real refusal.
    if (signal.aborted) return;
  }
  // The caller learns of the first failure only; the later ones are not passed on.
  if (failures.length > 0) throw failures[0];
}

async function consumeReceipt(
  receiptId: string,
  { authorizedFetch, signal }: ReceiptSubmission,
): Promise<void> {
  const response = await authorizedFetch("/v1/suite/product-install-receipts/consume", {
    method: "POST",
    headers: { Accept: "application/json", "Content-Type": "application/json" },
    body: JSON.stringify({
      contractKind: "product-install-receipt-consume",
      contractVersion: 1,
      receiptId,
    }),
    cache: "no-store",
    signal,
  });
  if (!response.ok) {
    await discardResponseBody(response);
    throw new Error("product_install_receipt_consume_failed");
  }
  // A body that is not JSON becomes null, which the schema refuses, so it ends in the same error
  // as a wrong result.
  if (!v.is(receiptResultSchema, await response.json().catch(() => null))) {
    throw new Error("product_install_receipt_result_invalid");
  }
}
