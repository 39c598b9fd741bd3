/*
 * A chain of timers leads to one state update, which renders the component again once the time has
 * come.
 */
import { useEffect, useState } from "react";
import { LONGEST_DELAY_MS } from "./time";

/** Whether the time has passed; renders again at the moment it does. */
export function useExpired(expiresAt: number | undefined): boolean {
  const [passed, setPassed] = useState<number | null>(null);
  useEffect(() => {
    if (expiresAt === undefined) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const check = (): void => {
      const remaining = expiresAt - Date.now();
      if (remaining > 0) timer = setTimeout(check, Math.min(remaining, LONGEST_DELAY_MS));
      else setPassed(expiresAt);
    };
    check();
    return () => clearTimeout(timer);
  }, [expiresAt]);
  // Comparing the stored time with the current one keeps an earlier expiry from counting for a
  // later `expiresAt`.
  return expiresAt !== undefined && (passed === expiresAt || expiresAt <= Date.now());
}
