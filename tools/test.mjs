/**
 * Runs all checks, builds and tests. The last lines name what failed and count the tests; a failed
 * step adds one failure.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { relative } from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const npm = process.platform === "win32" ? "npm.cmd" : "npm";
let passed = 0;
const failures = [];

/** Steps run side by side, so each one's output is printed in one piece when it ends. */
async function run(name, script, ...args) {
  const started = Date.now();
  console.log(`== ${name}: started`);
  const step = spawn(npm, ["run", "--silent", script, "--", ...args], {
    cwd: root,
    stdio: ["ignore", "pipe", "pipe"],
    shell: process.platform === "win32",
  });
  const output = [];
  for (const stream of [step.stdout, step.stderr]) stream.on("data", (data) => output.push(data));
  const [status] = await once(step, "close");
  const seconds = Math.round((Date.now() - started) / 1000);
  console.log(
    `\n${Buffer.concat(output)}== ${name}: ${status === 0 ? "ok" : "failed"}, ${seconds} s`,
  );
  return status === 0;
}

async function runStep(script) {
  const ok = await run(script, script);
  if (!ok) failures.push(script);
  return ok;
}

async function runTests(name, script, ...args) {
  const report = `build/reports/${name}.json`;
  rmSync(`${root}/${report}`, { force: true });
  const ok = await run(
    name,
    script,
    ...args,
    "--reporter=default",
    "--reporter=json",
    `--outputFile.json=${report}`,
  );
  let failedTests = [];
  try {
    const { numPassedTests, testResults } = JSON.parse(readFileSync(`${root}/${report}`, "utf8"));
    passed += numPassedTests;
    failedTests = testResults.flatMap(namesOfFailedTests);
  } catch {
    // The run ended before it wrote its report.
  }
  failures.push(...(ok || failedTests.length > 0 ? failedTests : [name]));
}

function namesOfFailedTests({ name: file, assertionResults }) {
  return assertionResults
    .filter(({ status }) => status === "failed")
    .map(
      ({ fullName, failureMessages: [message = ""] }) =>
        `${relative(root, file)}: ${fullName}: ${message.split("\n", 1)[0]}`,
    );
}

mkdirSync(`${root}/build/reports`, { recursive: true });
// The unit tests use all cores by themselves; every other step leaves some idle.
const [, isBuilt] = await Promise.all([runStep("check"), runStep("build")]);
await runTests("unit", "test:unit");
if (isBuilt) {
  await Promise.all(
    ["browser", "phone"].map((name) => runTests(name, "test:browser", `--project=${name}`)),
  );
}

for (const failure of failures) console.log(`failed: ${failure}`);
console.log(`\n${passed} passed, ${failures.length} failed`);
process.exitCode = failures.length === 0 && passed > 0 ? 0 : 1;
