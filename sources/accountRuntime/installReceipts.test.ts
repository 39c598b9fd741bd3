/*
 * Checks how pending install receipts reach the server, against a test shell that lists the ids
 * and a fetch that answers from a queue. The `submit` helper runs one pass and returns which ids
 * were sent and the message of any failure, so a test can compare both at once. The last test
 * leaves the shell out and drives the scheduling alone, with fake timers and a page made from a
 * plain `EventTarget`. After each test the shell and the real timers are restored, since both are
 * global.
 */
import { installTestShell, removeTestShell } from "@zanvo/zoda/desktop/testing/testShell";
import { afterEach, expect, test, vi } from "vitest";
import {
  type ReceiptSubmission,
  startProductInstallReceiptSync,
  submitPendingProductInstallReceipts,
} from "./installReceipts";

afterEach(() => {
  removeTestShell();
  vi.useRealTimers();
});

/**
 * Both ids fit the accepted form, "pir_" and sixteen lower-case hex digits, and differ so that
 * order and duplicates can be seen.
 */
const [first, second] = ["pir_00000000000000aa", "pir_00000000000000bb"];
/**
 * A reply that passes the schema. The refused cases spread it and alter one field, so that field
 * alone explains the refusal.
 */
const result = {
  contractKind: "product-install-receipt-result",
  contractVersion: 1,
  persisted: true,
  applicationId: "app.zanvo-code",
  productVersion: "1.0.0",
  installationGeneration: 1,
  artifactDigest: `sha256:${"0".repeat(64)}`,
};

async function submit(
  ids: unknown,
  responses: Response[] = [],
  overrides: Partial<ReceiptSubmission> = {},
) {
  installTestShell({ list_pending_product_install_receipt_ids: ids });
  const consumed: string[] = [];
  // `failure` stays undefined when the pass succeeds, and `toEqual` ignores undefined properties,
  // so those tests can leave it out.
  const failure = await submitPendingProductInstallReceipts({
    applicationId: "app.zanvo-code",
    accountId: "acct",
    authenticatedAccountId: "acct",
    signal: new AbortController().signal,
    // The id is recorded before the answer is chosen, so a refused receipt appears in `consumed`
    // too. Once the queue is empty, every further request gets the valid result.
    async authorizedFetch(_path, init) {
      consumed.push(JSON.parse(String(init?.body)).receiptId);
      return responses.shift() ?? Response.json(result);
    },
    ...overrides,
  }).catch((error: Error) => error.message);
  return { consumed, failure };
}

test("each distinct receipt is consumed once, and only for the authenticated account", async () => {
  expect(await submit([first, second, first])).toEqual({ consumed: [first, second] });
  expect(await submit([first], [], { authenticatedAccountId: "other" })).toEqual({ consumed: [] });
});

// The bad id differs from a valid one only in its upper-case "AA" and comes second, yet the valid
// first one must not be sent either.
test("one malformed id fails the pass before anything is sent", async () => {
  expect(await submit([first, "pir_00000000000000AA"])).toEqual({
    consumed: [],
    failure: "product_install_receipt_ids_invalid",
  });
});

test.each([
  [new Response(null, { status: 409 }), "product_install_receipt_consume_failed"],
  [Response.json({ ...result, extra: 1 }), "product_install_receipt_result_invalid"],
  [Response.json({ ...result, persisted: false }), "product_install_receipt_result_invalid"],
])(
  "a refused receipt is reported but does not hold back the next (%#)",
  async (response, failure) => {
    // One response is queued, so `first` is refused and `second` gets the valid result.
    expect(await submit([first, second], [response])).toEqual({
      consumed: [first, second],
      failure,
    });
  },
);

test("triggers during a pass collapse into one more, and none counts after the abort", async () => {
  vi.useFakeTimers();
  // The page starts hidden, which shows that neither the first pass nor a focus event depends on
  // visibility.
  const page = Object.assign(new EventTarget(), { visibilityState: "hidden" });
  const lifetime = new AbortController();
  // Every pass fails, so the calls of `onError` can be compared with the passes at the end.
  const pass = vi.fn(() => Promise.reject(new Error("offline")));
  const onError = vi.fn();
  const passesAfter = async (...events: string[]) => {
    for (const event of events) page.dispatchEvent(new Event(event));
    await vi.runAllTimersAsync();
    return pass.mock.calls.length;
  };
  startProductInstallReceiptSync({
    signal: lifetime.signal,
    submit: pass,
    onError,
    focusTarget: page,
    visibilityTarget: page,
  });
  // The start runs pass one at once. The three focus events arrive while it is running and
  // together ask for one more, which makes 2 and not 4.
  expect(await passesAfter("focus", "focus", "focus")).toBe(2);
  expect(await passesAfter("visibilitychange")).toBe(2);
  page.visibilityState = "visible";
  expect(await passesAfter("visibilitychange")).toBe(3);
  lifetime.abort();
  // The abort removed the listeners, so the count stays at 3, and each of those 3 passes has
  // reported one error.
  expect(await passesAfter("focus")).toBe(3);
  expect(onError).toHaveBeenCalledTimes(3);
});
