/*
 * Holds the stroke glyph components by name and translates names of the line and outline fonts
 * into that vocabulary. The translators return a name, not a component: the icon wrappers use it
 * to decide between stroke and font, and `StrokeGlyph` then turns the name into a component
 * through `strokeGlyph`. The tables are constants, so the functions keep no state and can be
 * called in any order. Each value in the two translation tables has to be a key of `GLYPHS`; both
 * are typed as plain strings, so the compiler does not report a misspelled target, and the icon
 * would render as nothing.
 */
import { lookUp } from "@zanvo/zoda/lib/records";
import Activity from "lucide-react-native/icons/activity";
import Archive from "lucide-react-native/icons/archive";
import ArrowDown from "lucide-react-native/icons/arrow-down";
import ArrowLeft from "lucide-react-native/icons/arrow-left";
import ArrowLeftRight from "lucide-react-native/icons/arrow-left-right";
import ArrowRight from "lucide-react-native/icons/arrow-right";
import ArrowUp from "lucide-react-native/icons/arrow-up";
import Ban from "lucide-react-native/icons/ban";
import Bell from "lucide-react-native/icons/bell";
import Book from "lucide-react-native/icons/book";
import Bookmark from "lucide-react-native/icons/bookmark";
import Box from "lucide-react-native/icons/box";
import Bug from "lucide-react-native/icons/bug";
import ChartColumn from "lucide-react-native/icons/chart-column";
import Check from "lucide-react-native/icons/check";
import ChevronDown from "lucide-react-native/icons/chevron-down";
import ChevronLeft from "lucide-react-native/icons/chevron-left";
import ChevronRight from "lucide-react-native/icons/chevron-right";
import ChevronUp from "lucide-react-native/icons/chevron-up";
import ChevronsDown from "lucide-react-native/icons/chevrons-down";
import ChevronsUp from "lucide-react-native/icons/chevrons-up";
import Circle from "lucide-react-native/icons/circle";
import CircleAlert from "lucide-react-native/icons/circle-alert";
import CircleCheck from "lucide-react-native/icons/circle-check";
import CircleMinus from "lucide-react-native/icons/circle-minus";
import CirclePause from "lucide-react-native/icons/circle-pause";
import CirclePlay from "lucide-react-native/icons/circle-play";
import CirclePlus from "lucide-react-native/icons/circle-plus";
import CircleQuestionMark from "lucide-react-native/icons/circle-question-mark";
import CircleStop from "lucide-react-native/icons/circle-stop";
import CircleX from "lucide-react-native/icons/circle-x";
import Clock from "lucide-react-native/icons/clock";
import Cloud from "lucide-react-native/icons/cloud";
import CloudDownload from "lucide-react-native/icons/cloud-download";
import CloudOff from "lucide-react-native/icons/cloud-off";
import CloudUpload from "lucide-react-native/icons/cloud-upload";
import CodeXml from "lucide-react-native/icons/code-xml";
import Coins from "lucide-react-native/icons/coins";
import Copy from "lucide-react-native/icons/copy";
import Cpu from "lucide-react-native/icons/cpu";
import Delete from "lucide-react-native/icons/delete";
import Diamond from "lucide-react-native/icons/diamond";
import Download from "lucide-react-native/icons/download";
import Ellipsis from "lucide-react-native/icons/ellipsis";
import EllipsisVertical from "lucide-react-native/icons/ellipsis-vertical";
import Equal from "lucide-react-native/icons/equal";
import ExternalLink from "lucide-react-native/icons/external-link";
import Eye from "lucide-react-native/icons/eye";
import EyeOff from "lucide-react-native/icons/eye-off";
import FastForward from "lucide-react-native/icons/fast-forward";
import File from "lucide-react-native/icons/file";
import FilePlus from "lucide-react-native/icons/file-plus";
import FileText from "lucide-react-native/icons/file-text";
import Film from "lucide-react-native/icons/film";
import Flag from "lucide-react-native/icons/flag";
import FlaskConical from "lucide-react-native/icons/flask-conical";
import Folder from "lucide-react-native/icons/folder";
import FolderOpen from "lucide-react-native/icons/folder-open";
import Funnel from "lucide-react-native/icons/funnel";
import Gift from "lucide-react-native/icons/gift";
import GitBranch from "lucide-react-native/icons/git-branch";
import GitMerge from "lucide-react-native/icons/git-merge";
import Globe from "lucide-react-native/icons/globe";
import Hammer from "lucide-react-native/icons/hammer";
import Hand from "lucide-react-native/icons/hand";
import Hourglass from "lucide-react-native/icons/hourglass";
import House from "lucide-react-native/icons/house";
import Inbox from "lucide-react-native/icons/inbox";
import Info from "lucide-react-native/icons/info";
import Key from "lucide-react-native/icons/key";
import Keyboard from "lucide-react-native/icons/keyboard";
import Laptop from "lucide-react-native/icons/laptop";
import Layers from "lucide-react-native/icons/layers";
import LayoutGrid from "lucide-react-native/icons/layout-grid";
import Lightbulb from "lucide-react-native/icons/lightbulb";
import Link from "lucide-react-native/icons/link";
import List from "lucide-react-native/icons/list";
import ListChecks from "lucide-react-native/icons/list-checks";
import Loader from "lucide-react-native/icons/loader";
import Locate from "lucide-react-native/icons/locate";
import Lock from "lucide-react-native/icons/lock";
import LogIn from "lucide-react-native/icons/log-in";
import LogOut from "lucide-react-native/icons/log-out";
import MapSheet from "lucide-react-native/icons/map";
import Maximize from "lucide-react-native/icons/maximize";
import MessageCircle from "lucide-react-native/icons/message-circle";
import MessageCircleMore from "lucide-react-native/icons/message-circle-more";
import MessagesSquare from "lucide-react-native/icons/messages-square";
import Minus from "lucide-react-native/icons/minus";
import Monitor from "lucide-react-native/icons/monitor";
import Network from "lucide-react-native/icons/network";
import Orbit from "lucide-react-native/icons/orbit";
import Palette from "lucide-react-native/icons/palette";
import Paperclip from "lucide-react-native/icons/paperclip";
import Pause from "lucide-react-native/icons/pause";
import Pencil from "lucide-react-native/icons/pencil";
import Play from "lucide-react-native/icons/play";
import Plus from "lucide-react-native/icons/plus";
import Puzzle from "lucide-react-native/icons/puzzle";
import QrCode from "lucide-react-native/icons/qr-code";
import Radio from "lucide-react-native/icons/radio";
import RefreshCw from "lucide-react-native/icons/refresh-cw";
import Repeat from "lucide-react-native/icons/repeat";
import Rocket from "lucide-react-native/icons/rocket";
import RotateCw from "lucide-react-native/icons/rotate-cw";
import Save from "lucide-react-native/icons/save";
import Scale from "lucide-react-native/icons/scale";
import Scan from "lucide-react-native/icons/scan";
import Search from "lucide-react-native/icons/search";
import Server from "lucide-react-native/icons/server";
import Settings from "lucide-react-native/icons/settings";
import Share from "lucide-react-native/icons/share";
import Shield from "lucide-react-native/icons/shield";
import ShoppingBag from "lucide-react-native/icons/shopping-bag";
import Signpost from "lucide-react-native/icons/signpost";
import SkipForward from "lucide-react-native/icons/skip-forward";
import SlidersHorizontal from "lucide-react-native/icons/sliders-horizontal";
import SlidersVertical from "lucide-react-native/icons/sliders-vertical";
import Smartphone from "lucide-react-native/icons/smartphone";
import Sparkles from "lucide-react-native/icons/sparkles";
import Square from "lucide-react-native/icons/square";
import SquareCheck from "lucide-react-native/icons/square-check";
import SquarePen from "lucide-react-native/icons/square-pen";
import Store from "lucide-react-native/icons/store";
import Terminal from "lucide-react-native/icons/terminal";
import TextAlignStart from "lucide-react-native/icons/text-align-start";
import Trash2 from "lucide-react-native/icons/trash-2";
import TriangleAlert from "lucide-react-native/icons/triangle-alert";
import Type from "lucide-react-native/icons/type";
import Undo2 from "lucide-react-native/icons/undo-2";
import Unlink from "lucide-react-native/icons/unlink";
import Upload from "lucide-react-native/icons/upload";
import User from "lucide-react-native/icons/user";
import Users from "lucide-react-native/icons/users";
import WandSparkles from "lucide-react-native/icons/wand-sparkles";
import Wifi from "lucide-react-native/icons/wifi";
import WifiOff from "lucide-react-native/icons/wifi-off";
import Wrench from "lucide-react-native/icons/wrench";
import X from "lucide-react-native/icons/x";
import Zap from "lucide-react-native/icons/zap";
import type { ComponentType } from "react";
import type { StyleProp, ViewStyle } from "react-native";

