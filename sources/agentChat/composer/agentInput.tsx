/** The composer of an agent session. Its host owns the text and carries out every action. */
import { memo, type ReactNode, useEffect, useImperativeHandle, useRef, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import type {
  MultiTextInputHandle,
  MultiTextInputKeyEvent,
  MultiTextInputProps,
} from "../shared/multiTextInput";
import {
  SuggestionAnnouncement,
  SuggestionPopup,
  useComposerAutocomplete,
} from "./autocomplete/composerAutocomplete";
import { ComposerChromeRow, type ComposerChromeRowProps } from "./chrome/composerChromeRow";
import { ComposerDropSurface } from "./composerDropSurface";
import { ComposerPanel } from "./composerPanel";
import { useComposerText } from "./composerPrimitives";
import { type AgentInputProps, DEFAULT_AGENT_INPUT_LABELS } from "./composerTypes";
import { ImagePreviewOverlay } from "./imagePreviewOverlay";
import { OpenComposerPicker, useComposerPicker } from "./pickers/composerPicker";
import type { ChromePillControls } from "./pickers/pickerTypes";
import { ComposerChips } from "./rows/composerChips";
import { type Arrangement, useArrangement } from "./useArrangement";
import { useSendControl } from "./useSendControl";
import { useTextMirror } from "./useTextMirror";

export { NativeAutocompleteHost } from "./autocomplete/nativeAutocomplete";
export { computeChromePickerLayout } from "./pickers/pickerLayout";

/** Needs a `NativeAutocompleteHost` around its screen as soon as it has suggestions to show. */
export const AgentInput = memo(function AgentInput(props: AgentInputProps) {
  // The host's labels are spread last, so it can override a few and keep the defaults for the
  // rest.
  const labels = { ...DEFAULT_AGENT_INPUT_LABELS, ...props.labels };
  const text = useComposerText();
  const frame = useRef<View>(null);
  const input = useRef<MultiTextInputHandle>(null);
  // A ref, not state: a focus change must not render the composer by itself. `handleFocus` writes
  // it and the picker hook gets it to read.
  const inputFocused = useRef(false);
  const [previewUri, setPreviewUri] = useState<string | null>(null);

  // The order of these hooks follows their data: autocomplete reads the text and selection the
  // mirror holds, and the arrangement needs the results of both the send control and the picker.
  const mirror = useTextMirror(props.value, props.onChangeText);
  const autocomplete = useComposerAutocomplete(props, mirror.state, input);
  const picker = useComposerPicker(props, inputFocused);
  const send = useSendControl(props);
  // An open picker counts like content here, so the second argument stays true while a picker is
  // open over an empty input.
  const arrangement = useArrangement(props, send.hasContent || picker.open !== null);
  const { compact, wide, width } = arrangement;
  const focusInput = () => input.current?.focus();

  // Delegates, because the loop flag replaces the input with another one.
  useImperativeHandle(
    props.ref,
    () => ({
      // `input.current` is read at the time of the call, which is what makes the empty dependency
      // list correct. While no input is mounted, the calls do nothing.
      focus: () => input.current?.focus(),
      moveToEnd: () => input.current?.moveToEnd(),
      setTextAndSelection: (next, selection) => input.current?.setTextAndSelection(next, selection),
    }),
    [],
  );

  // A falsy request asks for nothing, and repeating the same value does not focus again: the host
  // has to change it for each request. The timer puts the focus off until the current task is
  // done, and the cleanup drops it if the composer unmounts or a newer request comes first.
  useEffect(() => {
    if (!props.focusRequest) return;
    const timer = setTimeout(() => input.current?.focus(), 0);
    return () => clearTimeout(timer);
  }, [props.focusRequest]);

  // Offers a key to one taker after another and returns true once it is handled: an open picker
  // first, then the suggestion list, then the abort shortcut, then the host. With a picker open
  // while the agent runs, Ctrl+Escape therefore only closes the picker; pressing it again can
  // reach the abort.
  function handleKey(event: MultiTextInputKeyEvent): boolean {
    const isEscape = event.key === "Escape";
    if (isEscape && picker.open) {
      picker.close();
      return true;
    }
    if (autocomplete.handleKey(event)) return true;
    // Plain Escape does not abort; it needs Ctrl or Meta. If there is nothing to abort, the same
    // keys go on to the host.
    const aborts = isEscape && (event.ctrlKey || event.metaKey) && send.canAbort;
    if (aborts) send.abort();
    // A key that aborted is not passed to the host as well. Without a host handler the key counts
    // as not handled.
    return aborts || (props.onKeyPress?.(event) ?? false);
  }

  // The ref follows the focus in both layouts, but the arrangement hears of a gain only when
  // compact. A blur is passed on in either layout, so no focused state is left behind when the
  // layout changes.
  function handleFocus(focused: boolean): void {
    inputFocused.current = focused;
    arrangement.setFocused(focused && compact);
  }

  // The host's value is shown as it is, while edits and selection changes go through the mirror,
  // which autocomplete reads. A blocked reason takes the place of the placeholder, but a
  // placeholder disappears once there is text; from then on the line under the panel shows the
  // reason.
  const inputProps: MultiTextInputProps = {
    ref: input,
    value: props.value,
    placeholder: send.blockedReason ?? props.placeholder,
    onChangeText: mirror.onChangeText,
    onStateChange: mirror.onStateChange,
    onContentHeightChange: arrangement.setContentHeight,
    onKeyPress: handleKey,
    onFocus: () => handleFocus(true),
    onBlur: () => handleFocus(false),
    onFilesAttached: props.onFilesAttached,
  };

  // The popup is anchored to the frame, and `collapsable={false}` keeps React Native from
  // flattening that view away, which would leave nothing to measure. The announcement is mounted
  // whenever there is a source, even with no suggestions, because a live region has to exist
  // before its text changes to be read out reliably.
  return (
    <ComposerDropSurface
      onFilesAttached={props.onFilesAttached}
      onFocusWithinChange={compact ? arrangement.setFocused : undefined}
      style={{ paddingHorizontal: sideInset(props, arrangement) }}
    >
      <View ref={frame} collapsable={false} style={[styles.frame, { maxWidth: props.maxWidth }]}>
        {autocomplete.suggestions.length > 0 && (
          <SuggestionPopup
            autocomplete={autocomplete}
            anchorRef={frame}
            horizontalInset={wide ? 0 : 8}
          />
        )}
        {props.autocompleteSuggestions && <SuggestionAnnouncement {...autocomplete} />}
        <OpenComposerPicker
          composer={props}
          picker={picker}
          width={width}
          modelEmptyText={labels.modelEmpty}
          focusInput={focusInput}
        />
        <ComposerChips {...props} />
        <ComposerPanel
          composer={props}
          labels={labels}
          arrangement={arrangement}
          send={send}
          input={inputProps}
          compactChromeRow={arrangement.compactActive && compactChromeRow(props, picker.pills)}
          onPreviewImage={setPreviewUri}
          onToggleExpanded={() => {
            // The focus goes back to the input after the toggle, so typing can go on in the
            // resized panel.
            arrangement.toggleExpanded();
            focusInput();
          }}
        />
        {send.blockedReason && send.state.isDisabled && send.state.hasText && (
          <Text
            testID="composer-send-blocked-reason"
            aria-live="polite"
            style={[text.label, styles.blockedReason]}
          >
            {send.blockedReason}
          </Text>
        )}
        {!compact && fullChromeRow(props, picker.pills, wide)}
      </View>
      <ImagePreviewOverlay uri={previewUri} width={width} onClose={() => setPreviewUri(null)} />
    </ComposerDropSurface>
  );
});
AgentInput.displayName = "AgentInput";

/**
 * Compact and welcome layouts get no inset. Otherwise a wide composer gets 24, and a narrow one or
 * one with a full-bleed chrome row gets 8.
 */
function sideInset(props: AgentInputProps, { compact, welcome, wide }: Arrangement): number {
  if (compact || welcome) return 0;
  return wide && !props.chromeRowFullBleed ? 24 : 8;
}

/**
 * The part of the chrome row that both layouts share. The pill controls are spread first, so the
 * fields named after them win if the names ever collide.
 */
function pillProps(props: AgentInputProps, pills: ChromePillControls): ComposerChromeRowProps {
  const { modelMode, permissionMode, reasoningEffort, configurationDisabled } = props;
  // A setting can be changed only if the host passed a handler for it and configuration is not
  // disabled; otherwise its pill still gets the value to show.
  const allows = (onChange: unknown) => Boolean(onChange) && !configurationDisabled;
  return {
    ...pills,
    modelMode,
    permissionMode,
    reasoningEffort,
    showReasoning: reasoningEffort !== null && reasoningEffort !== undefined,
    canChangeModel: allows(props.onModelModeChange),
    canChangePermission: allows(props.onPermissionModeChange),
    canChangeReasoning: allows(props.onReasoningEffortChange),
  };
}

/**
 * Leaves out the git status, token and compaction figures of the full row. A host renderer also
 * gets the connection status and the interaction callback, which the built-in row is not given
 * here.
 */
function compactChromeRow(props: AgentInputProps, pills: ChromePillControls): ReactNode {
  const { renderChromeRow, connectionStatus, onLightInteraction } = props;
  const row = pillProps(props, pills);
  if (renderChromeRow) return renderChromeRow({ ...row, connectionStatus, onLightInteraction });
  return <ComposerChromeRow {...row} />;
}

function fullChromeRow(
  props: AgentInputProps,
  pills: ChromePillControls,
  wide: boolean,
): ReactNode {
  const row: ComposerChromeRowProps = {
    ...pillProps(props, pills),
    connectionStatus: props.connectionStatus,
    isSandboxedYoloMode: props.isSandboxedYoloMode,
    withSandboxSuffix: props.withSandboxSuffix,
    gitStatus: props.gitStatus,
    sessionTokens: props.sessionTokens,
    compactionPercent: props.compactionPercent,
    onLightInteraction: props.onLightInteraction,
  };
  // A full-bleed host row is returned without the padded wrapper, so it controls its own edges.
  // The flag has no effect here without a host renderer, though `sideInset` still heeds it.
  if (props.renderChromeRow && props.chromeRowFullBleed) return props.renderChromeRow(row);
  return (
    <View style={[styles.chrome, { paddingHorizontal: wide ? 4 : 6 }]}>
      {props.renderChromeRow ? props.renderChromeRow(row) : <ComposerChromeRow {...row} />}
    </View>
  );
}

const styles = StyleSheet.create({
  frame: { width: "100%", alignSelf: "center" },
  blockedReason: { fontSize: 12, paddingHorizontal: 12, paddingTop: 6 },
  chrome: { paddingTop: 4 },
});

export { styles as agentInputStyles };
