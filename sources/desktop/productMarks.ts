export type AppBrand =
  "zoda" | "develop" | "flow" | "shift" | "studio" | "line" | "marketplace" | "qa";

/** A stroke of a mark, in canvas units. Its end points are also the axis of its gradient. */
export interface ProductMarkStroke {
  readonly x1: number;
  readonly y1: number;
  readonly x2: number;
  readonly y2: number;
  readonly colors: readonly string[];
  /** Where on the axis each colour lies, from 0 to 1. Evenly spread when left out. */
  readonly offsets?: readonly number[];
  /** An SVG path to follow instead of the straight line. */
  readonly d?: string;
}

export interface ProductMarkCircle {
  readonly cx: number;
  readonly cy: number;
  readonly r: number;
  readonly color: string;
}

export interface ProductMark {
  readonly name: string;
  /** A regular expression for the product's app paths. Empty if no path selects the product. */
  readonly route: string;
  /** Width of the strokes. */
  readonly width: number;
  readonly strokes: readonly ProductMarkStroke[];
  readonly circles?: readonly ProductMarkCircle[];
  /** Colours of the start-up dots: top left, bottom right, bottom left, top right. */
  readonly dots: readonly [string, string, string, string];
  readonly small?: number;
  readonly favicon?: string;
}

type Line = readonly [x1: number, y1: number, x2: number, y2: number];

/** The marks of the products, drawn on a canvas of 1024 units around the point 512, 493. */
export const productMarks: Readonly<Record<AppBrand, ProductMark>> = {
  zoda: {
    name: "Zoda",
    route: "",
    width: 88,
    strokes: [
      ...lines(["#0A84FF", "#18D9FF"], [372, 593, 472, 333]),
      ...lines(["#6B46F0", "#F24FD0"], [552, 653, 652, 393]),
    ],
    dots: ["#0A84FF", "#18D9FF", "#6B46F0", "#F24FD0"],
  },
  develop: {
    name: "Develop",
    route: "^/(?:develop|intelligence|projects/[^/]+/intelligence)(?:/|$)",
    width: 52,
    strokes: lines(
      ["#2F6BFF", "#7A5CFF", "#B44CFF"],
      [452, 353, 332, 493],
      [332, 493, 452, 633],
      [572, 353, 692, 493],
      [692, 493, 572, 633],
    ),
    dots: ["#2F6BFF", "#7A5CFF", "#B44CFF", "#8FA8FF"],
  },
  flow: {
    name: "Flow",
    route: "^/(?:flow|workflow-creator)(?:/|$)",
    width: 56,
    strokes: lines(
      ["#00B8A9", "#3DDC84"],
      [332, 493, 512, 493],
      [512, 493, 692, 373],
      [512, 493, 692, 613],
    ),
    dots: ["#00B8A9", "#3DDC84", "#1FCB97", "#A8F0C6"],
  },
  shift: {
    name: "Shift",
    route: "^/(?:shift|status-companion)(?:/|$)",
    width: 56,
    strokes: lines(
      ["#FF7A1A", "#FFC53D"],
      [512, 653, 512, 333],
      [512, 333, 372, 473],
      [512, 333, 652, 473],
    ),
    dots: ["#FF7A1A", "#FFC53D", "#FF9F2B", "#FFE0A3"],
  },
  studio: {
    name: "Studio",
    route: "^/studio(?:/|$)",
    width: 52,
    strokes: lines(
      ["#FF3D81", "#FF6B5E", "#FFB057"],
      [362, 553, 362, 433],
      [462, 643, 462, 343],
      [562, 593, 562, 393],
      [662, 533, 662, 453],
    ),
    dots: ["#FF3D81", "#FF6B5E", "#FFB057", "#FFC9D9"],
  },
  line: {
    name: "Lines",
    route: "^/lines(?:/|$)",
    width: 52,
    strokes: lines(
      ["#00A3D9", "#6FE3FF"],
      [332, 383, 582, 383],
      [442, 493, 692, 493],
      [332, 603, 582, 603],
    ),
    dots: ["#00A3D9", "#6FE3FF", "#33C1EE", "#C2F3FF"],
  },
  marketplace: {
    name: "Marketplace",
    route: "^/marketplace(?:/|$)",
    width: 30,
    strokes: [
      {
        x1: 422,
        y1: 433,
        x2: 602,
        y2: 433,
        colors: ["#18C29C", "#2F8BFF"],
        d: "M422 433 C422 303 602 303 602 433",
      },
      {
        x1: 342,
        y1: 433,
        x2: 682,
        y2: 653,
        colors: ["#18C29C", "#2F8BFF"],
        d: "M342 433 H682 L642 653 H382 Z",
      },
    ],
    circles: [
      { cx: 467, cy: 503, r: 22, color: "#18C29C" },
      { cx: 557, cy: 503, r: 22, color: "#2F8BFF" },
      { cx: 467, cy: 588, r: 22, color: "#FFB057" },
      { cx: 557, cy: 588, r: 22, color: "#F24FD0" },
    ],
    dots: ["#18C29C", "#F24FD0", "#FFB057", "#2F8BFF"],
    favicon: "292 273 440 440",
  },
  qa: {
    name: "QA",
    route: "",
    width: 48,
    strokes: lines(
      ["#3BB54A", "#B5E853"],
      [322, 513, 402, 593],
      [402, 593, 562, 403],
      [492, 563, 522, 593],
      [522, 593, 702, 403],
    ),
    dots: ["#3BB54A", "#B5E853", "#78CF4F", "#E2F7B8"],
  },
};

/** The brand of the product that owns the path; "zoda" by default. */
export function appBrandForPath(path: string): AppBrand {
  const brands = Object.keys(productMarks) as AppBrand[];
  const owns = ({ route }: ProductMark) => route !== "" && new RegExp(route).test(path);
  return brands.find((brand) => owns(productMarks[brand])) ?? "zoda";
}

function lines(colors: readonly string[], ...ends: readonly Line[]): readonly ProductMarkStroke[] {
  return ends.map(([x1, y1, x2, y2]) => ({ x1, y1, x2, y2, colors }));
}