/** The subset of the icon library's props that the client uses. */
export interface StrokeGlyphProps {
  /**
   * `StrokeGlyph` takes this from a positive width in the style, or else from the balanced size,
   * so a style width of 20 wins over a `size` of 16. The stroke width is derived from the same
   * number: at width 18 it is 1.5 * 24 / 18 = 2 units, which the 18/24 scale brings back to 1.5 on
   * screen. Zero would break that division, which is why a style width of zero or less is ignored.
   */
  readonly width: number;
  /**
   * Equal to the width unless the style has a positive height of its own, so a style with only
   * `width: 20` gives a 20 by 20 glyph. A differing height does not affect the stroke width, which
   * is computed from the width alone.
   */
  readonly height: number;
  /**
   * A plain string, although a React Native text style may hold other colour values.
   * `splitGlyphStyle` drops a style colour that is not a string, and `StrokeGlyph` then picks the
   * `color` prop first, the style's colour second and "black" last, so the glyph is given a colour
   * in each case.
   */
  readonly color: string;
  /** In units of the glyph's 24-unit view box. */
  readonly strokeWidth: number;
  /**
   * A view style, whereas callers of `StrokeGlyph` pass a text style, as they would to a font
   * glyph. The colour and the text-only entries such as `fontSize` and `lineHeight` are removed
   * before the rest arrives here. `flexShrink: 0` is put in front of it, so a caller's own
   * `flexShrink` still takes effect.
   */
  readonly style: StyleProp<ViewStyle>;
  /**
   * Handed through from the caller's props, and undefined when the caller gives none.
   */
  readonly testID?: string;
}

