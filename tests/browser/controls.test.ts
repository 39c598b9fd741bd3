/*
 * Drives a page of sample controls in a real Chromium and checks what needs a browser's layout,
 * focus handling and accessibility tree: Tab order, Escape, placement, scrolling, outlines,
 * announced states and motion. One browser, one server and one page serve all the tests, so a test
 * begins by calling `show` to render the family it needs and must not rely on what an earlier one
 * left open. Uncaught page errors gather in `failures` and fail the test after which they are
 * found. Order matters near the end, where the reduced-motion test pauses the clock of that shared
 * page.
 */
import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { serveControlsPage } from "../../tools/controlsPage.mjs";
import { launchChromium } from "./chromium";

let browser: Browser;
let server: Awaited<ReturnType<typeof serveControlsPage>>;
let page: Page;
const failures: string[] = [];

beforeAll(async () => {
  // Vite bundles dependencies for the process's NODE_ENV, and under "test" `Animated` never animates.
  vi.stubEnv("NODE_ENV", "development");
  // The address to open is read from the server's `resolvedUrls` below, not assumed here.
  [browser, server] = await Promise.all([launchChromium(), serveControlsPage(0, { watch: false })]);
  page = await browser.newPage({
    viewport: { width: 1280, height: 800 },
    reducedMotion: "reduce",
  });
  // The listener is attached before the first navigation, so that errors thrown while the page
  // loads are caught as well. They are reported by the first test.
  page.on("pageerror", (error) => failures.push(error.message));
  await page.goto(server.resolvedUrls?.local[0] ?? "");
  await page.getByRole("region").first().waitFor();
  // Text in a fallback font has other widths, so no test measures anything before the page's fonts
  // have loaded.
  await page.evaluate(() => document.fonts.ready);
});

afterEach(() => {
  // `splice(0)` empties the list while handing over its contents, so an error fails one test and
  // not all the later ones too.
  expect(failures.splice(0)).toEqual([]);
});

afterAll(async () => {
  // Vitest runs this hook even if `beforeAll` failed, and then either variable may still be unset.
  await browser?.close();
  await server?.close();
});

/** Renders one family of controls afresh; "All" shows every family. */
async function show(family: string): Promise<void> {
  const families = page.getByRole("navigation", { name: "Families" });
  await families.getByRole("link", { name: family, exact: true }).click();
  // The click resolves before the page has necessarily reacted, so the mark on the current link is
  // awaited.
  await page.locator("a[aria-current]", { hasText: family }).waitFor();
}

