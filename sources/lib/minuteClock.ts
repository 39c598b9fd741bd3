import { useSyncExternalStore } from "react";
import { createStore } from "./store";

const MINUTE_MS = 60_000;
/** A timer of a minute would stand still while the computer sleeps, and leave old ages behind. */
const CHECK_MS = 5000;

const clock = createStore(Date.now());
let subscribers = 0;
let timer: ReturnType<typeof setInterval> | undefined;

/** The timer runs only while an age is on screen. */
function subscribe(listener: () => void): () => void {
  const unsubscribe = clock.subscribe(listener);
  subscribers += 1;
  if (subscribers === 1) {
    clock.set(Date.now());
    timer = setInterval(check, CHECK_MS);
  }
  return () => {
    unsubscribe();
    subscribers -= 1;
    if (subscribers === 0) clearInterval(timer);
  };
}

function check(): void {
  const now = Date.now();
  if (Math.abs(now - clock.getSnapshot()) >= MINUTE_MS) clock.set(now);
}

/** The time by which all ages on screen are told. It moves on once a minute. */
export function useMinuteClock(): number {
  return useSyncExternalStore(subscribe, clock.getSnapshot, clock.getSnapshot);
}
