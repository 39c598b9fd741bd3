import { openSecureStore } from "@zanvo/zoda/platform/secureStore";

/**
 * The secure store in which the installed app leaves data for the UI it launches. It has no group
 * name, because other releases read and write these items without one.
 */
export const launchItems = openSecureStore();