/**
 * Without `exact`, Playwright matches names by substring and ignores case, so "Modal" would also
 * find "Busy modal".
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });

test("Tab stays inside a modal, and closing it gives the focus back", async () => {
  await show("Modals and dialogs");
  const opener = button("Modal");
  await opener.press("Enter");

  // The focused element is looked up inside the dialog. If the focus escaped to the page behind
  // it, the locator would find nothing and time out.
  const nextStop = async (key: string): Promise<string | null> => {
    await page.keyboard.press(key);
    return page.getByRole("dialog").locator(":focus").getAttribute("aria-label");
  };
  const round = ["Close Rename the session", "Name", "Cancel", "Rename"];
  // Two rounds show that the focus wraps: after "Rename", the fifth press must reach the close
  // button again.
  for (const stop of [...round, ...round]) expect(await nextStop("Tab")).toBe(stop);
  // The walk back starts at "Rename", where the second round ended, so "Cancel" comes first and
  // the wrap from the close button to "Rename" comes last.
  for (const stop of ["Cancel", "Name", "Close Rename the session", "Rename"]) {
    expect(await nextStop("Shift+Tab")).toBe(stop);
  }

  await page.keyboard.press("Escape");
  // `count()` does not wait, so the dialog must be gone by the time the key press has been
  // handled.
  expect(await page.getByRole("dialog").count()).toBe(0);
  expect(await opener.evaluate((element) => element === document.activeElement)).toBe(true);
});

test("Escape closes only the topmost overlay, and never a busy one", async () => {
  await show("Modals and dialogs");
  const dialogs = page.getByRole("dialog");
  const pressEscape = async (): Promise<number> => {
    await page.keyboard.press("Escape");
    return dialogs.count();
  };
  await button("With another one above").click();
  await button("Open another").click();
  // The array's elements are evaluated in order, so the first press must leave one of the two
  // dialogs and the second none.
  expect([await pressEscape(), await pressEscape()]).toEqual([1, 0]);

  await button("Busy modal").click();
  // The switch that makes the modal busy sits inside it. While it is on, Escape must leave the one
  // dialog open; once it is off, the same key closes it.
  const busy = dialogs.getByRole("switch", { name: "Busy" });
  await busy.click();
  expect(await pressEscape()).toBe(1);
  await busy.click();
  expect(await pressEscape()).toBe(0);
});

test("a hint without room below its button opens above it", async () => {
  await show("Notes");
  const opener = button("About the recovery key");
  // Aligning the button with the bottom edge of its scrolling area takes away the room below it.
  await opener.evaluate((element) => element.scrollIntoView({ block: "end" }));
  await opener.click();
  const hint = page.getByRole("dialog", { name: "About the recovery key" });
  const [above, below] = [await hint.boundingBox(), await opener.boundingBox()];
  // The hint's bottom edge may touch the button's top edge but not cross it: a hint at 500 with a
  // height of 200 passes for a button at 700, not for one at 699.
  expect((above?.y ?? 0) + (above?.height ?? 0)).toBeLessThanOrEqual(below?.y ?? 0);
  await page.keyboard.press("Escape");
});

test("the end of a long context menu and of a long sheet can be reached", async () => {
  await show("Page dialogs and floating surfaces");
  await button("Context menu").click();
  // Playwright scrolls an item into view before it clicks, so these clicks fail if the menu is cut
  // off and cannot scroll to its end.
  await page.getByRole("menuitem", { name: "Move to" }).click();
  await page.getByRole("menuitem", { name: "Project 30" }).click();
  // Choosing the item must close the submenu and the menu it came from.
  expect(await page.getByRole("menu").count()).toBe(0);

  await show("Page frames");
  await button("Open the sheet").click();
  // The click makes the sheet scroll to its last row, whose position is then compared with the
  // sheet's own box.
  await button("Check 12").click();
  const sheet = await page.getByRole("complementary", { name: "Checks" }).boundingBox();
  const lastRow = await button("Check 12").boundingBox();
  // The row's top edge must lie above the sheet's bottom edge, which it would not if the sheet
  // could not scroll that far.
  expect(lastRow?.y).toBeLessThan((sheet?.y ?? 0) + (sheet?.height ?? 0));
  await button("Close Checks").last().click();
});

test("the dock's handle follows a drag", async () => {
  await show("Page frames");
  const handle = page.getByRole("slider", { name: "Resize the log" });
  // Hovering puts the pointer on the handle, so that the press below grabs it.
  await handle.hover();
  const middle = async (): Promise<number> => ((await handle.boundingBox())?.y ?? 0) + 6;
  const start = await middle();
  await page.mouse.down();
  await page.mouse.move(640, start - 40, { steps: 4 });
  await page.mouse.up();
  // With a start of 500, the pointer ends at 460 and the handle must settle less than half a pixel
  // from there, which is what a precision of 0 allows. Polling gives the page time to render the
  // move.
  await expect.poll(middle).toBeCloseTo(start - 40, 0);
});

test("a crowded tab strip scrolls away from its active tab, and follows it when it narrows", async () => {
  await show("Desktop chrome");
  const strip = page.getByTestId("crowded-tabs");
  const tabList = strip.getByRole("tablist");
  const lastTab = strip.getByRole("tab", { name: "Archive" });
  // Compares only the right edges, since the last tab can be cut off on that side. A missing box
  // counts as not in view, so that polling goes on.
  const isLastTabInView = async (): Promise<boolean> => {
    const [list, tab] = [await tabList.boundingBox(), await lastTab.boundingBox()];
    return list !== null && tab !== null && tab.x + tab.width <= list.x + list.width;
  };
  // Scrolling on makes the opposite chevron appear, which changes the space left for the tabs.
  await strip.getByRole("button", { name: "Show more navigation tabs" }).click();
  await strip.getByRole("button", { name: "Show earlier navigation tabs" }).waitFor();
  // The new chevron's layout is reported after a frame, which a screenshot waits for.
  await strip.screenshot();
  // A strip that jumped back to its active tab on that layout change would be near zero again.
  await expect.poll(() => tabList.evaluate((list) => list.scrollLeft)).toBeGreaterThan(100);

  // Now the last tab is the active one, so narrowing the strip must bring it back into view.
  await lastTab.click();
  await strip.evaluate((box) => box.style.setProperty("max-width", "200px"));
  await expect.poll(isLastTabInView).toBe(true);
});

test("a menu trigger hides an accessory that it has no room for", async () => {
  await show("Menus");
  const accessory = page.getByTestId("squeezed-accessory");
  // Computed styles are strings, hence the comparison with "1" and "0".
  const opacity = () => accessory.evaluate((box) => getComputedStyle(box).opacity);
  // The callback runs in the page and cannot see this scope, so the width is passed as an
  // argument.
  const setWidth = (width: string) =>
    page.getByTestId("squeezed").evaluate((box, to) => box.style.setProperty("width", to), width);
  await setWidth("400px");
  await expect.poll(opacity).toBe("1");
  await setWidth("80px");
  await expect.poll(opacity).toBe("0");
});

test("a card grid keeps its columns at a fractional width", async () => {
  await show("Card grid and small surfaces");
  const grid = page.getByTestId("card-grid");
  // The width is set on the grid's parent, so the grid has to work out its columns from a fraction
  // of a pixel.
  await grid.locator("..").evaluate((box) => box.style.setProperty("width", "629.6px"));
  const cell = (index: number) => grid.locator("> *").nth(index).boundingBox();
  // Two cells of 307 take 614 of the 629.6 pixels. The equal y below shows that the second cell
  // did not wrap onto a new row.
  await expect.poll(async () => (await cell(0))?.width).toBe(307);
  expect((await cell(1))?.y).toBe((await cell(0))?.y);
});

/** The focusable controls. A search field's clear button is deliberately not a Tab stop. */
const CONTROLS =
  ":is([role=button], [role=link], [role=tab], [role=switch], [role=checkbox], [role=radio], [role=slider], [role^=menuitem], input, textarea, a[href]):not([aria-disabled=true], :disabled, [aria-label='Clear search'])";

