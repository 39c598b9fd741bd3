/**
 * Builds every bundle into build/, or only those whose names are given: `npm run build -- android`.
 */
import { spawn } from "node:child_process";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { buildHermesBundleAsync } from "@expo/metro-config/build/serializer/exportHermes.js";
import { localBrowserSettings, localSettings } from "./localSettings.mjs";
import { bundleMobileUiForPage } from "./mobileUiPage.mjs";
import { projectPath } from "./vitePage.mjs";
import { buildWebClient } from "./webClient.mjs";

const MOBILE_UI_SCRIPT = "build/mobile-ui/android.js";
const localAndroidSettings = { ...localSettings(), EXPO_PUBLIC_ZANVO_RUN_AS_PHONE: "" };

/** The groups run side by side. Within a group, each build reuses the cache of the one before. */
const BUILD_GROUPS = [
  { android: () => exportStartUp("android", "build/android") },
  { "phone-in-browser": () => exportStartUp("web", "build/phone-in-browser", localSettings()) },
  {
    "phone-in-node": () =>
      exportStartUp("android", "build/phone-in-node", localAndroidSettings, [
        "--no-bytecode",
        "--no-minify",
        "--source-maps",
      ]),
    "mobile-ui-script": exportMobileUi,
    "mobile-ui-bytecode": compileMobileUi,
  },
  {
    "web-local": () => buildWebClient("build/web-local", localBrowserSettings()),
    async "mobile-ui-page"() {
      await mkdir(projectPath("build/mobile-ui"), { recursive: true });
      const script = await bundleMobileUiForPage(localSettings());
      await writeFile(projectPath("build/mobile-ui/page.js"), script);
    },
  },
];

/**
 * Runs the named builds, or all of them. Every group runs to its end before a failure is thrown.
 * @param {string[]} names
 */
export async function buildBundles(...names) {
  const known = BUILD_GROUPS.flatMap(Object.keys);
  const unknown = names.find((name) => !known.includes(name));
  if (unknown) throw new Error(`No bundle is called "${unknown}". Known: ${known.join(", ")}.`);
  const results = await Promise.allSettled(
    BUILD_GROUPS.map(async (group) => {
      for (const [name, build] of Object.entries(group)) {
        if (names.length === 0 || names.includes(name)) await build();
      }
    }),
  );
  const failures = results.flatMap((result) => (result.status === "rejected" ? result.reason : []));
  if (failures.length > 0) throw new Error(failures.map(({ message }) => message).join("\n"));
}

/** Exports the installed app, whose entry is the `main` of package.json. */
function exportStartUp(platform, folder, settings = {}, options = []) {
  const command = ["export", "--platform", platform, "--output-dir", folder, ...options];
  return runExpo(folder, command, settings);
}

/** Of Expo's commands only `export:embed` takes another entry. */
function exportMobileUi() {
  const command = [
    "export:embed",
    ...["--platform", "android", "--entry-file", projectPath("dev/mobileUi/entry.tsx")],
    ...["--dev", "false", "--minify", "false", "--bundle-output", MOBILE_UI_SCRIPT],
  ];
  return runExpo(MOBILE_UI_SCRIPT, command, localAndroidSettings);
}

/** Hermes refuses syntax that it lacks. Expo's `--bytecode` would transform every module a second time. */
async function compileMobileUi() {
  const { hbc } = await buildHermesBundleAsync({
    projectRoot: projectPath(""),
    filename: MOBILE_UI_SCRIPT,
    code: await readFile(projectPath(MOBILE_UI_SCRIPT), "utf8"),
    map: null,
  });
  await writeFile(projectPath("build/mobile-ui/android.hbc"), hbc);
}

function runExpo(output, command, settings) {
  return new Promise((resolve, reject) => {
    const expo = spawn(process.execPath, ["node_modules/expo/bin/cli", ...command], {
      cwd: projectPath(""),
      stdio: ["ignore", "inherit", "inherit"],
      env: { ...process.env, ...settings, CI: "1", EXPO_OFFLINE: "1", EXPO_NO_TELEMETRY: "1" },
    });
    expo.on("error", reject);
    expo.on("exit", (exit) =>
      exit === 0 ? resolve() : reject(new Error(`${output} could not be built.`)),
    );
  });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await buildBundles(...process.argv.slice(2)).catch((error) => {
    console.error(error.message);
    process.exitCode = 1;
  });
}