/**
 * One component type for the whole table, so that `StrokeGlyph` can render whichever entry it
 * finds with the same props. An icon added to `GLYPHS` has to accept exactly this set; a component
 * that required a further prop would fail to type-check there.
 */
type GlyphComponent = ComponentType<StrokeGlyphProps>;

/**
 * The client's stroke glyphs by name. Each is imported individually, so that only these are
 * bundled. The two maps below translate icon font names to them.
 */
const GLYPHS: Readonly<Record<string, GlyphComponent>> = {
  activity: Activity,
  archive: Archive,
  "arrow-down": ArrowDown,
  "arrow-left": ArrowLeft,
  "arrow-left-right": ArrowLeftRight,
  "arrow-right": ArrowRight,
  "arrow-up": ArrowUp,
  ban: Ban,
  bell: Bell,
  book: Book,
  bookmark: Bookmark,
  box: Box,
  bug: Bug,
  "chart-column": ChartColumn,
  check: Check,
  "chevron-down": ChevronDown,
  "chevron-left": ChevronLeft,
  "chevron-right": ChevronRight,
  "chevron-up": ChevronUp,
  "chevrons-down": ChevronsDown,
  "chevrons-up": ChevronsUp,
  circle: Circle,
  "circle-alert": CircleAlert,
  "circle-check": CircleCheck,
  "circle-minus": CircleMinus,
  "circle-pause": CirclePause,
  "circle-play": CirclePlay,
  "circle-plus": CirclePlus,
  "circle-question-mark": CircleQuestionMark,
  "circle-stop": CircleStop,
  "circle-x": CircleX,
  clock: Clock,
  cloud: Cloud,
  "cloud-download": CloudDownload,
  "cloud-off": CloudOff,
  "cloud-upload": CloudUpload,
  "code-xml": CodeXml,
  coins: Coins,
  copy: Copy,
  cpu: Cpu,
  delete: Delete,
  diamond: Diamond,
  download: Download,
  ellipsis: Ellipsis,
  "ellipsis-vertical": EllipsisVertical,
  equal: Equal,
  "external-link": ExternalLink,
  eye: Eye,
  "eye-off": EyeOff,
  "fast-forward": FastForward,
  file: File,
  "file-plus": FilePlus,
  "file-text": FileText,
  film: Film,
  flag: Flag,
  "flask-conical": FlaskConical,
  folder: Folder,
  "folder-open": FolderOpen,
  funnel: Funnel,
  gift: Gift,
  "git-branch": GitBranch,
  "git-merge": GitMerge,
  globe: Globe,
  hammer: Hammer,
  hand: Hand,
  hourglass: Hourglass,
  house: House,
  inbox: Inbox,
  info: Info,
  key: Key,
  keyboard: Keyboard,
  laptop: Laptop,
  layers: Layers,
  "layout-grid": LayoutGrid,
  lightbulb: Lightbulb,
  link: Link,
  list: List,
  "list-checks": ListChecks,
  loader: Loader,
  locate: Locate,
  lock: Lock,
  "log-in": LogIn,
  "log-out": LogOut,
  map: MapSheet,
  maximize: Maximize,
  "message-circle": MessageCircle,
  "message-circle-more": MessageCircleMore,
  "messages-square": MessagesSquare,
  minus: Minus,
  monitor: Monitor,
  network: Network,
  orbit: Orbit,
  palette: Palette,
  paperclip: Paperclip,
  pause: Pause,
  pencil: Pencil,
  play: Play,
  plus: Plus,
  puzzle: Puzzle,
  "qr-code": QrCode,
  radio: Radio,
  "refresh-cw": RefreshCw,
  repeat: Repeat,
  rocket: Rocket,
  "rotate-cw": RotateCw,
  save: Save,
  scale: Scale,
  scan: Scan,
  search: Search,
  server: Server,
  settings: Settings,
  share: Share,
  shield: Shield,
  "shopping-bag": ShoppingBag,
  signpost: Signpost,
  "skip-forward": SkipForward,
  "sliders-horizontal": SlidersHorizontal,
  "sliders-vertical": SlidersVertical,
  smartphone: Smartphone,
  sparkles: Sparkles,
  square: Square,
  "square-check": SquareCheck,
  "square-pen": SquarePen,
  store: Store,
  terminal: Terminal,
  "text-align-start": TextAlignStart,
  "trash-2": Trash2,
  "triangle-alert": TriangleAlert,
  type: Type,
  "undo-2": Undo2,
  unlink: Unlink,
  upload: Upload,
  user: User,
  users: Users,
  "wand-sparkles": WandSparkles,
  wifi: Wifi,
  "wifi-off": WifiOff,
  wrench: Wrench,
  x: X,
  zap: Zap,
};