test("the keyboard reaches every control, and each shows a focus indicator", async () => {
  await show("All");
  // Elements cannot be sent to the test process, so both sets stay in the page behind a handle.
  // `missed` starts with all the controls and shrinks as they get the focus; `unmarked` collects
  // focused elements without a visible indicator.
  const walk = await page.evaluateHandle((selector) => {
    const missed = new Set(document.querySelectorAll(selector));
    const unmarked = new Set<Element>();

    /** Whether an ancestor clips the area this far outside the element's edge. */
    const isCut = (element: Element, distance: number): boolean => {
      const { left, top, right, bottom } = element.getBoundingClientRect();
      // Goes through all ancestors, because an outer scroller can clip what the nearest one leaves
      // visible.
      for (let around = element.parentElement; around; around = around.parentElement) {
        if (getComputedStyle(around).overflow === "visible") continue;
        const room = around.getBoundingClientRect();
        const [above, below] = [top - room.top, room.bottom - bottom];
        // An element that is taller than its scroller can show only one of these two edges.
        const isTaller =
          getComputedStyle(around).overflowY === "auto" && bottom - top > room.height;
        const vertical = isTaller ? Math.max(above, below) : Math.min(above, below);
        const least = Math.min(left - room.left, room.right - right, vertical);
        // Half a pixel is allowed for rounding. An outline with offset 2 and width 2 needs 4
        // pixels: room of 3.5 passes, room of 3 counts as cut.
        if (least < distance - 0.5) return true;
      }
      return false;
    };
    const isMarked = (element: Element): boolean => {
      // Text fields show the focus with their caret and frame colour.
      if (element.matches("input, textarea")) return true;
      const { outlineStyle, outlineOffset, outlineWidth } = getComputedStyle(element);
      const distance = Number.parseFloat(outlineOffset) + Number.parseFloat(outlineWidth);
      return outlineStyle !== "none" && !isCut(element, distance);
    };
    // Runs on keydown, before the browser moves the focus, so it judges the stop that the previous
    // press reached.
    const look = (): void => {
      const focused = document.activeElement;
      // With the focus on the body there is no control to judge, as on the first press.
      if (!focused || focused === document.body) return;
      missed.delete(focused);
      // Hover-revealed controls must also appear on keyboard focus.
      const isSeen = focused.checkVisibility({ opacityProperty: true });
      if (!isSeen || !isMarked(focused)) unmarked.add(focused);
    };
    // Use the capture phase, because text fields stop their key events from bubbling.
    document.addEventListener("keydown", look, true);
    // `count` is taken now, because `missed` shrinks during the walk and the number of presses
    // depends on its initial size.
    return { missed, unmarked, count: missed.size };
  }, CONTROLS);

  const count = await walk.evaluate((found) => found.count);
  // Scrolling areas without a control inside are Tab stops too.
  const spareStops = 50;
  // Send all presses at once for speed; the browser still handles them in order.
  await Promise.all(Array.from({ length: count + spareStops }, () => page.keyboard.press("Tab")));

  const left = await walk.evaluate(({ missed, unmarked }) => {
    // Elements without a label are reported by their markup, so that a failure still shows which
    // one is meant.
    const names = (elements: Set<Element>): string[] =>
      [...elements].map((element) => element.getAttribute("aria-label") ?? element.outerHTML);
    return { missed: names(missed), unmarked: names(unmarked) };
  });
  expect(left).toEqual({ missed: [], unmarked: [] });
});

