/** A fake native view tree that records what the app has on screen. */
import type { Realm } from "./realm";

type Props = Readonly<Record<string, unknown>>;

interface View {
  readonly name: string;
  readonly props: Props;
  /** Passed back to React with every event of the view. */
  readonly handle: object;
  readonly children: readonly View[];
}

type DispatchEvent = (handle: object, event: string, payload: object) => void;

export interface NativeViews {
  /** The parts of React Native's UI manager that these tests need. */
  readonly manager: object;
  /** Every text on the screen, in order. */
  texts(): string[];
  hasView(testId: string): boolean;
  /** Throws if there is no such button yet. Resolves when the app has rendered the result. */
  press(label: string | RegExp): Promise<void>;
  /** Like `press`, for the text field with this label. */
  fill(label: string, text: string): Promise<void>;
}

const INSETS = {
  insets: { top: 24, bottom: 16, left: 0, right: 0 },
  frame: { x: 0, y: 0, width: 390, height: 844 },
};

/** Reanimated uses this key to distinguish native objects from JavaScript ones. */
const nativeMark = { REANIMATED_MAGIC_KEY: true };

type ReceivePlace = (...place: number[]) => void;

/** There is no layout here: every view reports that it fills the screen. */
export const measurements = {
  measure: (_view: View, receive: ReceivePlace) => receive(0, 0, 390, 844, 0, 0),
  measureInWindow: (_view: View, receive: ReceivePlace) => receive(0, 0, 390, 844),
};

const EVENT_PRIORITY = { default: 16, discrete: 1 };
const TEXT_CONTAINERS = ["RCTText", "RCTSelectableText", "RCTVirtualText", "AndroidTextInput"];

export function createNativeViews(
  { object }: Realm,
  onFailure: (message: string) => void,
): NativeViews {
  const screens = new Map<number, readonly View[]>();
  let dispatch: DispatchEvent = () => undefined;
  let eventPriority = EVENT_PRIORITY.default;
  const awaitingCommit: (() => void)[] = [];

  /** React renders the updates of a discrete event before any others, so the next commit holds them. */
  function dispatchUserEvent(view: View, event: string, payload: object): Promise<void> {
    const committed = new Promise<void>((resolve) => awaitingCommit.push(resolve));
    eventPriority = EVENT_PRIORITY.discrete;
    dispatch(view.handle, event, payload);
    eventPriority = EVENT_PRIORITY.default;
    return committed;
  }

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
      // The app renders nothing until it has received the safe area insets.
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
      // A release build does not complain about this: Android silently drops the text.
      if (child.name === "RCTRawText" && !TEXT_CONTAINERS.includes(parent.name))
        onFailure(`The text "${child.props.text}" is outside a <Text>.`);
      (parent.children as View[]).push(child);
      return parent;
    },
    appendChildToSet: (set: View[], child: View) => void set.push(child),
    completeRoot(root: number, children: View[]) {
      screens.set(root, children);
      for (const resolve of awaitingCommit.splice(0)) resolve();
    },
    registerEventHandler(handler: DispatchEvent) {
      dispatch = (handle, event, payload) => handler(handle, event, object(payload));
    },
    ...measurements,
    unstable_DefaultEventPriority: EVENT_PRIORITY.default,
    unstable_DiscreteEventPriority: EVENT_PRIORITY.discrete,
    unstable_getCurrentEventPriority: () => eventPriority,
  };

  return {
    manager,
    texts: () => [...screens.values()].flat().flatMap(textsOf),
    hasView: (testId) => views().some(({ props }) => props.testID === testId),
    press(label) {
      const view = views().find((found) => isButton(found) && isCalled(found, label));
      if (!view) throw new Error(`Nothing called "${label}" can be pressed.`);
      return dispatchUserEvent(view, "topClick", {});
    },
    fill(label, text) {
      const field = views().find(
        (view) => view.name === "AndroidTextInput" && isCalled(view, label),
      );
      if (!field) throw new Error(`No field is called "${label}".`);
      return dispatchUserEvent(field, "topChange", { text, eventCount: 1 });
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

function isCalled(view: View, label: string | RegExp): boolean {
  return [String(view.props.accessibilityLabel ?? ""), textsOf(view).join("")].some((name) =>
    typeof label === "string" ? name === label : label.test(name),
  );
}