/** Line-font names that differ in the stroke set. */
const LINE_NAMES: Readonly<Record<string, string>> = {
  "alert-circle": "circle-alert",
  "alert-triangle": "triangle-alert",
  "bar-chart-2": "chart-column",
  "check-circle": "circle-check",
  "check-square": "square-check",
  edit: "square-pen",
  "edit-2": "pencil",
  filter: "funnel",
  grid: "layout-grid",
  "help-circle": "circle-question-mark",
  home: "house",
  "minus-circle": "circle-minus",
  "more-horizontal": "ellipsis",
  "more-vertical": "ellipsis-vertical",
  "pause-circle": "circle-pause",
  "play-circle": "circle-play",
  "plus-circle": "circle-plus",
  sliders: "sliders-vertical",
  "stop-circle": "circle-stop",
  tool: "wrench",
  "x-circle": "circle-x",
};

/**
 * Outline-font names that do not simply end in "-outline" after the stroke glyph's name. Filled glyphs and
 * brand logos have no stroke form and stay with the font.
 */
const OUTLINE_NAMES: Readonly<Record<string, string>> = {
  "add-circle-outline": "circle-plus",
  "add-outline": "plus",
  "alert-circle-outline": "circle-alert",
  "arrow-back": "arrow-left",
  "arrow-back-outline": "arrow-left",
  "arrow-down": "arrow-down",
  "arrow-forward": "arrow-right",
  "arrow-forward-outline": "arrow-right",
  "arrow-undo-outline": "undo-2",
  "arrow-up": "arrow-up",
  "attach-outline": "paperclip",
  "backspace-outline": "delete",
  "bag-outline": "shopping-bag",
  "bar-chart-outline": "chart-column",
  "build-outline": "wrench",
  "bulb-outline": "lightbulb",
  "cash-outline": "coins",
  "chatbubble-ellipses-outline": "message-circle-more",
  "chatbubble-outline": "message-circle",
  "chatbubbles-outline": "messages-square",
  "checkbox-outline": "square-check",
  checkmark: "check",
  "checkmark-circle-outline": "circle-check",
  "checkmark-outline": "check",
  "chevron-back": "chevron-left",
  "chevron-back-outline": "chevron-left",
  "chevron-down": "chevron-down",
  "chevron-forward": "chevron-right",
  "chevron-forward-outline": "chevron-right",
  "chevron-up": "chevron-up",
  close: "x",
  "close-circle-outline": "circle-x",
  "close-outline": "x",
  "cloud-offline-outline": "cloud-off",
  "code-slash-outline": "code-xml",
  "color-palette-outline": "palette",
  "color-wand-outline": "wand-sparkles",
  "construct-outline": "hammer",
  "create-outline": "square-pen",
  "cube-outline": "box",
  "desktop-outline": "monitor",
  "document-attach-outline": "file-plus",
  "document-outline": "file",
  "document-text-outline": "file-text",
  "ellipse-outline": "circle",
  "ellipsis-horizontal": "ellipsis",
  "ellipsis-horizontal-outline": "ellipsis",
  "ellipsis-vertical": "ellipsis-vertical",
  "expand-outline": "maximize",
  "extension-puzzle-outline": "puzzle",
  "file-tray-outline": "inbox",
  "flash-outline": "zap",
  "flask-outline": "flask-conical",
  "git-network-outline": "network",
  "grid-outline": "layout-grid",
  "hand-left-outline": "hand",
  "hardware-chip-outline": "cpu",
  "help-circle-outline": "circle-question-mark",
  "home-outline": "house",
  "information-circle-outline": "info",
  "keypad-outline": "keyboard",
  "lock-closed-outline": "lock",
  "notifications-outline": "bell",
  "open-outline": "external-link",
  "options-outline": "sliders-horizontal",
  "people-outline": "users",
  "person-outline": "user",
  "phone-portrait-outline": "smartphone",
  "planet-outline": "orbit",
  "play-forward-outline": "fast-forward",
  "play-skip-forward-outline": "skip-forward",
  "pulse-outline": "activity",
  "push-outline": "upload",
  "refresh-outline": "rotate-cw",
  "remove-circle-outline": "circle-minus",
  "remove-outline": "minus",
  "reorder-three-outline": "text-align-start",
  "reorder-two-outline": "equal",
  "stop-circle-outline": "circle-stop",
  "stop-outline": "square",
  "storefront-outline": "store",
  "swap-horizontal-outline": "arrow-left-right",
  "sync-outline": "refresh-cw",
  "text-outline": "type",
  "time-outline": "clock",
  "trail-sign-outline": "signpost",
  "trash-outline": "trash-2",
  "warning-outline": "triangle-alert",
};

