/** Readers that catalog items and installed items share. */
import {
  asArray,
  firstString,
  isFilledText,
  recordOrNull,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import type { ExtensionComponent } from "./manifestTypes";

/** The text, untrimmed, unless it is blank. */
export function nonBlank(value: unknown): string | undefined {
  return isFilledText(value) ? value : undefined;
}

/** The strings of a list. A lone string is not a list: `includes` would match its substrings. */
export function textsOf(value: unknown): string[] | undefined {
  return Array.isArray(value) ? value.filter((item) => typeof item === "string") : undefined;
}

export function readComponent(
  component: UnknownRecord,
  id: unknown,
  entryCommand: string | undefined,
): ExtensionComponent {
  const args = asArray(component.args);
  return {
    id: firstString(id),
    cell: firstString(component.cell),
    scope: firstString(component.scope),
    entry: entryCommand ? { command: entryCommand, ...(args.length > 0 && { args }) } : undefined,
    command: firstString(component.command),
    args: component.args,
    requires: component.requires,
    provides: component.capabilities,
    placement: recordOrNull(component.placement) ?? undefined,
  };
}
