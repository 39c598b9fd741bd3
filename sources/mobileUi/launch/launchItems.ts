import { openSecureStore } from "@zanvo/zoda/platform/secureStore";

/**
 * What the installed app tells the UI that it starts. Other releases read these items, and wrote the
 * ones before them, without naming a group.
 */
export const launchItems = openSecureStore();
