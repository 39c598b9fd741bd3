/*
 * Checks how extension actions are picked for a placement, how their payloads are guarded, and
 * what an invocation sends to the host. The first tests read the published and planned placements,
 * and the next resolve actions from a fixture state and look at the labels and ids that come out.
 * The payload cases sit in pairs, exactly at a limit and one past it, so a shifted bound fails on
 * one side. The invocation tests change one part of a valid request and read the host's log to see
 * whether anything was sent.
 */
import { createRoutedHost } from "@zanvo/zoda/codeHost/testing/routedHost";
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import { describe, expect, test } from "vitest";
import { DISABLED, installedItem, provided, stateWith } from "../testing/extensionFixtures";
import { type ActionInvocation, invokeInstalledSurfaceAction } from "./actionInvocation";
import { normalizeActionPayload } from "./actionPayload";
import { isHostSlotId, publishedPlacements } from "./hostPlacements";
import { resolvePlacementActions } from "./placementActions";
import { getExtensionPlacement, getSupportedExtensionPlacement } from "./placementRegistry";

/**
 * The case's fields are spread last, so `{ slot: "elsewhere" }` replaces the default slot and
 * takes the action out of the placement that is asked for.
 */
const action = (id: string, fields: UnknownRecord = {}) =>
  provided("action", id, { slot: "here", ...fields });

test("a planned placement is known, but cannot be mounted", () => {
  expect(getExtensionPlacement("os.theme")?.status).toBe("planned");
  // `constructor` must not be found through an object's prototype, and 42 must be turned down
  // although it is no string.
  expect(
    ["os.theme", "Zoda.status", "constructor", 42].filter(getSupportedExtensionPlacement),
  ).toEqual([]);
  expect(() => publishedPlacements({ theme: "os.theme" })).toThrow(
    "Extension slot is not published: os.theme",
  );
  expect(["zoda.sidebar", "zoda.status"].map(isHostSlotId)).toEqual([true, false]);
});

test("a placement's limits cannot be raised at run time", () => {
  const limits = getSupportedExtensionPlacement("zoda.composer")?.limits ?? {};
  // `Reflect.set` reports a refused write as false. If the limits were missing, the write to the
  // fallback `{}` would succeed and the test would fail too.
  expect(Reflect.set(limits, "maxItems", 99)).toBe(false);
});

describe("the actions of a placement", () => {
  test.each<[UnknownRecord, string | undefined]>([
    [{ when: " TRUE " }, "Run"],
    [{ when: "" }, "Run"],
    [{ when: "editorFocus" }, undefined],
    [{ when: 1 }, undefined],
    [{ when: "true", enablement: { when: "false" } }, undefined],
    [{ targetApplications: [] }, "Run"],
    [{ targetApplications: ["app.zanvo-code"] }, "Run"],
    [{ targetApplications: ["app.other"] }, undefined],
    [{ targetApplications: "app.zanvo-code" }, undefined],
    [{ title: "  Two   words\t" }, "Two words"],
    [{ title: "\u3000" }, undefined],
    [{ title: "é".repeat(16) }, "é".repeat(16)],
    [{ title: `${"é".repeat(16)}x` }, undefined],
    [{ slot: "elsewhere" }, undefined],
  ])("%j is shown as %j", (fields, label) => {
    const state = stateWith(installedItem("e", { provides: [action("run", fields)] }));
    // An action that is dropped leaves an empty list, hence the `undefined` labels. The limit of
    // 32 counts encoded bytes, not letters: sixteen `é` take 16 × 2 = 32 and fit, and one `x` more
    // makes 33 and drops the action.
    expect(resolvePlacementActions(state, "here", 4, 32)[0]?.label).toBe(label);
  });

  test("come by priority, extension and id, up to the limit", () => {
    const state = stateWith(
      installedItem("b", {
        provides: [action("b1", { priority: "5" }), action("top", { priority: 1 })],
      }),
      installedItem("a", { provides: [action("a2"), action("a1")] }),
    );
    const shown = (maxItems: number, extensionId?: string) =>
      resolvePlacementActions(state, "here", maxItems, 32, extensionId).map(({ id }) => id);
    // `top` leads by its numeric priority although `b` sorts after `a`, and then `a1` precedes
    // `a2` although it is declared later. The limit of 3 cuts off `b1`, which appears once the
    // extension filter removes the actions of `a`. A limit of 1.5 is not rounded but yields
    // nothing, as 0 does.
    expect([shown(3), shown(3, "b"), shown(1.5), shown(0)]).toEqual([
      ["top", "a1", "a2"],
      ["top", "b1"],
      [],
      [],
    ]);
  });
});

