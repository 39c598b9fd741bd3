/*
 * Runs the web client in a page that poses as the desktop shell's window, and follows an account
 * through an approval and a window drag. The lists from `openDesktopWindow` grow as the page calls
 * the shell, so the test polls them after acting.
 */
import { afterAll, expect, test } from "vitest";
import { launchChromium } from "../chromium";
import { createAccount, press, sees } from "../gate/gateScreens";
import { PATIENT } from "../webClient";
import { startWebSite } from "../webSite";
import { openDesktopWindow } from "./desktopWindow";

const [browser, site] = await Promise.all([launchChromium(), startWebSite()]);
afterAll(() => Promise.all([browser.close(), site.close()]));

test("a desktop window calls for an approval, and can be moved under a dialog", async () => {
  site.deviceVault.offered = true;
  const { page, commands, notifications, setFocused } = await openDesktopWindow(
    browser,
    site.pageUrl,
  );
  await createAccount(page);
  await press(page, "New session in Sample project");
  await page.getByRole("textbox", { name: "Message" }).pressSequentially("Change the greeting");
  // The focus goes away before the message is sent, so the request for approval arrives while
  // another program is in front.
  await setFocused(false);
  await page.keyboard.press("Enter");
  await expect.poll(() => notifications, PATIENT).toHaveLength(1);
  await setFocused(true);
  await press(page, "Allow");
  await sees(page, "I am a scripted agent.");

  await press(page, "Account menu");
  await sees(page, "Close this account");
  await page.mouse.click(500, 20);
  await press(page, "Minimize");
  await expect
    .poll(() => commands, PATIENT)
    .toEqual(expect.arrayContaining(["plugin:window|start_dragging", "window_minimize"]));
  await sees(page, "Close this account");
});
