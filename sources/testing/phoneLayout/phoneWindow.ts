/** Gives jsdom, which computes no layout, the window size and layout of a phone. */
import { act } from "@testing-library/react";
import { afterEach } from "vitest";
import { layoutFaults } from "./layoutFaults";
import { setTextScale } from "./textSize";
import { type Box, type LaidOut, layOutWindow } from "./yogaLayout";

/** The narrowest supported phone, a typical one, and a small one on its side. */
const PHONES = [
  { width: 320, height: 640 },
  { width: 390, height: 844 },
  { width: 568, height: 320 },
] as const;

let phone: (typeof PHONES)[number] = PHONES[0];
let boxes = new Map<Element, Box>();
const NOWHERE: Box = { left: 0, top: 0, width: 0, height: 0 };
const boxOf = (element: Element): Box => boxes.get(element) ?? NOWHERE;

/** The elements that react-native-web observes, each with its last reported box. */
const observed = new Map<Element, Box>();
let announce: (elements: readonly Element[]) => void = () => {};

Object.defineProperties(document.documentElement, {
  clientWidth: { get: () => phone.width },
  clientHeight: { get: () => phone.height },
});
Object.defineProperties(window.screen, {
  width: { get: () => phone.width },
  height: { get: () => phone.height },
});

const measured = (side: keyof Box): PropertyDescriptor => ({
  get(this: Element) {
    return boxOf(this)[side];
  },
});
Object.defineProperties(HTMLElement.prototype, {
  offsetLeft: measured("left"),
  offsetTop: measured("top"),
  offsetWidth: measured("width"),
  offsetHeight: measured("height"),
});
Element.prototype.getBoundingClientRect = function () {
  const { left: x, top: y, width, height } = boxOf(this);
  return DOMRect.fromRect({ x, y, width, height });
};

/**
 * react-native-web creates one observer for all `onLayout` listeners and reads sizes from the
 * elements.
 */
globalThis.ResizeObserver = class implements ResizeObserver {
  constructor(callback: ResizeObserverCallback) {
    announce = (elements) =>
      callback(
        elements.map((target) => ({ target }) as ResizeObserverEntry),
        this,
      );
  }
  observe = (element: Element): void => void observed.set(element, NOWHERE);
  unobserve = (element: Element): void => void observed.delete(element);
  disconnect = (): void => observed.clear();
};

function take(next: typeof phone): void {
  phone = next;
  act(() => void window.dispatchEvent(new Event("resize")));
}

afterEach(() => take(PHONES[0]));

/**
 * The layout faults of everything that the test has rendered, on each phone; see `layoutFaults`.
 */
export async function faultsOnPhones({ textScale = 1 } = {}): Promise<string[]> {
  setTextScale(textScale);
  const faults: string[] = [];
  for (const next of PHONES) {
    take(next);
    const windows = await layOut();
    faults.push(...windows.flatMap(layoutFaults).map((fault) => `${next.width} wide: ${fault}`));
  }
  return faults;
}

/**
 * Lays out the page and its modals repeatedly, as some views re-render once their size is known.
 */
async function layOut(): Promise<LaidOut[]> {
  let resized: Element[] = [];
  for (let round = 0; round < 10; round += 1) {
    const windows = [...document.body.children].map((element) => layOutWindow(element, phone));
    boxes = new Map(windows.flatMap(boxesIn));
    resized = [...observed.keys()].filter(isResized);
    if (resized.length === 0) return windows;
    for (const element of resized) observed.set(element, boxOf(element));
    announce(resized);
    await act(() => new Promise((resolve) => setTimeout(resolve)));
  }
  const restless = resized.map(({ outerHTML }) => outerHTML.slice(0, 300));
  throw new Error(`The layout never comes to rest:\n${restless.join("\n")}`);
}

function isResized(element: Element): boolean {
  const before = observed.get(element) ?? NOWHERE;
  const { width, height } = boxOf(element);
  return width !== before.width || height !== before.height;
}

function boxesIn({ element, box, children }: LaidOut): [Element, Box][] {
  return [[element, box], ...children.flatMap(boxesIn)];
}
