/**
 * Prepares a fresh checkout: installs the locked packages and, with "--tests", Chromium. It runs before
 * `npm start` and `npm test` and may use only Node's built-in modules, since nothing else is installed yet.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const CHROMIUM_NAMES = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"];

/** The Chromium named in ZANVO_CHROMIUM, else the one on PATH, else null. */
export function findChromium() {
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
  return null;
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

function installChromium() {
  if (findChromium()) return;
  const isDebianRoot = existsSync("/etc/debian_version") && process.getuid?.() === 0;
  if (!isDebianRoot) {
    throw new Error("Install Chromium, or name its program in ZANVO_CHROMIUM.");
  }
  console.log("Installing Chromium …");
  const environment = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  for (const args of [
    ["update", "-qq"],
    ["install", "-y", "-qq", "chromium", "fonts-liberation"],
  ]) {
    execFileSync("apt-get", args, { stdio: ["ignore", "ignore", "inherit"], env: environment });
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  try {
    checkNode(process.versions.node);
    installPackages();
    if (process.argv.includes("--tests")) installChromium();
  } catch (error) {
    console.error(error.message);
    process.exit(1);
  }
}
