/*
 * Shows panels that float above the page, in two ways. Some hang from a button that is measured
 * through a ref, with Held keeping them open or closed. The others go through opener and get their
 * place from fixed props such as anchor, side, width or top.
 */
import { AnchoredHeaderPopover } from "@zanvo/zoda/ui/controls/menus/anchoredHeaderPopover";
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Button, Menu, MenuItem } from "@zanvo/zoda/ui/controls/uiKit";
import { Overlay, type OverlayProps } from "@zanvo/zoda/ui/overlays/overlay";
import { type ReactElement, type ReactNode, useRef } from "react";
import { View } from "react-native";
import { type ControlFamily, Held, opener, press } from "../family";

/**
 * The spread can replace the label and the panel style, but onRequestClose comes after it, so the
 * close callback from opener stays in force whatever is passed.
 */
function overlay(label: string, props: OverlayProps): ReactElement {
  return opener(label, (close) => (
    <Overlay
      chrome
      accessibilityLabel={label}
      panelStyle={{ padding: 24, gap: 16 }}
      {...props}
      onRequestClose={close}
    >
      <ControlText>{"It closes by a press beside it and by Escape."}</ControlText>
      <Button label="Close" onPress={close} />
    </Overlay>
  ));
}

/**
 * Button and popover share one held flag: the button sets it to true and the popover's onClose
 * sets it back to false.
 */
function Anchored({
  flatMenu,
  children,
}: {
  /**
   * Goes on to the popover and also picks the button's label: "Menu" when set, "Panel" when left
   * out.
   */
  flatMenu?: boolean;
  children: ReactNode;
}): ReactElement {
  // Points at the View around the button. That View has collapsable={false}, because Android may
  // otherwise flatten a plain wrapper away and leave the ref with nothing to measure.
  const anchor = useRef<View>(null);
  return (
    <Held initial={false}>
      {(open, change) => (
        <View ref={anchor} collapsable={false}>
          <Button label={flatMenu ? "Menu" : "Panel"} onPress={() => change(true)} />
          <AnchoredHeaderPopover
            visible={open}
            onClose={() => change(false)}
            anchorRef={anchor}
            placement="start"
            maxWidth={240}
            flatMenu={flatMenu}
          >
            {children}
          </AnchoredHeaderPopover>
        </View>
      )}
    </Held>
  );
}

/**
 * The Popover example gets a made-up rectangle as its anchor, 120 by 32 at 24, 24, so it does not
 * hang from the button that opens it.
 */
export const overlays: ControlFamily = {
  title: "Popovers and overlays",
  states: {
    "Hanging from its button": (
      <>
        <Anchored>
          <View style={{ padding: 16 }}>
            <ControlText>{"Below the button where there is room, else above."}</ControlText>
          </View>
        </Anchored>
        <Anchored flatMenu>
          <Menu accessibilityLabel="Session">
            <MenuItem label="Rename" icon="pencil" onPress={press} />
            <MenuItem label="Delete" icon="trash" destructive onPress={press} />
          </Menu>
        </Anchored>
      </>
    ),
    "By place": [
      overlay("Popover", { anchor: { x: 24, y: 24, width: 120, height: 32 } }),
      overlay("Left drawer", { side: "left", width: 320 }),
      overlay("Right drawer", { side: "right" }),
      overlay("Lightbox", { width: 420 }),
      overlay("Lightbox at the top", { width: 420, top: 40 }),
    ],
  },
};
