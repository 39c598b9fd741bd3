/** A first-run restore from the welcome page to the restored account, against a stand-in Cell. */
import { asRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Service } from "../../dev/platform/serve";
import { launchChromium } from "./chromium";
import { createAccount } from "./gate/gateScreens";
import { button, openBrowser } from "./webClient";
import { startWebSite, type WebSite } from "./webSite";

const HOST_CODE = "one-time-code";
const PROOF = "p".repeat(43);
const RECOVERY_KEY = "saved-key";
/**
 * The test picks the second entry, so a page that simply sent the first one would fail.
 */
const SNAPSHOTS = [
  { id: "newer", createdAt: "2026-03-02T10:00:00Z" },
  { id: "older", createdAt: "2026-03-01T10:00:00Z" },
];

let browser: Browser;
let site: WebSite;

beforeAll(async () => {
  [browser, site] = await Promise.all([launchChromium(), startWebSite()]);
});

// The variables are still unset if the setup failed, hence the optional calls.
afterAll(async () => {
  await browser?.close();
  await site?.close();
});

/** Checks the host code, the proof and the key, and is away for one status read while it restarts. */
function restoringCell(restore: (request: UnknownRecord) => void): Service {
  const refuse = (status: number, error: string) => Response.json({ error }, { status });
  let statusReads = 0;
  return {
    async fetch(request) {
      // The path keeps its percent-encoding, so the operation "restore/1" is asked for as
      // "status/restore%2F1". A path that does not match yields an empty list and so no route.
      const [, route] = /^\/v1\/backups\/restore\/(.+)$/.exec(new URL(request.url).pathname) ?? [];
      // Null leaves the request to the other services of the site.
      if (!route) return null;
      if (route === "first-run") return new Response(null, { status: 204 });
      if (route === "status/restore%2F1") {
        statusReads += 1;
        // The first read gets a 503 and the second reports completion, so the page has to keep
        // asking after a failed read.
        return statusReads > 1 ? Response.json({ state: "completed" }) : refuse(503, "restarting");
      }
      // The two routes above return before this line, because the body is parsed as JSON for the
      // remaining ones only.
      const body = asRecord(await request.json());
      if (route === "first-run/authorize") {
        return body.zoda === HOST_CODE
          ? Response.json({ clientProof: PROOF })
          : refuse(403, "forbidden");
      }
      // The proof is checked before the key, so a wrong key is reported only to a caller that has
      // already exchanged the host code.
      if (request.headers.get("X-Zanvo-Backup-Proof") !== PROOF) return refuse(403, "forbidden");
      if (body.recoveryKey !== RECOVERY_KEY) return refuse(400, "invalid_recovery_key");
      if (route === "first-run/list") return Response.json({ snapshots: SNAPSHOTS });
      // Any route that is not the list counts as the restore itself.
      restore(body);
      return Response.json({ operationId: "restore/1" });
    },
  };
}

/** Returns the shared vault's document with one account in it, and leaves the vault empty. */
async function backUpAnAccount(): Promise<string> {
  const { page } = await openBrowser(browser, site.pageUrl);
  await createAccount(page, "Ada");
  await page.context().close();
  // The document is read once the page that wrote it is closed, and before the vault is emptied
  // for the first-run page.
  const backup = site.deviceVault.document;
  site.deviceVault.document = "null";
  return backup;
}

const control = (page: Page, name: string) => page.getByTestId(`backup-restore-${name}`);

/** Without the panel's file, the page reloads once, and then says what is wrong. */
async function failToOpen(page: Page): Promise<void> {
  const file = /backupRestorePanel/;
  await page.route(file, (route) => route.fulfill({ status: 404 }));
  const open = page.getByTestId("first-run-restore-backup");
  // The wait is set up before the click, so a fast reload cannot be missed.
  const reloaded = page.waitForEvent("load");
  await open.click();
  await reloaded;
  // The page has already reloaded once, so this second failure shows the message instead of
  // reloading again.
  await open.click();
  await page.getByText("Zanvo could not load all of its files.").waitFor();
  await page.getByText("Back", { exact: true }).click();
  // Without this the panel would stay unavailable for the rest of the test.
  await page.unroute(file);
}

test("a restored backup brings its account back, after a missing file and a wrong key", async () => {
  site.deviceVault.offered = true;
  const backup = await backUpAnAccount();
  const applied: UnknownRecord[] = [];
  // Placed in front, so this Cell sees the requests before the services that were there already.
  site.services.unshift(
    restoringCell((request) => {
      // The request is kept for the check at the end, and the vault gets its document back only
      // here, so the account can appear only through a restore.
      applied.push(request);
      site.deviceVault.document = backup;
    }),
  );

  // The snapshot is found by its date as text, which depends on locale and time zone.
  const { page, failures } = await openBrowser(browser, site.pageUrl, {
    locale: "en-US",
    timezoneId: "UTC",
  });
  await failToOpen(page);
  await page.getByTestId("first-run-restore-backup").click();
  await control(page, "host-code").fill(HOST_CODE);
  // The spaces are deliberate: the request is expected to carry "/backups".
  await control(page, "folder").fill(" /backups ");
  await control(page, "key").fill("wrong");
  await control(page, "list").click();
  await page.getByText("The backup could not be opened.").waitFor();

  await control(page, "key").fill(RECOVERY_KEY);
  await control(page, "list").click();
  // Confirming first and choosing afterwards shows that a new choice withdraws the confirmation:
  // the apply button is disabled until it is confirmed again.
  await control(page, "confirm").click();
  await button(page, /^Mar 1, 2026/).click();
  expect(await control(page, "apply").isDisabled()).toBe(true);
  await control(page, "confirm").click();
  await control(page, "apply").click();

  await button(page, "Account menu").waitFor();
  // A list of exactly one request also shows that the restore was sent once, and not with the
  // wrong key.
  expect(applied).toEqual([
    { folder: "/backups", recoveryKey: RECOVERY_KEY, snapshotId: "older", confirmed: true },
  ]);
  expect(failures).toEqual([]);
});
