/**
 * Runs all checks, builds and tests. The last line counts the tests; a failed step adds one
 * failure.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const npm = process.platform === "win32" ? "npm.cmd" : "npm";
let passed = 0;
let failed = 0;

function run(script, ...args) {
  const started = Date.now();
  console.log(`\n== npm run ${script}`);
  const { status } = spawnSync(npm, ["run", "--silent", script, "--", ...args], {
    cwd: root,
    stdio: "inherit",
    shell: process.platform === "win32",
  });
  console.log(
    `== ${script}: ${status === 0 ? "ok" : "failed"}, ${Math.round((Date.now() - started) / 1000)} s`,
  );
  return status === 0;
}

function runTests(script) {
  const report = `build/reports/${script.replace(":", "-")}.json`;
  rmSync(`${root}/${report}`, { force: true });
  const ok = run(script, "--reporter=default", "--reporter=json", `--outputFile.json=${report}`);
  let failures = 0;
  try {
    const counts = JSON.parse(readFileSync(`${root}/${report}`, "utf8"));
    passed += counts.numPassedTests;
    failures = counts.numFailedTests;
  } catch {
    // The run ended before it wrote its report.
  }
  failed += ok ? failures : Math.max(failures, 1);
}

mkdirSync(`${root}/build/reports`, { recursive: true });
if (!run("check")) failed += 1;
runTests("test:unit");
if (run("build")) runTests("test:browser");
else failed += 1;

console.log(`\n${passed} passed, ${failed} failed`);
process.exitCode = failed === 0 && passed > 0 ? 0 : 1;
