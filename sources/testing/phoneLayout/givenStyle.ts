import { type ComponentType, createElement } from "react";

/**
 * The browser's form of the toolkit turns styles into CSS and adds defaults of its own. The phone's layout
 * engine needs them as the client gave them, so every element carries them along instead.
 */

export interface GivenStyle {
  readonly [property: string]: unknown;
  readonly numberOfLines?: number;
}

interface StyledProps {
  readonly style?: unknown;
  readonly numberOfLines?: number;
  readonly dataSet?: object;
}

/** A module of the toolkit, which has one component. */
export interface ComponentModule {
  readonly default: ComponentType<StyledProps>;
}

export function keepingStyle({ default: Component }: ComponentModule): ComponentModule {
  return {
    default({ style, dataSet, ...props }) {
      const given = { ...flat(style), numberOfLines: props.numberOfLines };
      const carried = { drawnBy: Component.displayName, givenStyle: JSON.stringify(given) };
      return createElement(Component, { ...props, dataSet: { ...dataSet, ...carried } });
    },
  };
}

/** Empty for an element that the toolkit did not draw. */
export function givenStyle(element: Element): GivenStyle {
  return JSON.parse(element.getAttribute("data-given-style") ?? "{}");
}

/** The name of the toolkit's component. */
export function drawnBy(element: Element): string | null {
  return element.getAttribute("data-drawn-by");
}

function flat(style: unknown): object {
  return Array.isArray(style) ? Object.assign({}, ...style.map(flat)) : Object(style);
}