test("a long word without spaces stays inside a narrow page", async () => {
  await page.setViewportSize({ width: 390, height: 844 });
  const tooWide: string[] = [];
  for (const family of [
    "Texts and icons",
    "Badges",
    "Cards",
    "Keys and values",
    "Settings",
    "Forms",
  ]) {
    await show(family);
    const isWider = await page.getByRole("region").evaluate((region) => {
      const texts = document.createTreeWalker(region, NodeFilter.SHOW_TEXT);
      while (texts.nextNode()) {
        const text = texts.currentNode as Text;
        // The replacement is 20 characters repeated four times, so 80 without a space. Texts of
        // one or two characters are left as they are.
        if (text.data.trim().length > 2) text.data = "home/river/projects/".repeat(4);
      }
      // Reading `scrollWidth` makes the browser lay out the changed texts first, so no wait is
      // needed.
      return document.documentElement.scrollWidth > innerWidth;
    });
    if (isWider) tooWide.push(family);
  }
  // The size is restored before the assertion, so that a failure does not leave a narrow page to
  // the tests that follow.
  await page.setViewportSize({ width: 1280, height: 800 });
  expect(tooWide).toEqual([]);
});

test("the mouse leaves no focus ring", async () => {
  const ringAfterClick = async (
    family: string,
    role: "button" | "checkbox" | "tab",
    name: string,
  ) => {
    await show(family);
    const control = page.getByRole(role, { name, exact: true }).first();
    await control.click();
    // The focus is returned along with the outline, because a missing ring proves nothing about a
    // control that did not get the focus.
    return control.evaluate((element) => [
      element === document.activeElement,
      getComputedStyle(element).outlineStyle,
    ]);
  };
  expect(await ringAfterClick("Buttons", "button", "At rest")).toEqual([true, "none"]);
  expect(await ringAfterClick("List rows", "button", "At rest")).toEqual([true, "none"]);
  expect(await ringAfterClick("Tabs", "tab", "Files")).toEqual([true, "none"]);
});

