/*
 * Reads a request for a preview out of a page address, and writes such addresses. The parser
 * depends on its argument alone; `currentControlsReferencePreview` gathers that argument from the
 * running page's globals. Each check that fails ends in null. The link builder has to produce what
 * the parser accepts, so the two change together.
 */
import type { ZodaAccentName, ZodaThemeName } from "./palettes";
import { pageDocument } from "./themeDocument";

/** The pages that a developer can open in a forced theme and accent, to compare controls with a reference. */
export const CONTROLS_REFERENCE_ROUTES = {
  zoda: "/",
  develop: "/develop/projects/ui-fixture-project/planning",
  shift: "/shift/services",
} as const;

export type ControlsReferenceView = keyof typeof CONTROLS_REFERENCE_ROUTES;

const SCENARIOS = [
  "overview-usage",
  "overview-welcome",
  "provider-usage",
  "provider-balance",
] as const;
const WORK_ITEMS = ["task-sync", "task-dedupe"] as const;
/**
 * Compared exactly. The IPv6 entry has brackets because `location.hostname` keeps them.
 */
const LOCAL_HOSTS = ["localhost", "127.0.0.1", "[::1]"];

export interface ControlsReferencePreview {
  readonly view: ControlsReferenceView;
  readonly theme: ZodaThemeName;
  readonly accent: ZodaAccentName;
  readonly scenario?: (typeof SCENARIOS)[number];
}

export interface PreviewAddress {
  readonly dev: boolean;
  readonly platform: string;
  readonly hostname: string;
  readonly pathname: string;
  readonly search: string;
}

/** Parses strictly: a misspelt URL shows the ordinary page, never a partial preview. */
export function parseControlsReferencePreview(
  address: PreviewAddress,
): ControlsReferencePreview | null {
  if (!address.dev || address.platform !== "web" || !LOCAL_HOSTS.includes(address.hostname)) {
    return null;
  }
  // The path must match exactly: "/shift/services/" with a final slash opens no view.
  const view = (Object.keys(CONTROLS_REFERENCE_ROUTES) as ControlsReferenceView[]).find(
    (name) => CONTROLS_REFERENCE_ROUTES[name] === address.pathname,
  );
  if (!view) return null;

  // The permitted parameters depend on the view, so a scenario on "shift" is refused as unknown.
  const allowed = ["controlsPreview", "theme", "accent"];
  if (view === "develop") allowed.push("workItemId");
  if (view === "zoda") allowed.push("scenario");
  const query = new URLSearchParams(address.search);
  const names = [...query.keys()];
  // `keys()` lists a repeated name each time: two themes give two names but a set of one. `get`
  // alone would quietly take the first.
  if (new Set(names).size !== names.length || names.some((name) => !allowed.includes(name))) {
    return null;
  }

  if (query.get("controlsPreview") !== "1") return null;
  if (view === "develop" && !oneOf(WORK_ITEMS, query.get("workItemId"))) return null;
  // The default applies only when the parameter is absent. An empty "theme=" gives "", which
  // matches no choice and ends in null.
  const theme = oneOf(["dark", "light"] as const, query.get("theme") ?? "dark");
  const accent = oneOf(["yellow", "blue"] as const, query.get("accent") ?? "yellow");
  if (!theme || !accent) return null;
  // An absent scenario is left out of the result, while an unknown one refuses the whole address.
  if (!query.has("scenario")) return { view, theme, accent };
  const scenario = oneOf(SCENARIOS, query.get("scenario"));
  return scenario ? { view, theme, accent, scenario } : null;
}

/**
 * Returns the listed choice and not the input, which narrows the type. Case matters, and null
 * matches nothing.
 */
function oneOf<Choice extends string>(
  choices: readonly Choice[],
  value: string | null,
): Choice | undefined {
  return choices.find((choice) => choice === value);
}

export function currentControlsReferencePreview(): ControlsReferencePreview | null {
  // The cast admits runtimes without a `location`; the empty host name used then fails the host
  // check.
  const location = globalThis.location as Location | undefined;
  return parseControlsReferencePreview({
    dev: (globalThis as { __DEV__?: unknown }).__DEV__ === true,
    platform: pageDocument() ? "web" : "unknown",
    hostname: location?.hostname ?? "",
    pathname: location?.pathname ?? "",
    search: location?.search ?? "",
  });
}

export function controlsReferenceHref(
  view: ControlsReferenceView,
  theme: ZodaThemeName,
  accent: ZodaAccentName,
): string {
  const query = new URLSearchParams({ controlsPreview: "1", theme, accent });
  // The parser refuses this view without a known work item.
  if (view === "develop") query.set("workItemId", "task-sync");
  return `${CONTROLS_REFERENCE_ROUTES[view]}?${query}`;
}
