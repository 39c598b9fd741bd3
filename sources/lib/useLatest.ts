import { useInsertionEffect, useRef } from "react";

/** A stable ref to the last committed value, for handlers and timers that outlive a render. */
export function useLatest<Value>(value: Value): { readonly current: Value } {
  const latest = useRef(value);
  // Insertion effects run before all layout effects, those of children included.
  useInsertionEffect(() => {
    latest.current = value;
  });
  return latest;
}
