/** Which picker the composer has open, and what that picker lists. */
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { type ReactElement, type RefObject, useLayoutEffect, useRef, useState } from "react";
import type { LayoutRectangle } from "react-native";
import { REASONING_EFFORTS } from "../chrome/reasoningBars";
import { layoutKey } from "../windowRectangle";
import { ChromePickerPopover } from "./chromePickerPopover";
import { ModeSelectionList, type ModeSelectionListProps } from "./modeSelectionList";
import type {
  ChromePickerActivation,
  ChromePickerTarget,
  ChromePillControls,
  ComposerPickerProps,
} from "./pickerTypes";

/**
 * Offered when the host leaves the list of efforts undefined; a null list does not bring these in.
 */
const COMMON_EFFORTS = ["low", "medium", "high", "xhigh"];

/**
 * One opening of a picker. The activation holds what was true at the press, including the adapter,
 * and stays the same object until the picker closes or another opens. geometryKey is an empty
 * object compared by identity, so replacing it marks everything drawn with the old one as out of
 * date.
 */
interface OpenPicker {
  readonly activation: ChromePickerActivation;
  readonly anchor?: LayoutRectangle;
  readonly geometryKey: object;
}

export interface ComposerPickerState {
  readonly open: OpenPicker | null;
  /** What is open now, for callbacks that were created by an earlier render. */
  readonly latest: { readonly current: OpenPicker | null };
  readonly pills: ChromePillControls;
  close(): void;
}

/**
 * Holds at most one open picker. Pills report presses and layouts into it, and OpenComposerPicker
 * reads the result.
 */
export function useComposerPicker(
  props: ComposerPickerProps,
  inputFocused: RefObject<boolean>,
): ComposerPickerState {
  const [open, setOpen] = useState<OpenPicker | null>(null);
  // The last layout key of each pill, in a ref because recording a measurement needs no render.
  const pillLayouts = useRef<Partial<Record<ChromePickerTarget, string>>>({});
  // A pill reports its press only after it has been measured, possibly a render later.
  const latestProps = useLatest(props);

  // Has no dependency list, so it checks after each render, before paint. A picker opened with an
  // adapter closes once that adapter is replaced or removed, or opening is no longer allowed. One
  // opened without an adapter stays up, and choose refuses its selections while configuration is
  // disabled.
  useLayoutEffect(() => {
    const adapter = open?.activation.adapter;
    if (adapter && (adapter !== props.nativeChromePicker || !canOpen(props))) setOpen(null);
  });

  const pills: ChromePillControls = {
    openPill: open?.activation.target ?? null,
    // Pressing the open picker's pill closes it, and pressing another pill switches to that
    // picker. The interaction callback, and the model callback for the model pill, run before this
    // is decided, so they also fire on a closing press.
    onPillPress(target, anchor, trigger = null) {
      if (!canOpen(latestProps.current)) return;
      const { onLightInteraction, nativeChromePicker: adapter } = latestProps.current;
      onLightInteraction?.();
      if (target === "model") latestProps.current.onModelPickerPress?.();
      // Focus is read now because opening the picker may take it from the input; restoreInputFocus
      // needs the earlier answer.
      const activation = { target, trigger, inputWasFocused: inputFocused.current, adapter };
      const opened = { activation, anchor, geometryKey: {} };
      setOpen((current) => (current?.activation.target === target ? null : opened));
    },
    // A repeated report of the same rectangle is ignored. A changed one renews the geometry key if
    // that pill's picker is open, which makes choices tied to the former position fail their check
    // while the activation, and so the picker, remains.
    onPillLayout(target, layout) {
      if (pillLayouts.current[target] === layoutKey(layout)) return;
      pillLayouts.current[target] = layoutKey(layout);
      setOpen((current) =>
        current?.activation.target === target && current.activation.adapter?.isCurrent?.() !== false
          ? { ...current, geometryKey: {} }
          : current,
      );
    },
  };

  return { open, latest: useLatest(open), pills, close: () => setOpen(null) };
}

