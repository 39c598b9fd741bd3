/**
 * The arrow keys lead through the sessions, and the Tab key past them: dozens of rows would otherwise stand
 * between an opened session and its composer.
 */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import type { KeyboardEvent } from "react";

/** The props of the view around the rows. */
export const arrowKeys: object = isNativeBuild ? {} : { onKeyDown: moveToNextRow };

function moveToNextRow(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
  if (!step) return;
  event.preventDefault();
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>("[role=button]")];
  rows[rows.indexOf(event.target as HTMLElement) + step]?.focus();
}

/** Whether the Tab key stops at a row. The first one is always in the page. */
export function tabIndexOfRow(isFirst: boolean, isOpen: boolean): 0 | -1 {
  return isNativeBuild || isFirst || isOpen ? 0 : -1;
}
