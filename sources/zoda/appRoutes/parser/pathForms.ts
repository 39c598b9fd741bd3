/** The notation of the route grammar. */

import type { CanonicalRoute } from "../canonicalRoute";

/**
 * A path form such as "/machines/:/:". A ":" stands for one non-empty segment, and the segments are
 * passed, still encoded, to `read`. The first form that matches decides, also when it reads null.
 */
export interface PathForm {
  match(path: string): string[] | null;
  read(...segments: string[]): CanonicalRoute | null;
}

/** The pattern is a regular expression apart from ":". Segments of a missing optional group are "". */
export function form(pattern: string, read: PathForm["read"]): PathForm {
  const expression = new RegExp(`^(?:${pattern.replaceAll("/:", "/([^/]+)")})$`, "s");
  return {
    match: (path) =>
      expression
        .exec(path)
        ?.slice(1)
        .map((segment) => segment ?? "") ?? null,
    read,
  };
}

/** A form without variable segments. */
export function fixed(pattern: string, route: CanonicalRoute): PathForm {
  return form(pattern, () => ({ ...route }));
}

/** A pattern group that captures one member of a list. */
export function anyOf(members: readonly string[]): string {
  return `(${members.join("|")})`;
}

/** Types a captured segment as a member of its list; undefined when it is none. */
export function member<Member extends string>(
  members: readonly Member[],
  segment: string,
): Member | undefined {
  return members.find((candidate) => candidate === segment);
}

export function readFirstMatch(forms: readonly PathForm[], path: string): CanonicalRoute | null {
  for (const { match, read } of forms) {
    const segments = match(path);
    if (segments) return read(...segments);
  }
  return null;
}
