/*
 * Shows motion: loading dots, a fold, and entrances that can be played again. Held supplies the
 * state, either an open flag or a counter that goes up with the button. The three entrances use
 * that counter differently, as a React key, as a content key or as a replay key.
 */
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Button } from "@zanvo/zoda/ui/controls/uiKit";
import {
  Collapse,
  CollapseChevronGlyph,
  CollapseChevronHost,
  Crossfade,
  FadeUp,
  LoadingDots,
  StaggeredEntrance,
} from "@zanvo/zoda/ui/motion/motionPrimitives";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import type { ReactElement } from "react";
import { type ControlFamily, Held } from "../family";

/**
 * A component and not a plain element, because the theme hook may be called only while a component
 * renders. One open flag drives the label, the chevron and the collapse, so they cannot disagree.
 */
function Folding(): ReactElement {
  const { textSubtle } = useZodaTheme();
  return (
    <Held initial={true}>
      {(open, change) => (
        <>
          <Button
            label={open ? "Fold" : "Unfold"}
            iconContent={
              <CollapseChevronHost open={open}>
                <CollapseChevronGlyph color={textSubtle} />
              </CollapseChevronHost>
            }
            onPress={() => change(!open)}
          />
          <Collapse open={open}>
            <ControlText>{"What folds away."}</ControlText>
          </Collapse>
        </>
      )}
    </Held>
  );
}

/** Adds a button that replays an entrance animation. */
function replayed(entrance: (key: number) => ReactElement | ReactElement[]): ReactElement {
  return (
    <Held initial={0}>
      {(count, change) => (
        <>
          <Button label="Play again" size="sm" onPress={() => change(count + 1)} />
          {entrance(count)}
        </>
      )}
    </Held>
  );
}

/**
 * In Fade up the counter is the React key, so a new number remounts the element and its entrance
 * starts over. Crossfade stays mounted and gets the number as contentKey: after one press the
 * count is 1 and the text reads "Content 2". The list items keep their index as key and take the
 * counter as replayKey.
 */
export const motion: ControlFamily = {
  title: "Motion",
  width: 200,
  states: {
    "Loading dots": <LoadingDots label="Loading" />,
    Fold: <Folding />,
    "Fade up": replayed((key) => (
      <FadeUp key={key}>
        <ControlText>Here it comes</ControlText>
      </FadeUp>
    )),
    "Changed content": replayed((key) => (
      <Crossfade contentKey={key} fill={false}>
        <ControlText>{`Content ${key + 1}`}</ControlText>
      </Crossfade>
    )),
    "A list": replayed((key) =>
      [0, 1, 2, 3].map((index) => (
        <StaggeredEntrance key={index} index={index} replayKey={key}>
          <ControlText>{`Item ${index + 1}`}</ControlText>
        </StaggeredEntrance>
      )),
    ),
  },
};
