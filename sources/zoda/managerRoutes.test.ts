/*
 * Checks that manager destinations and paths translate into each other, and what opens for paths
 * and views that have no page of their own. The first table runs both ways, so each row pins one
 * link and its exact inverse. The later cases go one way only, because several paths may open the
 * same view.
 */
import { expect, test } from "vitest";
import { splitAtFirst } from "./appRoutes/routeSegments";
import {
  managerCategoryOf,
  managerDestinationOfAppPath,
  managerDestinationOfPath,
  managerPathOf,
} from "./managerRoutes";

test.each([
  ["system", "overview", "/manager/overview"],
  ["access", "accounts", "/manager/providers"],
  ["access", "granted:apps", "/manager/permissions?section=apps"],
  ["access", "connections:c1", "/manager/connected-services?connection=c1"],
  ["system", "services:external:tracker", "/manager/services?service=external%3Atracker"],
  ["system", "setup:m1", "/manager/machines?setup=m1"],
  ["system", "machines:show:m1", "/manager/machines?show=m1"],
  ["system", "machines:add", "/manager/machines?add=1"],
] as const)("%s %s and %s map to each other", (section, view, link) => {
  expect(managerPathOf({ section, view })).toBe(link);
  expect(managerDestinationOfPath(...splitAtFirst(link, "?"))).toEqual({ section, view });
});

// The second row gives the alias no machine, so its setup value is overwritten with nothing and
// the plain list opens. The third shows setup winning over add.
test.each([
  ["/manager/machine-setup", "?machine=m1", "setup:m1"],
  ["/manager/machine-setup", "setup=m1", "machines"],
  ["/manager/machines/", "add=1&setup=m1", "setup:m1"],
  ["/manager/marketplace", "", "overview"],
  ["/manager", "", "overview"],
])("%s with %s opens the view %s", (path, search, view) => {
  expect(managerDestinationOfPath(path, search)).toEqual({ section: "system", view });
});

test.each([
  ["/home/devices/", "/manager/devices"],
  ["/machines", "/manager/machines"],
  ["/machines/m1", null],
])("the app path %s leads to %s", (path, link) => {
  const destination = managerDestinationOfAppPath(path);
  // A null destination is passed through as it is, since managerPathOf needs a real one.
  expect(destination && managerPathOf(destination)).toBe(link);
});

test("an unknown view falls back to the first page of its section", () => {
  expect(managerCategoryOf({ section: "access", view: "services:x" }).id).toBe("providers");
  expect(managerCategoryOf({ section: "link", view: "/marketplace/discover" }).id).toBe("overview");
});
