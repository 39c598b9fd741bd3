/**
 * Prepares a fresh checkout: installs the locked packages and, with "--tests", Chromium. It runs before
 * `npm start` and `npm test`. Nothing is installed yet when it loads, so it imports packages only later.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const CHROMIUM_NAMES = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"];

/** The Chromium named in ZANVO_CHROMIUM, else the one on PATH, else Playwright's copy, else null. */
export async function findChromium() {
  if (process.env.ZANVO_CHROMIUM) return process.env.ZANVO_CHROMIUM;
  for (const folder of (process.env.PATH ?? "").split(delimiter)) {
    for (const name of CHROMIUM_NAMES) {
      const candidate = join(folder, name);
      try {
        accessSync(candidate, constants.X_OK);
        return candidate;
      } catch {
        // Not in this folder.
      }
    }
  }
  const { chromium } = await import("playwright-core");
  const copy = chromium.executablePath();
  return existsSync(copy) ? copy : null;
}

/** Older versions cannot `require` every module that the bundlers load, or not from every folder. */
function checkNode(version) {
  const [major, minor] = version.split(".").map(Number);
  const isSupported = major === 20 ? minor >= 19 : major === 22 ? minor >= 18 : major > 22;
  if (!isSupported)
    throw new Error(`Zanvo needs Node.js 20.19, 22.18 or newer, and this is ${version}.`);
}

function installPackages() {
  const lock = readFileSync(join(root, "package-lock.json"), "utf8");
  const installed = join(root, "node_modules", ".installed-lock.json");
  if (existsSync(installed) && readFileSync(installed, "utf8") === lock) return;
  console.log("Installing the locked packages …");
  const npm = process.platform === "win32" ? "npm.cmd" : "npm";
  const result = spawnSync(npm, ["ci", "--no-audit", "--no-fund", "--loglevel=error"], {
    cwd: root,
    stdio: "inherit",
    shell: process.platform === "win32",
  });
  if (result.status !== 0) throw new Error("The packages could not be installed.");
  writeFileSync(installed, lock);
}

async function installChromium() {
  if (await chromiumStarts()) return;
  console.log("Installing Chromium …");
  // Otherwise, some of Debian's and Ubuntu's packages ask questions while they are installed.
  process.env.DEBIAN_FRONTEND = "noninteractive";
  const isRoot = process.getuid?.() === 0;
  if (isRoot && isDebian()) installDebianPackage();
  else downloadCopy(isRoot);
  if (!(await chromiumStarts())) {
    throw new Error("Install Chromium, or name its program in ZANVO_CHROMIUM.");
  }
}

/** A Chromium that is there may lack system libraries, or files if its download was interrupted. */
async function chromiumStarts() {
  const executablePath = await findChromium();
  if (!executablePath) return false;
  const { chromium } = await import("playwright-core");
  try {
    const browser = await chromium.launch({ executablePath });
    await browser.close();
    return true;
  } catch {
    return false;
  }
}

/** False for Ubuntu, whose package only leads to a snap, which a container cannot run. */
function isDebian() {
  const release = "/etc/os-release";
  return existsSync(release) && /^ID="?debian"?$/m.test(readFileSync(release, "utf8"));
}

function installDebianPackage() {
  for (const args of [
    ["update", "-qq"],
    ["install", "-y", "-qq", "chromium", "fonts-liberation"],
  ]) {
    execFileSync("apt-get", args, { stdio: ["ignore", "ignore", "inherit"] });
  }
}

/** Fetches Playwright's copy. Only root can also install the libraries that it needs. */
function downloadCopy(isRoot) {
  const program = join(root, "node_modules/playwright-core/cli.js");
  const args = [program, "install", "--no-shell", "chromium", ...(isRoot ? ["--with-deps"] : [])];
  spawnSync(process.execPath, args, { stdio: "inherit" });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  try {
    checkNode(process.versions.node);
    installPackages();
    if (process.argv.includes("--tests")) await installChromium();
  } catch (error) {
    console.error(error.message);
    process.exit(1);
  }
}
