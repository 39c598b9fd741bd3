/** The composer's props and the records that its host hands it. */
import type { ControlPressableProps } from "@zanvo/zoda/ui/controls/interaction";
import type { ReactNode, Ref } from "react";
import type { View } from "react-native";
import type { MultiTextInputHandle, MultiTextInputKeyEvent } from "../shared/multiTextInput";
import type { SuggestionSource } from "./autocomplete/suggestions";
import type { ComposerChromeRowProps } from "./chrome/composerChromeRow";
import type { ComposerPickerProps } from "./pickers/pickerTypes";

export interface AgentInputAttachment {
  readonly filename: string;
  /** Also identifies the attachment among its siblings. */
  readonly url: string;
  readonly previewUrl?: string;
  readonly contentType?: string;
  readonly agentUrl?: string;
}

export interface AgentInputAttachmentFailure {
  readonly id: string;
  readonly filename: string;
  readonly message: string;
  readonly retryable: boolean;
}

export interface AgentInputSelectedFlag {
  readonly key: string;
  readonly label: string;
  readonly detail?: string;
  /** "provider" for a provider's flag; anything else is the product's own. */
  readonly owner: string;
}

export interface AgentInputLoopEditor {
  readonly count: string;
  readonly onCountChange: (text: string) => void;
  readonly error?: string;
}

/** A flag whose run is under way. */
export interface AgentInputActiveFlag {
  readonly key: string;
  readonly label: string;
  readonly detail?: string;
  readonly updatesCount?: number;
  readonly updatesIcon?: ReactNode;
  readonly onUpdatesPress?: () => void;
  readonly latestUpdate?: string;
  readonly latestUpdateAccessibilityLabel?: string;
  readonly onLatestUpdatePress?: () => void;
  readonly onAction?: () => void;
  readonly actionLabel?: string;
  readonly actionIcon?: ReactNode;
}

export interface AgentInputContextChip {
  readonly key: string;
  readonly label: string;
  readonly icon?: ReactNode;
  readonly onPress?: () => void;
}

export const DEFAULT_AGENT_INPUT_LABELS = {
  permissionTitle: "Permission mode",
  modelTitle: "Model",
  modelEmpty: "Configure models in the CLI.",
  reasoningTitle: "Reasoning effort",
  listening: "Listening...",
  send: "Send",
  stop: "Stop",
  mic: "Mic",
  locked: "Locked",
  attach: "Attach",
};

export type AgentInputLabels = Readonly<typeof DEFAULT_AGENT_INPUT_LABELS>;

export interface SendButtonState {
  readonly hasText: boolean;
  readonly isBlocked: boolean;
  readonly isDisabled: boolean;
  readonly isStopMode: boolean;
  readonly isMicActive: boolean;
  readonly isSending: boolean;
  readonly isAborting: boolean;
}

type AttachmentCallback<Result> = (attachment: AgentInputAttachment, index: number) => Result;

export interface ComposerAttachmentProps {
  readonly attachments?: readonly AgentInputAttachment[];
  readonly attachmentFailures?: readonly AgentInputAttachmentFailure[];
  readonly onAttachmentPress?: AttachmentCallback<void>;
  readonly onImageAttachmentPress?: AttachmentCallback<void>;
  readonly isAttachmentActionable?: AttachmentCallback<boolean>;
  readonly attachmentGestureProps?: AttachmentCallback<ControlPressableProps>;
  readonly renderAttachmentIcon?: (attachment: AgentInputAttachment) => ReactNode;
  readonly onRemoveAttachment?: (index: number) => void;
  readonly onRetryAttachmentFailure?: (id: string) => void;
  readonly onDismissAttachmentFailure?: (id: string) => void;
}

export interface ComposerSendProps {
  readonly value: string;
  readonly onSend: () => void;
  readonly blockSend?: boolean;
  /** Replaces the placeholder, and is shown under text that cannot be sent. */
  readonly sendBlockedReason?: string;
  readonly isSendDisabled?: boolean;
  readonly isSending?: boolean;
  /** The agent is working and may be stopped. */
  readonly showAbortButton?: boolean;
  /** The composer does not report a failure; that is the host's task. */
  readonly onAbort?: () => Promise<unknown> | unknown;
  readonly isMicActive?: boolean;
  readonly onMicPress?: () => void;
  readonly sendIcon?: ReactNode;
  readonly renderSendButtonContent?: (state: SendButtonState) => ReactNode;
  readonly onLightInteraction?: () => void;
  readonly onErrorInteraction?: () => void;
}

export interface ComposerLayoutProps {
  readonly layout?: "default" | "compact" | "welcome";
  /** The width to lay out for; the window's unless it is above 0. */
  readonly containerWidth?: number;
  readonly maxWidth?: number;
  readonly minHeight?: number;
  /** The look of a form field. */
  readonly fieldLayout?: boolean;
  readonly fieldFontSize?: number;
  readonly borderless?: boolean;
  readonly chromeRowFullBleed?: boolean;
  /** Keeps the compact layout in its active form. */
  readonly keepExpanded?: boolean;
  readonly collapsedAccessory?: ReactNode;
}

export interface AgentInputProps
  extends ComposerSendProps,
    ComposerLayoutProps,
    ComposerAttachmentProps,
    ComposerPickerProps,
    Pick<
      ComposerChromeRowProps,
      | "connectionStatus"
      | "isSandboxedYoloMode"
      | "gitStatus"
      | "sessionTokens"
      | "compactionPercent"
    > {
  readonly ref?: Ref<MultiTextInputHandle>;
  readonly onChangeText: (text: string) => void;
  /** Receives the keys that the composer does not use itself. True keeps the key from the input. */
  readonly onKeyPress?: (event: MultiTextInputKeyEvent) => boolean;
  readonly placeholder?: string;
  readonly labels?: Partial<AgentInputLabels>;
  /** Each change to a truthy value focuses the input. */
  readonly focusRequest?: unknown;
  readonly renderListeningIndicator?: () => ReactNode;
  readonly renderChromeRow?: (props: ComposerChromeRowProps) => ReactNode;

  /** Keep both stable: a new source hides the current suggestions and asks again. */
  readonly autocompletePrefixes?: readonly string[];
  readonly autocompleteSuggestions?: SuggestionSource;

  readonly onAttachPress?: () => void;
  readonly attachButtonRef?: Ref<View>;
  readonly attachmentsInFlight?: boolean;
  readonly renderAttachButtonContent?: () => ReactNode;
  readonly onFilesAttached?: (files: readonly File[]) => void;

  readonly selectedFlags?: readonly AgentInputSelectedFlag[];
  readonly onRemoveSelectedFlag?: (key: string) => void;
  /** Moves the text input into the loop flag's chip. */
  readonly loopEditor?: AgentInputLoopEditor;
  readonly activeFlags?: readonly AgentInputActiveFlag[];
  readonly contextChips?: readonly AgentInputContextChip[];
}
