/**
 * Lets the Tab key stop at one row's action only, or dozens of them would stand between the session list
 * and the composer. The arrow keys lead from row to row.
 */
import { createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { type KeyboardEvent, type RefObject, useEffect } from "react";
import type { View } from "react-native";

export class ActionStops {
  /** The `seq` of the row whose action takes the focus: the newest, until the user moves on. */
  readonly current = createStore(0);
  private readonly buttons = new Map<number, View>();

  add(seq: number, button: View): () => void {
    this.buttons.set(seq, button);
    if (seq > this.current.getSnapshot()) this.current.set(seq);
    return () => {
      this.buttons.delete(seq);
      if (this.current.getSnapshot() === seq) this.current.set(Math.max(0, ...this.buttons.keys()));
    };
  }

  /** Takes the arrow keys that are pressed on the row's action. */
  handleKey(event: KeyboardEvent, seq: number): void {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const rows = [...this.buttons.keys()].sort((one, other) => one - other);
    const next = rows[rows.indexOf(seq) + step];
    if (next === undefined) return;
    this.current.set(next);
    this.buttons.get(next)?.focus();
  }
}

/** True for the button that the Tab key reaches. */
export function useActionStop(
  stops: ActionStops,
  seq: number,
  button: RefObject<View | null>,
): boolean {
  useEffect(
    () => (button.current ? stops.add(seq, button.current) : undefined),
    [stops, seq, button],
  );
  return useStore(stops.current) === seq;
}