/** Chromium's accessibility tree for the page, one line per control. */
async function announcements(): Promise<string[]> {
  const session = await page.context().newCDPSession(page);
  const { nodes } = await session.send("Accessibility.getFullAXTree");
  await session.detach();
  return nodes.map(({ role, name, value, description, properties = [] }) => {
    // The states follow the order of `STATES`, so an expected line must say "busy disabled", not
    // "disabled busy".
    const states = STATES.filter((state) =>
      properties.some((property) => property.name === state && isOn(property.value.value)),
    );
    // A checked, disabled checkbox gives `checkbox "Checked, disabled" checked disabled`. `value`
    // is an object, so a value of 0 is still printed, while an empty description is dropped.
    return [
      `${role?.value} "${name?.value}"`,
      ...states,
      value && `= ${value.value}`,
      description?.value && `(${description.value})`,
    ]
      .filter(Boolean)
      .join(" ");
  });
}

const STATES = ["busy", "checked", "disabled", "expanded", "modal", "pressed", "selected"];
/**
 * States come as booleans or as strings, so both forms of false are excluded. Anything else, such
 * as "mixed", counts as on.
 */
const isOn = (state: unknown): boolean => state !== false && state !== "false";

test.each([
  [
    "Buttons",
    [
      'button "At rest"',
      'button "Selected" pressed',
      'button "Expanded" expanded',
      'button "Loading" busy disabled',
      'button "With more on a long press" (Long press, right click, or press Menu for more actions.)',
    ],
  ],
  [
    "Fields",
    [
      'textbox "Name" (How this computer is called in lists.)',
      'textbox "Search" disabled = deploy',
      'button "Clear search"',
    ],
  ],
  [
    "Switches, checkboxes and radios",
    ['switch "On" checked', 'checkbox "Checked, disabled" checked disabled', 'radio "Unchecked"'],
  ],
  [
    "Chips and choices",
    ['radiogroup "What the agent may do"', 'radio "Edit" checked', 'button "Counted 0"'],
  ],
  ["Tabs", ['tablist "Project"', 'tab "Overview" selected', 'tab "Access" disabled']],
  [
    "Menus",
    ['menu "Items"', 'menuitem "Share" disabled', 'menuitemradio "Name" checked', 'separator ""'],
  ],
  ["Dropdown", ['button "Model" (Deep)']],
  ["List rows", ['button "Selected" pressed', 'button "Loading" busy', 'image "Running"']],
  ["Status marks", ['progressbar "Downloading" = 40']],
  ["Notices, empty and loading states", ['progressbar "Loading sessions" busy']],
  ["Toast", ['status ""', 'alert ""', 'button "Dismiss Saved"']],
  ["Navigation rows", ['button "Fold Chevron on hover" expanded', 'list ""']],
  [
    "Forms",
    [
      'heading "Pair a computer step 1 of 2"',
      'button "Account" (River Stone. It keeps the pairing.)',
    ],
  ],
])("%s announce their role and state", async (family, expected) => {
  await show(family);
  const announced = await announcements();
  // Only the expected lines are looked for, so a family may announce more. The comparison with an
  // empty list makes a failure name the missing lines.
  expect(expected.filter((line) => !announced.includes(line))).toEqual([]);
});

