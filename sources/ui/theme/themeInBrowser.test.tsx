/*
 * Runs the theme modules together against a document: stored settings go in, and the tests read
 * back the active palette, the style runtime, the inline styles and the root stylesheet. Each test
 * loads fresh modules through `startPage`, because the active theme, the runtime's configuration
 * and the last written palette are module state. Storage has to be filled before that load, since
 * the stored names are read while the modules evaluate.
 */
import { act, renderHook } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";

/** Loads the client's theme as a page does at its start. */
async function startPage(stored: Record<string, string> = {}) {
  // Clears the module cache so that the setup evaluates anew. The imports after it then share the
  // instances that the setup loaded.
  vi.resetModules();
  localStorage.clear();
  for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, value);
  await import("./styleRuntimeSetup");
  return {
    ...(await import("./zodaTheme")),
    ...(await import("./zodaThemePreference")),
    ...(await import("./styleRuntime")),
  };
}

// The document outlives a module reset. Without this, fresh modules would find the previous test's
// style tags by their ids, and the root would keep its old class and inline properties.
beforeEach(() => {
  vi.unstubAllGlobals();
  document.head.replaceChildren();
  document.documentElement.removeAttribute("style");
  document.documentElement.className = "";
});

const rootStyles = (): string | null | undefined =>
  document.getElementById("zanvo-code-theme-root")?.textContent;

test("a page with a stored light theme starts light throughout", async () => {
  const page = await startPage({ "zanvo-zoda.theme": "light" });
  expect(page.getActiveZodaThemeName()).toBe("light");
  // The palette took the stored name as its module loaded, but the setup configured the runtime as
  // dark. The two disagree until `startWithThemePref` runs.
  expect(page.styleRuntimeThemeName()).toBe("dark");

  expect(page.startWithThemePref()).toBe("light");
  expect(page.styleRuntimeThemeName()).toBe("light");
  const root = document.documentElement;
  expect(root.className).toBe("light");
  expect(root.style.colorScheme).toBe("light");
  expect(root.style.getPropertyValue("--zanvo-bg")).toBe("#F6F6F3");
  expect(document.body.style.getPropertyValue("--zanvo-bg")).toBe("#F6F6F3");
  expect(rootStyles()).toContain("--zanvo-bg:#F6F6F3");
});

// Names are matched exactly. `Blue` is no accent either, so yellow stays, and the active palette
// is the very `DARK_THEME` object.
test.each(["Light", "LIGHT", ""])("the stored theme %j counts as dark", async (stored) => {
  const page = await startPage({ "zanvo-zoda.theme": stored, "zanvo-zoda.accent": "Blue" });
  expect(page.loadThemePref()).toBe("dark");
  expect(page.getActiveZodaPalette()).toBe(page.DARK_THEME);
});

test("a switch reaches palette, page, runtime and storage", async () => {
  const page = await startPage();
  expect(page.toggleZanvoZodaTheme()).toBe("light");
  expect(localStorage.getItem("zanvo-zoda.theme")).toBe("light");
  expect([page.getActiveZodaThemeName(), page.styleRuntimeThemeName()]).toEqual(["light", "light"]);

  // The page is light at this point, so the misspelt name causes a real change to dark. Storage
  // receives the normalised name and not the argument.
  page.setZanvoZodaTheme("Light" as "light");
  expect(localStorage.getItem("zanvo-zoda.theme")).toBe("dark");
  expect(document.documentElement.className).toBe("dark");
});

test("a preview address forces theme and accent and stores neither", async () => {
  vi.stubGlobal("location", {
    hostname: "localhost",
    pathname: "/shift/services",
    search: "?controlsPreview=1&theme=light&accent=blue",
  });
  // Storage says dark and holds no accent, so the light theme and the blue `#2159DC` can only come
  // from the address.
  const page = await startPage({ "zanvo-zoda.theme": "dark" });
  expect(page.startWithThemePref()).toBe("light");
  expect(page.ZODA_THEME.accent).toBe("#2159DC");
  page.setZanvoZodaTheme("light");
  expect(localStorage.getItem("zanvo-zoda.theme")).toBe("dark");
  expect(localStorage.getItem("zanvo-zoda.accent")).toBeNull();
});

test("an accent is stored even if unchanged, unless persist is false", async () => {
  const page = await startPage();
  page.setActiveZodaAccentName("blue", { persist: false });
  expect(localStorage.getItem("zanvo-zoda.accent")).toBeNull();
  expect(rootStyles()).toContain("--zanvo-accent:#2159DC");
  // The accent is already blue, so nothing is repainted or announced, but the write happens before
  // that check.
  page.setActiveZodaAccentName("blue");
  expect(localStorage.getItem("zanvo-zoda.accent")).toBe("blue");
});

test("a storage failure only means that the choice is not remembered", async () => {
  const page = await startPage();
  // `setItem` is defined on the prototype, so it is replaced there. The switch below must neither
  // throw nor be lost.
  const refuse = vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new Error("The quota is used up.");
  });
  page.setZanvoZodaTheme("light");
  refuse.mockRestore();
  expect(page.getActiveZodaThemeName()).toBe("light");
});

test("new page fonts keep the palette that was written last", async () => {
  const page = await startPage();
  // The active theme is still dark, so a light background after the change of fonts shows that the
  // sheet reuses the last written palette.
  page.installZodaThemeRootStylesheet(page.LIGHT_THEME);
  page.setActiveZodaUiFonts({ body: "Arial", mono: "Menlo" });
  expect(rootStyles()).toContain("--zanvo-body:Arial");
  expect(rootStyles()).toContain("--zanvo-bg:#F6F6F3");
});

test("a component re-renders for the changes that its hook subscribes to", async () => {
  const page = await startPage();
  // Imported after `startPage`, so that the hooks use the same module instances as `page`.
  const { useActiveZodaAccent, useActiveZodaTheme, useZodaTheme } = await import(
    "./zodaThemeHooks"
  );
  const renders = { palette: 0, theme: 0, accent: 0 };
  const follow = (name: keyof typeof renders, hook: () => unknown) =>
    renderHook(() => {
      // Counts each run of the hook's callback, so each counter stands at 1 after mounting.
      renders[name] += 1;
      return hook();
    });
  const { result } = follow("palette", useZodaTheme);
  follow("theme", useActiveZodaTheme);
  follow("accent", useActiveZodaAccent);

  act(() => page.setActiveZodaAccentName("blue"));
  expect(renders).toEqual({ palette: 2, theme: 2, accent: 2 });
  // The accent's value stays blue, so its hook does not render again and its counter remains at 2.
  act(() => page.setActiveZodaTheme("light"));
  expect(renders).toEqual({ palette: 3, theme: 3, accent: 2 });
  expect(result.current).toBe(page.THEMES.light);
  // Only the runtime's theme name changes here. `useZodaTheme` follows that as well, so it alone
  // goes from 3 to 4.
  act(() => page.switchStyleRuntimeTheme("light"));
  expect(renders).toEqual({ palette: 4, theme: 3, accent: 2 });
});
