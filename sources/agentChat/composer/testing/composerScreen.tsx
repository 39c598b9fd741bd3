/** Renders the composer in a page that has no layout of its own. */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { type ReactElement, useState } from "react";
import { onTestFinished, vi } from "vitest";
import { AgentInput, NativeAutocompleteHost } from "../agentInput";
import type { AgentInputProps } from "../composerTypes";

export { press } from "@zanvo/zoda/testing/press";

/**
 * One function for all renders, so a rerender does not hand the host a new `isCurrentOwner`.
 */
export const always = (): boolean => true;

/** Hosts and viewports fill a 400 by 800 window; every other view stands at its bottom. */
export function measureViews(): void {
  // Replaced on the prototype, so that elements created later are covered as well.
  const measure = vi.spyOn(Element.prototype, "getBoundingClientRect");
  measure.mockImplementation(function (this: Element) {
    const fills = /-(host|viewport)$/.test(this.getAttribute("data-testid") ?? "");
    return DOMRect.fromRect({
      x: 0,
      width: 400,
      ...(fills ? { y: 0, height: 800 } : { y: 700, height: 40 }),
    });
  });
  // Tied to the running test, so `measureViews` has to be called from inside one.
  onTestFinished(() => measure.mockRestore());
}

/**
 * Plays the host that owns the text. `value` only seeds the state, so a rerender with another
 * `value` leaves the text alone. The props come last and can replace `setValue`.
 */
function HeldComposer({ value: initial = "", ...props }: Partial<AgentInputProps>): ReactElement {
  const [value, setValue] = useState(initial);
  return (
    <NativeAutocompleteHost ownerKey="test" active isCurrentOwner={always} keyboardTop={null}>
      <AgentInput value={value} onChangeText={setValue} onSend={() => {}} {...props} />
    </NativeAutocompleteHost>
  );
}

/**
 * The returned function lays `next` over the first props, not over those of the previous rerender:
 * a prop that should stay changed has to be passed again.
 */
export function renderComposer(props: Partial<AgentInputProps> = {}) {
  measureViews();
  const { rerender } = render(<HeldComposer {...props} />);
  return (next: Partial<AgentInputProps>) => rerender(<HeldComposer {...props} {...next} />);
}

export const messageInput = () =>
  screen.getByRole<HTMLTextAreaElement>("textbox", { name: "Message" });

export async function typeMessage(value: string): Promise<void> {
  await act(async () => void fireEvent.change(messageInput(), { target: { value } }));
}

/** True when the composer kept the key from the input. */
export async function pressKey(key: string, modifiers: KeyboardEventInit = {}): Promise<boolean> {
  // `fireEvent` returns false when a handler prevented the default, hence the negation.
  return act(async () => !fireEvent.keyDown(messageInput(), { key, ...modifiers }));
}
