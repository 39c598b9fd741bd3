/*
 * Checks how catalog and installed items merge into one state, and what the queries then read from
 * it. Most tests pass fixture items through `stateWith`, while the first calls
 * `buildExtensionState` directly because it needs both lists to differ. The cases lean towards
 * values that a looser check would accept: flags and lists given as text, ids that collide with
 * object prototypes, and entries that claim a foreign extension.
 */
import { expect, test } from "vitest";
import {
  catalogItem,
  DISABLED,
  granting,
  installedItem,
  provided,
  stateWith,
} from "../testing/extensionFixtures";
import {
  extensionHoldsCapability,
  getExtensionInstallPlan,
  hasInstalledCapability,
  isExtensionActiveForMachine,
  isExtensionInstalled,
  isExtensionStarted,
} from "./extensionQueries";
import * as entries from "./installedEntries";
import { buildExtensionState } from "./stateLoading";

const ids = (items: readonly { id: string }[]) => items.map(({ id }) => id);

test("installed items are merged into the catalog, and only their own provides count", () => {
  const provides = [provided("action", "offered")];
  // `b` is in both lists, `local` in the installed one alone, and `a` twice in the catalog. The
  // `null` item must be skipped without failing the rest.
  const state = buildExtensionState(
    [catalogItem("a"), catalogItem("b", { provides }), null, catalogItem("a", { name: "Later" })],
    [installedItem("local", { sourceKind: "folder" }), installedItem("b", { name: "Installed" })],
  );
  // The later `a` wins but keeps the first one's position. `b` keeps its catalog name, yet loses
  // the offered action because the installed item provides nothing.
  expect(state.catalog).toMatchObject([
    { id: "a", name: "Later" },
    { id: "b", name: "b", provides: undefined },
    { id: "local", publisher: "folder", category: "developer" },
  ]);
  expect(["a", "b"].map((id) => isExtensionInstalled(state, id))).toEqual([false, true]);
});

test("only an enabled extension holds a capability, and only a granted one", () => {
  const grant = granting("Notifications.Create");
  // `textFlag` says `"false"`, a text that a truthiness check would take for enabled. `declares`
  // lists the capability without a grant.
  const state = stateWith(
    installedItem("__proto__", grant),
    installedItem("off", { ...grant, ...DISABLED }),
    installedItem("textFlag", { ...grant, installPlan: { enabled: "false", components: [] } }),
    installedItem("declares", { capabilities: ["notifications.create"] }),
  );
  // `constructor` is inherited by plain objects, and `installed` would be found if the record
  // stored under `__proto__` had become the prototype.
  const asking = ["__proto__", "off", "textFlag", "declares", "constructor", "installed"];
  expect(
    asking.filter((id) => extensionHoldsCapability(state, id, " NOTIFICATIONS.create")),
  ).toEqual(["__proto__"]);
  // Shows that the id `__proto__` was stored as an ordinary key and did not replace the object's
  // prototype.
  expect(Object.getPrototypeOf(state.extensions)).toBe(Object.prototype);
  expect(getExtensionInstallPlan(state, "off")).toEqual({
    extensionId: "off",
    enabled: false,
    components: [],
  });
  expect(getExtensionInstallPlan(state, "constructor")).toBeNull();
});

test.each([
  [{ runtimeStatus: "running" }, true],
  [{ status: " START-BLOCKED " }, false],
  [{ runtimeStatus: "EXITED" }, false],
  [DISABLED, false],
])("an extension with %j is started: %s", (fields, started) => {
  expect(isExtensionStarted(stateWith(installedItem("e", fields)), "e")).toBe(started);
});

// The `m10` case passes a text instead of a list: `"m10".includes("m1")` is true for a text, so
// the ids must be held as a list for the comparison to cover whole ids.
test.each([
  [{ machineIds: ["*"] }, true],
  [{ machineIds: ["m1"] }, true],
  [{ machineIds: ["m2"] }, false],
  [{ machineIds: "m10" }, false],
  [{ machineIds: ["*"], enabled: false }, false],
  [{ machineIds: ["*"], componentId: "other" }, false],
])("a target component deployed as %j is active on m1: %s", (deployment, active) => {
  const state = stateWith(
    installedItem("e", {
      capabilities: ["screen"],
      components: [{ componentId: "c", cell: "target" }],
      installPlan: {
        enabled: true,
        components: [{ componentId: "c", enabled: true, ...deployment }],
      },
    }),
    installedItem("serverOnly"),
  );
  expect(hasInstalledCapability(state, "screen", "m1")).toBe(active);
  // Without a machine the declared capability is enough, so even the cases that are inactive on
  // `m1` answer yes.
  expect(hasInstalledCapability(state, "screen")).toBe(true);
  // No machine is named: `e` has a target component and is inactive, while `serverOnly` has none
  // and is active.
  expect(["e", "serverOnly"].map((id) => isExtensionActiveForMachine(state, id))).toEqual([
    false,
    true,
  ]);
});

test("an extension whose manifest lists no components is active everywhere", () => {
  const state = stateWith(installedItem("e"));
  // Manifests built from installed items carry a `components` list, so the key is taken out here
  // to reach the case where it is missing.
  const catalog = state.catalog.map(({ components, ...manifest }) => manifest);
  expect(isExtensionActiveForMachine({ ...state, catalog }, "e", "m1")).toBe(true);
});

test("each query filters by its own fields, and no entry can claim another extension", () => {
  const provides = [
    provided("action", "second", { placements: ["x", "here"], extensionId: "trusted" }),
    provided("action", "text", { placements: "here" }),
    provided("theme", "theme", { uiTier: "1", placements: ["here"] }),
    provided("ui-surface", "surface", { uiTier: "1", placements: ["here"] }),
    provided("ui-surface", "slotOnly", { uiTier: "1", slot: "here" }),
    provided("ui-surface", "noTier", { placements: ["here"] }),
    provided("sidebar-view", "view", { slot: "here" }),
    provided("settings-panel", "panel", { slot: "there" }),
    provided("view-patch", "patch", { target: "here" }),
    provided("tool", "tool", { scopes: ["here"] }),
    provided("skill", "skill", { scopes: "here" }),
  ];
  const state = stateWith(
    installedItem("e", { provides }),
    installedItem("off", { provides, ...DISABLED }),
  );
  expect(entries.getInstalledActions(state, "here")).toMatchObject([
    { id: "second", extensionId: "e" },
  ]);
  // An empty placement is no filter, so `text` appears as well, although its `placements` is no
  // list.
  expect(ids(entries.getInstalledActions(state, ""))).toEqual(["second", "text"]);
  const queries = [
    entries.getInstalledUiSurfaces,
    entries.getInstalledSidebarViews,
    entries.getInstalledSettingsPanels,
    entries.getInstalledViewPatches,
    entries.getInstalledTools,
    entries.getInstalledSkills,
    entries.getInstalledThemes,
  ];
  // `theme` is declared before `surface` but comes after it, so the surfaces do not follow the
  // order of declaration. `slotOnly` and `noTier` each lack one of the two things a surface needs.
  // The last query ignores its second argument.
  expect(queries.map((query) => ids(query(state, "here")))).toEqual([
    ["surface", "theme"],
    ["view"],
    [],
    ["patch"],
    ["tool"],
    [],
    ["theme"],
  ]);
});