/**
 * The last step from a name to something that can be rendered. It knows the stroke vocabulary
 * only: "house" gives a component, but the line font's "home" gives undefined and has to pass
 * through `strokeForLine` first. `StrokeGlyph` depends on the undefined result to render nothing
 * instead of failing on a missing component.
 */
export function strokeGlyph(name: string): GlyphComponent | undefined {
  // The table's type promises a component for any string, so a plain index could hide a missing
  // entry from the compiler. The return type above keeps undefined visible, and callers have to
  // deal with it before they render.
  return lookUp(GLYPHS, name);
}

/** Whether the stroke set has a glyph of exactly this name. */
export function hasStrokeGlyph(name: string): boolean {
  // Looks at own keys only, so a name such as "constructor" or "toString", which any object
  // literal inherits, does not count as a glyph; the `in` operator would accept both. The match is
  // exact and case-sensitive: "trash-2" is found, "trash" and "Trash-2" are not.
  return Object.hasOwn(GLYPHS, name);
}

/** The stroke equivalent of a line-font glyph. */
export function strokeForLine(name: unknown): string | undefined {
  // The table lists only names that differ, so undefined does not mean that there is no stroke
  // glyph: "search" gives undefined here although the stroke set has it under the same name.
  // Callers therefore combine this with `hasStrokeGlyph`. `LineIcon` asks here first and
  // `ZanvoIcon` asks there first, and both reach the same answer only because no key of
  // `LINE_NAMES` is also a key of `GLYPHS`. An entry that broke this rule would make the two draw
  // different icons for one name. A name that is not a string gives undefined instead of reaching
  // the lookup.
  return typeof name === "string" ? lookUp(LINE_NAMES, name) : undefined;
}

