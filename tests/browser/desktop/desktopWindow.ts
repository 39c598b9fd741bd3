/** A page of Chromium that takes itself for the main window of the desktop shell. */
import type { Browser, Page } from "playwright-core";

export interface DesktopWindow {
  readonly page: Page;
  /** The names of the commands that the shell got. */
  readonly commands: readonly string[];
  /** The titles of the system notifications. */
  readonly notifications: readonly string[];
  /** Gives the system's focus to this window or to another program; the window stays in sight. */
  setFocused(isFocused: boolean): Promise<void>;
}

const ANSWERS: Readonly<Record<string, unknown>> = {
  get_host_platform: "linux",
  list_pending_product_install_receipt_ids: [],
  "plugin:notification|is_permission_granted": true,
};

export async function openDesktopWindow(browser: Browser, address: string): Promise<DesktopWindow> {
  const commands: string[] = [];
  const notifications: string[] = [];
  const context = await browser.newContext({
    viewport: { width: 900, height: 600 },
    reducedMotion: "reduce",
  });
  await context.exposeFunction("callShell", (command: string) => {
    commands.push(command);
    return ANSWERS[command] ?? null;
  });
  await context.exposeFunction("notifySystem", (title: string) => void notifications.push(title));
  await context.addInitScript(SHELL);
  const page = await context.newPage();
  await page.goto(address);
  return {
    page,
    commands,
    notifications,
    setFocused: (isFocused) =>
      page.evaluate((focused) => {
        document.hasFocus = () => focused;
        window.dispatchEvent(new Event(focused ? "focus" : "blur"));
      }, isFocused),
  };
}

/** What the shell puts into its windows before the page's own scripts run. */
const SHELL = `
  __TAURI_INTERNALS__ = {
    invoke: (command) => callShell(command),
    transformCallback: () => 0,
    metadata: { currentWindow: { label: "main" } },
  };
  __TAURI_EVENT_PLUGIN_INTERNALS__ = { unregisterListener() {} };
  Notification = class {
    static permission = "granted";
    constructor(title) { notifySystem(title); }
  };
  // Only a press on the marked element itself moves the window, not one on its content.
  addEventListener("mousedown", ({ target }) => {
    if (target.hasAttribute("data-tauri-drag-region")) callShell("plugin:window|start_dragging");
  });`;