describe("the payload guard", () => {
  // The depth counts records, not the number at the bottom: `nested(2)` is `{ a: { a: 0 } }`.
  const nested = (depth: number): UnknownRecord => ({ a: depth > 1 ? nested(depth - 1) : 0 });
  const entries = (count: number) =>
    Object.fromEntries(Array.from({ length: count }, (_, n) => [n, 0]));
  // The JSON around the text takes 8 bytes, so 32768 asks for 32760 letters and the serialised
  // payload has exactly the wanted size.
  const ofBytes = (bytes: number) => ({ a: "x".repeat(bytes - '{"a":""}'.length) });
  // `fill` puts one inner array into all 512 places, so depth 8 needs just eight arrays in memory
  // but stands for 512^8 = 2^72 numbers when walked. A guard that copied everything before
  // measuring would never finish. The depth stays below 12, so the size has to be what refuses it.
  const multiplied = (depth: number): unknown =>
    depth > 0 ? Array(512).fill(multiplied(depth - 1)) : 0;
  const cyclic: unknown[] = [];
  cyclic.push(cyclic);
  const shared = { b: "😀" };

  test.each<[string, UnknownRecord]>([
    ["12 levels", nested(12)],
    ["512 elements", { a: Array(512).fill(null) }],
    ["128 entries", entries(128)],
    ["32768 bytes", ofBytes(32768)],
    ["one record twice", { a: shared, c: shared }],
    ["a refused word in a value", { note: "password" }],
    ["a __proto__ key", JSON.parse('{"__proto__":{"admin":true}}')],
  ])("copies %s", (_, payload) => {
    const copy = normalizeActionPayload(payload);
    expect(copy).not.toBe(payload);
    // Comparing the JSON keeps an own `__proto__` key visible. A copy that assigned that key would
    // set the prototype instead and lose it from the text.
    expect(JSON.stringify(copy)).toBe(JSON.stringify(payload));
  });

  test.each<[string, string, UnknownRecord]>([
    ["13 levels", "too_deep", nested(13)],
    ["513 elements", "too_large", { a: Array(513).fill(null) }],
    ["129 entries", "too_large", entries(129)],
    ["32769 bytes", "too_large", ofBytes(32769)],
    ["shared lists that multiply", "too_large", { a: multiplied(8) }],
    ["a cycle", "invalid", { cyclic }],
    ["NaN", "invalid", { a: Number.NaN }],
    ["undefined", "invalid", { a: undefined }],
    ["a date", "invalid", { a: new Date(0) }],
    ["a lone surrogate", "invalid", { a: "\uD83D" }],
    ["a token", "authority_or_secret", { a: [{ csrfToken: 1 }] }],
    ["an account id", "authority_or_secret", { AccountID: 1 }],
  ])("refuses %s as %s", (_, code, payload) => {
    expect(() => normalizeActionPayload(payload)).toThrow(`extension_action_payload_${code}`);
  });
});

describe("an invocation", () => {
  const provides = [action("run")];
  // Valid as it stands, so each refusal below comes from the one changed field. `off` provides the
  // same action but is disabled, and `other` is enabled but provides none.
  const request: ActionInvocation = {
    state: stateWith(
      installedItem("e", { provides }),
      installedItem("off", { provides, ...DISABLED }),
      installedItem("other"),
    ),
    packageId: "e",
    actionId: "run",
    allowedActions: [{ kind: "action", id: "run" }],
  };

  test("sends the guarded payload and the context", async () => {
    const { lastBody } = createRoutedHost({
      "POST /api/extensions/actions/run/invoke": { ok: true },
    });
    const result = await invokeInstalledSurfaceAction({
      ...request,
      payload: ["list"],
      context: { sessionId: "s" },
    });
    expect(result).toEqual({ ok: true });
    // The list is not a record, so `{}` is sent in its place.
    expect(lastBody()).toEqual({ packageId: "e", providesId: "run", payload: {}, sessionId: "s" });
  });

  test.each<[Partial<ActionInvocation>, string]>([
    [{ allowedActions: [{ kind: "source", id: "run" }] }, "unavailable"],
    [{ allowedActions: [{ kind: "action", id: "other" }] }, "unavailable"],
    [{ packageId: "off" }, "unavailable"],
    [{ packageId: "other" }, "unavailable"],
    [{ payload: { grants: [] } }, "payload_authority_or_secret"],
  ])("with %j sends nothing", async (change, code) => {
    const { lines } = createRoutedHost();
    await expect(invokeInstalledSurfaceAction({ ...request, ...change })).rejects.toThrow(
      `extension_action_${code}`,
    );
    // A host without routes might fail as well; the empty log shows that the refusal came before a
    // request.
    expect(lines()).toEqual([]);
  });
});