/** The stroke equivalent of an outline-font glyph. */
export function strokeForOutline(name: unknown): string | undefined {
  // The parameter is `unknown`, so the type has to be narrowed before the string methods below;
  // calling `endsWith` on a number or on undefined would throw. Undefined is also the answer for
  // "no stroke form", so the caller falls back to the font in both cases.
  if (typeof name !== "string") return undefined;
  // The explicit table comes before the suffix rule, so an entry in it wins if both could apply.
  // It is needed wherever removing the suffix does not give a stroke name: "trash-outline" would
  // become "trash", which the set does not have, while the table gives "trash-2".
  const renamed = lookUp(OUTLINE_NAMES, name);
  // Returns for two reasons at once: a translation was found, or there is none and the name lacks
  // the suffix, in which case `renamed` is undefined. A bare "folder" therefore gives undefined
  // although a stroke glyph of that name exists, and `OutlineIcon` keeps the font's own form. Bare
  // names that should become strokes have to be listed in the table, which is why "arrow-up" and
  // "chevron-down" are mapped to themselves there.
  if (renamed || !name.endsWith("-outline")) return renamed;
  // The minus applies to the length, so the slice ends eight characters before the end of the
  // name: "folder-open-outline" has 19 characters and leaves the first 11, "folder-open". The
  // `endsWith` check above guarantees that these eight characters are the suffix; without it, the
  // slice would cut into an unrelated name.
  const plainName = name.slice(0, -"-outline".length);
  // The shortened name is only a candidate. "cloud-outline" leaves "cloud", which is in the set
  // and is returned; "heart-outline" leaves "heart", which is not, and gives undefined so that
  // `OutlineIcon` draws it with the font. Returning the candidate unchecked would send
  // `StrokeGlyph` an unknown name, and the icon would disappear. An outline name whose plain form
  // is a key of `GLYPHS` thus needs no table entry.
  return hasStrokeGlyph(plainName) ? plainName : undefined;
}
