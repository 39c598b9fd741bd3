/** Runs without a window, as the phone does. */
import {
  createRoutedHost,
  heldRoute,
  IDENTITY,
  type Routes,
} from "@zanvo/zoda/codeHost/testing/routedHost";
import { emitControlInvalidation } from "@zanvo/zoda/realtime/controlInvalidation";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { extensionRoutes, granting, installedItem } from "../testing/extensionFixtures";
import { extensionHoldsCapability } from "./extensionQueries";
import {
  loadExtensionState,
  refreshExtensionState,
  subscribeExtensionState,
} from "./extensionStore";

const INSTALLED = "GET /v1/extensions/installed";
const NOTIFIER = installedItem("notifier", granting("notifications.create"));

/**
 * The default is evaluated on each call, so `mayNotify()` reads the store as it is at that moment,
 * which lets a listener record what it would see.
 */
const mayNotify = (state = loadExtensionState()) =>
  extensionHoldsCapability(state, "notifier", "notifications.create");
/**
 * A new host with another account id is what the store sees as an account switch.
 */
const signInAsAnother = (routes: Routes) =>
  createRoutedHost(routes, { ui: { accountSession: { ...IDENTITY, accountId: "acct_2" } } });

function subscribe() {
  const seen: boolean[] = [];
  const unsubscribe = subscribeExtensionState(() => seen.push(mayNotify()));
  // The store lives as long as the module, so a listener left behind would go on following changes
  // during the next test.
  onTestFinished(unsubscribe);
  return { seen, unsubscribe };
}

beforeEach(() => {
  // With the previous test's host gone, a read drops its state.
  expect(loadExtensionState().loaded).toBe(false);
});

test("concurrent refreshes share one load", async () => {
  const { lines } = createRoutedHost(extensionRoutes(NOTIFIER));
  const refresh = refreshExtensionState();
  // The very same promise is expected, and the log below then holds one request for each of the
  // two lists instead of four.
  expect(refreshExtensionState()).toBe(refresh);
  expect(mayNotify(await refresh)).toBe(true);
  expect(lines()).toEqual(["GET /v1/extensions/catalog", INSTALLED]);
});

test.each([
  [() => new Response("", { status: 500 }), "Extension request failed: 500"],
  [{ extensions: {} }, "The list of installed extensions is invalid."],
  [
    { extensions: [{ ...NOTIFIER, installPlan: {} }] },
    "The list of installed extensions is invalid.",
  ],
])("a failed refresh keeps the data until the next success: %#", async (route, error) => {
  const { routes } = createRoutedHost(extensionRoutes(NOTIFIER));
  const { catalog } = await refreshExtensionState();
  routes[INSTALLED] = route;
  // The failure is laid over the previous state: the catalog survives, while `loaded` turns false
  // and `error` is set.
  expect(await refreshExtensionState()).toMatchObject({ catalog, loaded: false, error });
  routes[INSTALLED] = { extensions: [] };
  // A success builds a whole new state, so the old error goes away together with the extension.
  expect(await refreshExtensionState()).toEqual({
    version: 1,
    catalog: [],
    extensions: {},
    loaded: true,
  });
});

test("invalidations are followed from the first subscriber to the last", async () => {
  const { host, lines, routes } = createRoutedHost(extensionRoutes(NOTIFIER));
  const [first, second] = [subscribe(), subscribe()];
  await vi.waitFor(() => expect(second.seen).toEqual([true]));
  first.unsubscribe();
  routes[INSTALLED] = { extensions: [] };
  emitControlInvalidation({ topic: "all" });
  await vi.waitFor(() => expect(second.seen).toEqual([true, false]));
  // Two loads of two requests each: one for the first subscriber and one for the invalidation. The
  // second subscriber started none, and the first one's departure did not end the following.
  expect(lines()).toHaveLength(4);

  second.unsubscribe();
  emitControlInvalidation({ topic: "extensions" });
  // This request goes out behind any that the event would have started.
  await host.api.fetch?.("/v1/later");
  expect(lines().slice(4)).toEqual(["GET /v1/later"]);
  expect(first.seen).toEqual([true]);
});

test("a grant that is revoked during a load does not stay in force", async () => {
  // The held response still contains the grant, although the route is changed before it is
  // released.
  const held = heldRoute({ extensions: [NOTIFIER] });
  const { routes, lines } = createRoutedHost({ ...extensionRoutes(), [INSTALLED]: held.route });
  const { seen } = subscribe();
  await held.reached;
  routes[INSTALLED] = { extensions: [] };
  emitControlInvalidation({ topic: "extensions" });
  // Both events fall into the pending load and set the same flag, so together they cause one
  // further load: 2 + 2 = 4 requests, not 6.
  emitControlInvalidation({ topic: "extensions" });
  held.release();
  // The outdated response is shown first, then the follow-up load replaces it.
  await vi.waitFor(() => expect(seen).toEqual([true, false]));
  expect(lines()).toHaveLength(4);
});

test("an account switch drops the grants at once, even without subscribers", async () => {
  createRoutedHost(extensionRoutes(NOTIFIER));
  await refreshExtensionState();
  signInAsAnother({});
  // Nobody subscribes here, so no host change is reported. The read itself compares the owner and
  // finds another account.
  expect(mayNotify()).toBe(false);
  // Even a failed refresh builds on the new account's empty state, not on the former grants.
  expect(mayNotify(await refreshExtensionState())).toBe(false);
});

test("the same account id on another server holds none of the grants", async () => {
  createRoutedHost(extensionRoutes(NOTIFIER));
  await refreshExtensionState();
  // Just the server differs, so the owner key must cover more than the account id.
  const accountSession = { ...IDENTITY, serverUrl: "https://other.example" };
  createRoutedHost({}, { ui: { accountSession } });
  expect(mayNotify()).toBe(false);
});

test("a load that an account switch overtakes reaches nobody", async () => {
  const held = heldRoute({ extensions: [NOTIFIER] });
  createRoutedHost({ ...extensionRoutes(), [INSTALLED]: held.route });
  const { seen } = subscribe();
  // This joins the load that the subscription started, and so receives its outcome.
  const overtaken = refreshExtensionState();
  await held.reached;

  signInAsAnother(extensionRoutes(installedItem("theirs")));
  // Waiting here makes sure that the first account's response arrives last, when it could
  // overwrite the new state.
  await vi.waitFor(() => expect(loadExtensionState().catalog).toMatchObject([{ id: "theirs" }]));
  held.release();
  // The overtaken promise resolves with the current account's state instead of its own result.
  expect((await overtaken).catalog).toMatchObject([{ id: "theirs" }]);
  // One call comes from the switch itself and one from the new account's load. The released load
  // adds none.
  expect(seen).toEqual([false, false]);
});
