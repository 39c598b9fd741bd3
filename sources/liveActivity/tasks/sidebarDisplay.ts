import { createContext, useContext } from "react";

/** An enclosing sidebar provides true while it shows icons only. */
export const SharedSidebarDisplayContext = createContext(false);

export function useSharedSidebarIconsOnly(): boolean {
  return useContext(SharedSidebarDisplayContext);
}