/**
 * A missing adapter does not prevent opening, and neither does one without isCurrent; only an
 * explicit false does.
 */
function canOpen({ configurationDisabled, nativeChromePicker }: ComposerPickerProps): boolean {
  return !configurationDisabled && nativeChromePicker?.isCurrent?.() !== false;
}

export interface OpenComposerPickerProps {
  readonly composer: ComposerPickerProps;
  readonly picker: ComposerPickerState;
  readonly width: number;
  readonly modelEmptyText: string;
  readonly focusInput: () => void;
}

/**
 * Connects the open picker to its popover. The callbacks compare against picker.latest and not
 * this render's value, so a late call from a closed picker cannot close the one that replaced it.
 */
export function OpenComposerPicker(props: OpenComposerPickerProps): ReactElement | null {
  const { composer, picker } = props;
  const { height } = useWindowSize();
  if (!picker.open) return null;
  const { activation, anchor, geometryKey } = picker.open;
  const { target } = activation;
  const list = listOf(target, composer, props.modelEmptyText);

  // Checks configurationDisabled again because it may have been set while the list was open; the
  // press is then ignored and the picker stays. Otherwise the host hears of the choice before the
  // picker closes.
  const choose: ModeSelectionListProps["onSelect"] = (option) => {
    if (composer.configurationDisabled) return;
    composer.onLightInteraction?.();
    list.onSelect(option);
    picker.close();
  };

  return (
    <ChromePickerPopover
      key={target}
      target={target}
      anchor={anchor}
      screenWidth={props.width}
      screenHeight={height}
      nativeAdapter={activation.adapter}
      activation={activation}
      trigger={activation.trigger}
      geometryKey={geometryKey}
      isGeometryCurrent={() => picker.latest.current?.geometryKey === geometryKey}
      onClose={() => picker.latest.current?.activation === activation && picker.close()}
      restoreInputFocus={() => {
        // Focus goes back only if no picker is open by now and the input had it at the press;
        // otherwise it would be pulled away from a newly opened picker.
        if (!picker.latest.current && activation.inputWasFocused) props.focusInput();
      }}
    >
      {(commit) => (
        <>
          {target === "model" && composer.modelSelectionHeader}
          <ModeSelectionList
            {...list}
            variant={target}
            onSelect={(option) => commit(() => choose(option))}
          />
        </>
      )}
    </ChromePickerPopover>
  );
}

/**
 * Translates a target into the options, the selected key and the callback of one shared list, so
 * the rendering above need not know the three kinds apart.
 */
function listOf(
  target: ChromePickerTarget,
  composer: ComposerPickerProps,
  modelEmptyText: string,
): ModeSelectionListProps {
  switch (target) {
    case "permission":
      return {
        options: composer.availableModes ?? [],
        selectedKey: composer.permissionMode?.key ?? "default",
        // Without a suffix function, or when it returns null or undefined, the plain name is
        // shown.
        labelForOption: ({ name, key }) => composer.withSandboxSuffix?.(name, key) ?? name,
        onSelect: (option) => composer.onPermissionModeChange?.(option),
      };
    case "model":
      return {
        options: composer.availableModels ?? [],
        selectedKey: composer.modelMode?.selectionKey ?? composer.modelMode?.key ?? "",
        emptyText: modelEmptyText,
        onSelect: (option) => composer.onModelModeChange?.(option),
      };
    case "reasoning": {
      const { availableReasoningEfforts: offered = COMMON_EFFORTS } = composer;
      // The filter runs over REASONING_EFFORTS, so its order wins over the host's, and offered
      // keys that it does not contain are left out. "auto" passes whatever is offered; a null list
      // leaves nothing else.
      return {
        options: REASONING_EFFORTS.filter(({ key }) => key === "auto" || offered?.includes(key)),
        selectedKey: composer.reasoningEffort ?? "medium",
        onSelect: ({ key }) => composer.onReasoningEffortChange?.(key),
      };
    }
  }
}
