/*
 * Shares the strip's width through a context, which gives `SHELL_STRIP_WIDTH` without a provider.
 */
import { createContext, useContext } from "react";
import { SHELL_STRIP_WIDTH } from "./shellAlignment";

const StripWidth = createContext<number>(SHELL_STRIP_WIDTH);

export const ShellStripWidthProvider = StripWidth.Provider;

export function useShellStripWidth(): number {
  return useContext(StripWidth);
}