/**
 * The elements that a style animation runs on, or that a script changes while the page's clock
 * advances by a second.
 */
async function movingElements(): Promise<string[]> {
  // The handle keeps the set and the observer alive in the page while the clock is advanced from
  // outside. The clock must already be under Playwright's control.
  const watch = await page.evaluateHandle(() => {
    const moving = new Set<Node | null>();
    for (const { playState, effect } of document.getAnimations()) {
      // Finished animations that still hold their end state are left out. The `KeyframeEffect`
      // check is needed to read `target`.
      if (playState === "running" && effect instanceof KeyframeEffect) moving.add(effect.target);
    }
    const observer = new MutationObserver((changes) => {
      for (const { target } of changes) moving.add(target);
    });
    // Added or removed nodes and changed attributes count as movement; an edit to the data of a
    // text node does not.
    observer.observe(document.body, { subtree: true, attributes: true, childList: true });
    return { moving, observer };
  });
  await page.clock.runFor(1000);
  return watch.evaluate(({ moving, observer }) => {
    observer.disconnect();
    return [...moving].map((node) => (node instanceof Element ? node.outerHTML.slice(0, 200) : ""));
  });
}

/** Lets what was just rendered be measured and placed, in less time than any animation takes. */
async function settleLayout(): Promise<void> {
  // Four steps of 16 milliseconds advance the page's clock by 64.
  for (let frame = 0; frame < 4; frame += 1) {
    await page.clock.runFor(16);
    // Layout is reported after a real frame, which a screenshot waits for.
    await page.screenshot({ clip: { x: 0, y: 0, width: 1, height: 1 } });
  }
}

async function movingAfterPress(family: string, opener: string): Promise<string[]> {
  await show(family);
  await button(opener).press("Enter");
  await settleLayout();
  const moving = await movingElements();
  // Closes what was opened, so that it does not cover the page for the next opener.
  await page.keyboard.press("Escape");
  return moving;
}

// This test comes last, because it stops the page's clock for good.
test("with reduced motion nothing moves", async () => {
  // The clock cannot be paused in its own past.
  await page.clock.pauseAt(Date.now() + 60_000);
  // Reloading lets the page start under the paused clock.
  await page.reload();
  // The poll below advances the clock by a second per attempt, so delayed indicators get their
  // turn. It passes once a whole second goes by without movement.
  await show("All");
  // Some loading indicators appear only after a delay.
  await expect.poll(movingElements, { timeout: 30_000 }).toEqual([]);

  const openers = [
    ["Modals and dialogs", "Modal"],
    ["Popovers and overlays", "Right drawer"],
    ["Motion", "Fold"],
  ] as const;
  for (const [family, opener] of openers) {
    expect(await movingAfterPress(family, opener), opener).toEqual([]);
  }

  // Without the preference, the same checks do see style animations and scripted ones.
  await page.emulateMedia({ reducedMotion: "no-preference" });
  expect(await movingAfterPress("Modals and dialogs", "Modal")).not.toEqual([]);
  for (const family of ["Buttons", "Chat message parts"]) {
    await show(family);
    await settleLayout();
    expect(await movingElements(), family).not.toEqual([]);
  }
});

test("in a contrast theme, edges show what is a button and which one is chosen", async () => {
  await show("Buttons");
  // Chromium puts colour, style and width into this one string, so the checks look for a part such
  // as "solid 1px" and leave the colour open.
  const edge = (name: string) =>
    button(name)
      .first()
      .evaluate((element) => getComputedStyle(element).outline);
  await page.emulateMedia({ forcedColors: "active" });
  // `vi.waitFor` retries on the test process's clock, so it does not depend on the page's timers.
  await vi.waitFor(async () => expect(await edge("At rest")).toContain("solid 1px"));
  expect(await edge("Selected")).toContain("solid 3px");
  await page.emulateMedia({ forcedColors: "none" });
  expect(await edge("At rest")).toContain("none");
});
