/** What the composer, its chrome row and its host share about the three pickers. */
import type { ReactNode } from "react";
import type { LayoutRectangle } from "react-native";
import type { MeasurableView } from "../windowRectangle";

export type ChromePickerTarget = "model" | "reasoning" | "permission";

export interface AgentModeOption {
  readonly key: string;
  readonly name: string;
  readonly description?: string | null;
  /** Rendered before the label. */
  readonly mark?: ReactNode;
}

export interface AgentModelOption extends AgentModeOption {
  /** Identifies the choice instead of `key` when several accounts offer one model. */
  readonly selectionKey?: string;
  readonly modelLabel?: string;
  readonly accountLabel?: string | null;
  readonly providerLabel?: string | null;
  /** Not shown, but found by the search. */
  readonly fullProviderLabel?: string;
  readonly providerId?: string | null;
  /** One provider can have several accounts, each with models of its own. */
  readonly integrationAccountId?: string;
}

/** The modes in which the agent runs anything without asking. */
export function isUnguardedPermissionMode(key: string): boolean {
  return key === "bypassPermissions" || key === "yolo";
}

/** Exactly one of `top` and `bottom` is set; without `width` the content decides. */
export interface ChromePickerLayout {
  readonly maxWidth: number;
  readonly width?: number;
  readonly left: number;
  readonly top?: number;
  readonly bottom?: number;
  readonly maxHeight: number;
}

export interface ChromePickerActivation {
  readonly target: ChromePickerTarget;
  readonly trigger: MeasurableView | null;
  readonly inputWasFocused: boolean;
  readonly adapter?: NativeChromePickerAdapter;
}

/** Runs a choice, or drops it when the popover is out of date. */
export type CommitChoice = (choice: () => void) => void;

export interface NativeChromePickerRequest {
  readonly target: ChromePickerTarget;
  readonly activation: ChromePickerActivation;
  /** Changes whenever the pill may have moved. */
  readonly geometryKey: unknown;
  readonly trigger: MeasurableView | null;
  readonly requestedWidth: number;
  readonly requestedMaxHeight: number;
  readonly closeActivation: () => void;
  readonly restoreInputFocus: () => void;
  readonly renderBody: (
    layout: ChromePickerLayout,
    commit: CommitChoice,
    close: () => void,
  ) => ReactNode;
}

/** Lets the screen present the reasoning and permission pickers in place of a modal. */
export interface NativeChromePickerAdapter {
  render(request: NativeChromePickerRequest): ReactNode;
  /** False once the adapter no longer owns the screen. */
  isCurrent?(): boolean;
}

export interface ChromePillControls {
  readonly openPill: ChromePickerTarget | null;
  readonly onPillPress: (
    target: ChromePickerTarget,
    anchor?: LayoutRectangle,
    trigger?: MeasurableView | null,
  ) => void;
  readonly onPillLayout: (target: ChromePickerTarget, layout: LayoutRectangle) => void;
}

export interface ComposerPickerProps {
  readonly modelMode?: AgentModelOption | null;
  readonly availableModels?: readonly AgentModelOption[];
  /** The picker opens, or closes again. */
  readonly onModelPickerPress?: () => void;
  readonly onModelModeChange?: (option: AgentModelOption) => void;
  readonly modelSelectionHeader?: ReactNode;
  readonly permissionMode?: AgentModeOption | null;
  readonly availableModes?: readonly AgentModeOption[];
  readonly onPermissionModeChange?: (option: AgentModeOption) => void;
  readonly withSandboxSuffix?: (name: string, key: string) => string;
  readonly reasoningEffort?: string | null;
  /** Offered besides "auto". Absent means the four common levels. */
  readonly availableReasoningEfforts?: readonly string[] | null;
  readonly onReasoningEffortChange?: (key: string) => void;
  readonly configurationDisabled?: boolean;
  readonly nativeChromePicker?: NativeChromePickerAdapter;
  readonly onLightInteraction?: () => void;
}
