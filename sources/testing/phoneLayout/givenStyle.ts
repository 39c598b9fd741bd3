/**
 * react-native-web turns styles into CSS and adds its own defaults. Yoga needs the original styles,
 * so this module stores them on each element as a data attribute.
 */
import { type ComponentType, createElement } from "react";

export interface GivenStyle {
  readonly [property: string]: unknown;
  readonly numberOfLines?: number;
}

interface StyledProps {
  readonly style?: unknown;
  readonly numberOfLines?: number;
  readonly dataSet?: object;
}

/** A react-native-web module whose default export is a component. */
export interface ComponentModule {
  readonly default: ComponentType<StyledProps>;
}

export function keepingStyle({ default: Component }: ComponentModule): ComponentModule {
  return {
    default({ style, dataSet, ...props }) {
      const given = { ...flat(style), numberOfLines: props.numberOfLines };
      const carried = { renderedBy: Component.displayName, givenStyle: JSON.stringify(given) };
      return createElement(Component, { ...props, dataSet: { ...dataSet, ...carried } });
    },
  };
}

/** Empty for an element that react-native-web did not render. */
export function givenStyle(element: Element): GivenStyle {
  return JSON.parse(element.getAttribute("data-given-style") ?? "{}");
}

/** The name of the react-native-web component that rendered the element. */
export function renderedBy(element: Element): string | null {
  return element.getAttribute("data-rendered-by");
}

function flat(style: unknown): object {
  return Array.isArray(style) ? Object.assign({}, ...style.map(flat)) : Object(style);
}
