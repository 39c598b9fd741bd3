/**
 * Describes the recordings page, its tabs and its deep links. The path is written once and the
 * links derive from it, but the parser spells the "recordings" section itself, so both have to
 * change together.
 */
export const RECORDINGS_DESTINATION = {
  id: "recordings",
  label: "Recordings",
  path: "/flow/recordings",
  icon: "film",
} as const;

export const RECORDINGS_TABS = [
  { id: "library", label: RECORDINGS_DESTINATION.label, testID: "recordings-tab-library" },
  { id: "live", label: "Live", testID: "recordings-tab-live" },
  { id: "settings", label: "Capture settings", testID: "recordings-tab-settings" },
] as const;

export const RECORD_WORKFLOW_PATH = `${RECORDINGS_DESTINATION.path}?record=1`;
export const RECORDING_PRIVACY_SETTINGS_PATH = `${RECORDINGS_DESTINATION.path}?tab=settings`;

export function recordingsLibraryPath(): string {
  return RECORDINGS_DESTINATION.path;
}
