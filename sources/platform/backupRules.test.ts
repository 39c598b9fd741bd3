/*
 * Checks the backup settings in the evaluated app configuration and in the Android manifest that
 * its plugins produce.
 */
import { getConfig } from "expo/config";
import { AndroidConfig, compileModsAsync } from "expo/config-plugins";
import { expect, test } from "vitest";

/**
 * The tests must run from the project's root, where the configuration is looked up.
 */
const projectRoot = process.cwd();
const { exp: app } = getConfig(projectRoot, { isModdedConfig: true });

test("the phone's storage is excluded from backups", () => {
  expect(AndroidConfig.AllowBackup.getAllowBackup(app)).toBe(false);
});

test("a device transfer excludes the secure items and the downloaded UI", async () => {
  const platforms = ["android" as const];
  // Introspection evaluates the plugins' changes in memory, without writing native project files.
  const built = await compileModsAsync(app, {
    projectRoot,
    platforms,
    introspect: true,
    assertMissingModProviders: false,
  });
  expect(built._internal?.modResults.android.manifest.manifest.application[0].$).toMatchObject({
    "android:dataExtractionRules": "@xml/secure_store_data_extraction_rules",
  });
});
