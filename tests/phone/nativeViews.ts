import type { Realm } from "./realm";

/** The views that the app has on the screen, in place of the platform's own. */

type Props = Readonly<Record<string, unknown>>;

interface View {
  readonly name: string;
  readonly props: Props;
  /** What the platform hands back with every event of the view. */
  readonly handle: object;
  readonly children: readonly View[];
}

type DispatchEvent = (handle: object, event: string, payload: object) => void;

export interface NativeViews {
  /** What React Native draws with, as far as it matters here. */
  readonly manager: object;
  /** Every text on the screen, in its order. */
  texts(): string[];
  press(label: string): void;
  /** Fills the text field with this label. */
  fill(label: string, text: string): void;
}

const INSETS = {
  insets: { top: 24, bottom: 16, left: 0, right: 0 },
  frame: { x: 0, y: 0, width: 390, height: 844 },
};

/** By this the animation library tells native objects from those of the app's script. */
const nativeMark = { REANIMATED_MAGIC_KEY: true };

export function createNativeViews({ object }: Realm): NativeViews {
  const screens = new Map<number, readonly View[]>();
  let dispatch: DispatchEvent = () => undefined;

  const views = (): View[] => [...screens.values()].flat().flatMap(withInner);

  function copy(view: View, children: readonly View[], props?: Props | null): View {
    return { ...view, children, props: { ...view.props, ...props } };
  }

  const manager = {
    createNode: (
      _tag: number,
      name: string,
      _root: number,
      props: Props | null,
      handle: object,
    ) => {
      // The app draws nothing before it knows how much of the screen is its own.
      if (name === "RNCSafeAreaProvider") {
        setTimeout(() => dispatch(handle, "topInsetsChange", INSETS));
      }
      return { ...nativeMark, name, props: props ?? {}, handle, children: [] };
    },
    cloneNode: (view: View) => copy(view, view.children),
    cloneNodeWithNewChildren: (view: View, children: View[] = []) => copy(view, children),
    cloneNodeWithNewProps: (view: View, props: Props) => copy(view, view.children, props),
    cloneNodeWithNewChildrenAndProps: (view: View, ...change: [View[], Props] | [Props]) =>
      change.length === 2 ? copy(view, ...change) : copy(view, [], change[0]),
    createChildSet: () => [],
    appendChild(parent: View, child: View) {
      (parent.children as View[]).push(child);
      return parent;
    },
    appendChildToSet: (set: View[], child: View) => void set.push(child),
    completeRoot: (root: number, children: View[]) => void screens.set(root, children),
    registerEventHandler(handler: DispatchEvent) {
      dispatch = (handle, event, payload) => handler(handle, event, object(payload));
    },
    measure: (_view: View, answer: (...place: number[]) => void) => answer(0, 0, 100, 40, 0, 0),
    measureInWindow: (_view: View, answer: (...place: number[]) => void) => answer(0, 0, 100, 40),
    unstable_DefaultEventPriority: 16,
    unstable_DiscreteEventPriority: 1,
    unstable_getCurrentEventPriority: () => 16,
  };

  return {
    manager,
    texts: () => [...screens.values()].flat().flatMap(textsOf),
    press(label) {
      const view = views().find((found) => isButton(found) && isCalled(found, label));
      if (!view) throw new Error(`Nothing called "${label}" can be pressed.`);
      dispatch(view.handle, "topClick", {});
    },
    fill(label, text) {
      const field = views().find(
        (view) => view.name === "AndroidTextInput" && isCalled(view, label),
      );
      if (!field) throw new Error(`No field is called "${label}".`);
      dispatch(field.handle, "topChange", { text, eventCount: 1 });
    },
  };
}

function withInner(view: View): View[] {
  return [view, ...view.children.flatMap(withInner)];
}

function textsOf(view: View): string[] {
  return view.name === "RCTRawText" ? [String(view.props.text)] : view.children.flatMap(textsOf);
}

function isButton({ props }: View): boolean {
  const { disabled } = Object(props.accessibilityState);
  return Boolean(props.onClick) && !disabled;
}

function isCalled(view: View, label: string): boolean {
  return view.props.accessibilityLabel === label || textsOf(view).join("") === label;
}
