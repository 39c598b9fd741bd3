/*
 * Joins a trigger and an anchored popover into a control for choosing one option. One open flag,
 * held here or by the owner, drives both: the trigger toggles it, and a dismissal from the popover
 * or the menu turns it off through the same path, which also tells the owner. The trigger shows
 * the label and mark of the option whose id equals `value`. The choice itself is not stored here,
 * so the owner must pass a new `value` after `onChange`.
 */
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import {
  type ReactElement,
  type ReactNode,
  type RefObject,
  useContext,
  useEffect,
  useEffectEvent,
  useId,
  useRef,
  useState,
} from "react";
import { StyleSheet, View } from "react-native";
import { ProviderLineMark } from "../feedback/avatars";
import { isRowIndicator, RowIndicatorContext } from "../lists/rowIndicators";
import { pointerEventStyles } from "../styles/pointerEventStyles";
import { AnchoredHeaderPopover } from "./anchoredHeaderPopover";
import { MenuTrigger, type MenuTriggerProps } from "./controlMenus";
import { DropdownMenu, type DropdownMenuProps, dropdownMenuLimits } from "./dropdownMenu";
import type { DropdownOption } from "./dropdownOptions";

export {
  type DropdownAction,
  DropdownMenu,
  type DropdownMenuLimits,
  type DropdownMenuProps,
  type DropdownTab,
  dropdownMenuLimits,
} from "./dropdownMenu";
export type { DropdownOption } from "./dropdownOptions";

/** The state passed to a custom trigger. */
export interface DropdownTriggerState {
  readonly open: boolean;
  readonly toggle: () => void;
  /** Attach it to the view that the menu is anchored to, which must have `collapsable={false}`. */
  readonly ref: RefObject<View | null>;
  /** The menu's id while it is open. */
  readonly controls: string | undefined;
}

/**
 * `onDismiss` and `nativeID` are left out because the dropdown supplies them itself; the other
 * menu props are handed on to `DropdownMenu`.
 */
export interface DropdownProps
  extends Omit<DropdownMenuProps, "onDismiss" | "nativeID">,
    Pick<
      MenuTriggerProps,
      "accessory" | "accessibilityLabel" | "layout" | "hug" | "iconOnly" | "tint" | "dataSet"
    > {
  /** The trigger's text while nothing is chosen. */
  readonly placeholder?: string;
  /** Replaces the selected option's mark. */
  readonly leading?: ReactNode;
  /**
   * Also closes a menu that is open, and makes `toggle` do nothing.
   */
  readonly disabled?: boolean;
  /** If given, the dropdown is controlled, and requests changes through `onOpenChange`. */
  readonly open?: boolean;
  readonly onOpenChange?: (open: boolean) => void;
  /**
   * Runs after `onOpenChange(true)` when `toggle` opens the menu, but not when the owner sets
   * `open` itself.
   */
  readonly onOpen?: () => void;
  /**
   * Replaces the built-in trigger. Props such as `tint`, `leading` and `placeholder` then have no
   * effect, and the dimming of a disabled control is left to this function.
   */
  readonly trigger?: (state: DropdownTriggerState) => ReactNode;
  /**
   * Replaces the generated id, and doubles as the menu's test id.
   */
  readonly menuNativeID?: string;
  /**
   * Without it, a `testID` of "model" gives the popover "model-popover".
   */
  readonly popoverTestID?: string;
}

/** A single-choice dropdown with an optionally searchable menu. */
export function Dropdown({
  accessory,
  accessibilityLabel,
  layout,
  hug,
  iconOnly,
  tint,
  dataSet,
  placeholder,
  leading,
  disabled = false,
  open: openByOwner,
  onOpenChange,
  onOpen,
  trigger,
  menuNativeID,
  popoverTestID,
  testID,
  ...menu
}: DropdownProps): ReactElement {
  const anchor = useRef<View>(null);
  const [ownOpen, setOwnOpen] = useState(false);
  const ownId = useId();
  const menuId = menuNativeID ?? ownId;
  const window = useWindowSize();

  // The owner's value wins, even when it is false. `disabled` hides the menu at once, without
  // waiting for the effect below to withdraw the request.
  const isOpenRequested = openByOwner ?? ownOpen;
  const open = isOpenRequested && !disabled;
  const change = (next: boolean): void => {
    setOwnOpen(next);
    onOpenChange?.(next);
  };
  const toggle = (): void => {
    if (disabled) return;
    change(!open);
    // `open` is a constant of this render, so it still holds the state from before `change`.
    if (!open) onOpen?.();
  };

  const closeDisabled = useEffectEvent(() => change(false));
  // Withdraws the request as well, or the menu would spring open again once the control is
  // enabled. The effect event calls the latest `onOpenChange` without making it a dependency.
  useEffect(() => {
    if (disabled && isOpenRequested) closeDisabled();
  }, [disabled, isOpenRequested]);

  // Undefined if no option has this id; the trigger then shows the placeholder, or else the menu's
  // label.
  const chosen = menu.options.find((option) => option.id === menu.value);
  const controls = open ? menuId : undefined;
  return (
    <View style={styles.dropdown}>
      {trigger ? (
        trigger({ open, toggle, ref: anchor, controls })
      ) : (
        <View
          ref={anchor}
          collapsable={false}
          style={disabled && [styles.disabled, pointerEventStyles.none]}
        >
          <MenuTrigger
            label={chosen?.label ?? placeholder ?? menu.label}
            accessibilityLabel={accessibilityLabel ?? menu.label}
            leading={leading ?? (chosen && <ChosenMark option={chosen} />)}
            expanded={open}
            onPress={toggle}
            disabled={disabled}
            controls={controls}
            testID={testID}
            {...{ accessory, layout, hug, iconOnly, tint, dataSet }}
          />
        </View>
      )}
      <AnchoredHeaderPopover
        visible={open}
        onClose={() => change(false)}
        anchorRef={anchor}
        placement="start"
        maxWidth={menu.spacious ? 440 : 360}
        maxHeight={dropdownMenuLimits(window.height, menu.spacious).popover}
        flatMenu
        testID={popoverTestID ?? (testID && `${testID}-popover`)}
      >
        <DropdownMenu
          {...menu}
          onDismiss={() => change(false)}
          nativeID={menuId}
          testID={menuNativeID}
        />
      </AnchoredHeaderPopover>
    </View>
  );
}

/**
 * The provider's mark takes precedence over `leading`. A row indicator is only a value, so the
 * component from the context has to draw it; other nodes are returned as they are.
 */
function ChosenMark({ option }: { readonly option: DropdownOption }): ReactNode {
  const { Leading } = useContext(RowIndicatorContext);
  const { providerId, leading } = option;
  if (providerId) return <ProviderLineMark providerId={providerId} />;
  return isRowIndicator(leading) ? <Leading value={leading} tight /> : leading;
}

const styles = StyleSheet.create({
  dropdown: { minWidth: 0, flexShrink: 1 },
  disabled: { opacity: 0.5 },
});
