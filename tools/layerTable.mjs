/**
 * The layers of the code, lowest first. A module may import its own layer and every lower one.
 * Paths are relative to `sources/` unless they begin with `packages/`; the longest match decides.
 */
export const LAYERS = [
  ["lib", "assets", "platform/base64"],
  ["platform"],
  ["packages/sync", "packages/signaling"],
  ["zoda", "workflow", "modelCatalog", "desktop"],
  ["ui", "settings"],
  ["records"],
  ["host", "storage"],
  ["server", "realtime", "sync"],
  ["host/multiDevice"],
  ["authV3", "pairing"],
  ["accountAgent", "browserVault", "mobileUi", "exploreDemo"],
  ["appVersion", "startupVisuals"],
  ["accountScreens", "shell"],
  ["serverAvailability", "backupRestore", "phone"],
  ["store", "projection", "sessions", "terminal", "drafts"],
  ["hooks", "sync/ops"],
  ["agentChat", "agentTools"],
  ["zodaSessions", "extensions", "sessionMarks"],
  ["providers", "notifications"],
  ["liveActivity"],
  ["codeHost"],
  ["host/index", "notifications/index"],
  ["accountRuntime"],
  ["gate"],
  ["app"],
];

/** Entry points of a bundle: no other folder imports them. */
export const ENTRIES = ["phone", "app"];

/** The packages are also used outside this client, so they depend on little of it. */
export const PACKAGE_DEPENDENCIES = ["lib", "platform/crypto", "platform/buildSettings"];

/** Libraries that `lib` and the packages must work without. */
export const UI_LIBRARIES = /^react-native(?:-|$)/;
