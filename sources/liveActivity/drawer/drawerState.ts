/** The state of the phone's work drawer, a bottom sheet with three heights and four tabs. */
import { isOneOf } from "@zanvo/zoda/lib/records";

/**
 * The tab type and the runtime check both derive from this list. A tab added here must also get a
 * label below, or the label record no longer compiles.
 */
export const MOBILE_DRAWER_TABS = ["home", "activity", "tools", "pins"] as const;

export type MobileDrawerTab = (typeof MOBILE_DRAWER_TABS)[number];
export type MobileDrawerHeight = "closed" | "peek" | "full";

export const MOBILE_DRAWER_TAB_LABELS: Readonly<Record<MobileDrawerTab, string>> = {
  home: "Home",
  activity: "Activity",
  tools: "Tools",
  pins: "Pins",
};

export const DEFAULT_MOBILE_DRAWER_TAB: MobileDrawerTab = "home";

/**
 * A closed drawer is on the default tab: the reducer resets the tab on closing and ignores tab
 * choices while closed. Reopening without a named tab therefore starts at home.
 */
export interface MobileDrawerState {
  readonly height: MobileDrawerHeight;
  readonly tab: MobileDrawerTab;
  /** Counts the requests to focus the Ask field. Closing does not reset it. */
  readonly askToken: number;
}

export interface MobileDrawerOpenOptions {
  /** An unknown tab is ignored. */
  readonly tab?: string;
  readonly ask?: boolean;
}

export type MobileDrawerAction =
  | { readonly type: "open"; readonly options?: MobileDrawerOpenOptions }
  | { readonly type: "close" }
  | { readonly type: "toggle" }
  | { readonly type: "snap"; readonly to: MobileDrawerHeight }
  | { readonly type: "tab"; readonly tab: MobileDrawerTab };

export const CLOSED_MOBILE_DRAWER: MobileDrawerState = {
  height: "closed",
  tab: DEFAULT_MOBILE_DRAWER_TAB,
  askToken: 0,
};

export function isMobileDrawerTab(value: unknown): value is MobileDrawerTab {
  return isOneOf(MOBILE_DRAWER_TABS, value);
}

/** Returns the same record when nothing changes, except that opening a named tab always makes a new one. */
export function mobileDrawerReducer(
  state: MobileDrawerState,
  action: MobileDrawerAction,
): MobileDrawerState {
  switch (action.type) {
    case "open":
      return open(state, action.options);
    case "close":
      return snap(state, "closed");
    case "toggle":
      // Toggling never leads to full height: a closed drawer opens at peek, and both open heights
      // close.
      return state.height === "closed" ? open(state) : snap(state, "closed");
    case "snap":
      return snap(state, action.to);
    case "tab":
      return selectTab(state, action.tab);
    default:
      return state;
  }
}

function open(
  state: MobileDrawerState,
  { tab, ask }: MobileDrawerOpenOptions = {},
): MobileDrawerState {
  const askToken = state.askToken + (ask ? 1 : 0);
  // A known tab goes straight to full height, even from peek. The fresh record is returned without
  // comparing, so repeating the same request still notifies the store's listeners.
  if (isMobileDrawerTab(tab)) return { height: "full", tab, askToken };
  if (state.height === "closed")
    return { height: "peek", tab: DEFAULT_MOBILE_DRAWER_TAB, askToken };
  // An open drawer keeps its height and tab here. With `ask`, only the token moves, for example
  // from 2 to 3, which is enough to request focus again; without it, the same record means no
  // notification.
  return ask ? { ...state, askToken } : state;
}

function snap(state: MobileDrawerState, height: MobileDrawerHeight): MobileDrawerState {
  if (height === state.height) return state;
  // Moving between peek and full keeps the chosen tab; only closing drops it.
  return { ...state, height, tab: height === "closed" ? DEFAULT_MOBILE_DRAWER_TAB : state.tab };
}

function selectTab(state: MobileDrawerState, tab: MobileDrawerTab): MobileDrawerState {
  // Choosing the tab already shown at peek is not a repeat, since it still raises the drawer to
  // full height.
  const isShown = state.height === "full" && state.tab === tab;
  return state.height === "closed" || isShown ? state : { ...state, height: "full", tab };
}
