/** The composer's public surface. */
export * from "../runtime/agentUiTheme";
export * from "../shared/agentIcon";
export { afterComposition, endComposition } from "../shared/composition";
export * from "../shared/findActiveWord";
export * from "../shared/multiTextInput";
export { AgentInput, computeChromePickerLayout, NativeAutocompleteHost } from "./agentInput";
export {
  AgentInputAutocomplete,
  agentInputAutocompleteRowCount,
  agentInputSuggestionTestId,
} from "./autocomplete/agentInputAutocomplete";
export type { AgentInputSuggestion, SuggestionSource } from "./autocomplete/suggestions";
export {
  CompactionRing,
  clampCompactionPercent,
  compactionFillColor,
  compactionLabelColor,
} from "./chrome/compactionRing";
export { ComposerChromeRow, measureChromePillAnchor } from "./chrome/composerChromeRow";
export { ReasoningBars } from "./chrome/reasoningBars";
export { StatusDot } from "./chrome/statusDot";
export type * from "./composerTypes";
export { FloatingOverlay } from "./floatingOverlay";
export { ImagePreviewOverlay } from "./imagePreviewOverlay";
export type * from "./pickers/pickerTypes";
export {
  NativePopoverHost,
  useDismissNativePopoverOnBack,
  useNativePopoverAvailable,
  useNativePopoverScope,
} from "./popover/nativePopoverHost";
export { NativePopoverPortal } from "./popover/nativePopoverPortal";
export * from "./sendRules";
