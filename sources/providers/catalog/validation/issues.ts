/** Catalog validation collects every issue it finds and throws them together. */
import type { UnknownRecord } from "@zanvo/zoda/lib/records";

export interface ProviderCatalogIssue {
  readonly zoda: string;
  /** Such as "providers[2].authMethods[0].transports[1]". */
  readonly path: string;
  /** A sentence fragment that reads after the path. */
  readonly message: string;
}

export class ProviderCatalogValidationError extends Error {
  override readonly name = "ProviderCatalogValidationError";

  constructor(readonly issues: readonly ProviderCatalogIssue[]) {
    super(issues.map(({ path, message }) => `${path}: ${message}`).join("; "));
  }
}

export function throwIfAnyIssue(issues: readonly ProviderCatalogIssue[]): void {
  if (issues.length > 0) throw new ProviderCatalogValidationError(issues);
}

export function singleIssueError(
  zoda: string,
  path: string,
  message: string,
): ProviderCatalogValidationError {
  return new ProviderCatalogValidationError([{ zoda, path, message }]);
}

/** Records an issue unless `valid`. `member` is relative to the checked path. */
export type Check = (valid: boolean, zoda: string, member: string, message: string) => void;

export function checksAt(path: string, issues: ProviderCatalogIssue[]): Check {
  return (valid, zoda, member, message) => {
    if (!valid) issues.push({ zoda, path: path + member, message });
  };
}

/** Lists count too: they pass this test and then fail on each member they lack. */
export function hasMembers(value: unknown): value is UnknownRecord {
  return typeof value === "object" && value !== null;
}

/** An entry that is no object has no members, so every required one is reported. */
export function membersOf(value: unknown): UnknownRecord {
  return hasMembers(value) ? value : {};
}

/** `String` throws for a parsed object with a member named "toString". */
export function shown(value: unknown): string {
  return hasMembers(value) ? "[object]" : String(value);
}

export function isNonEmptyList(value: unknown): value is readonly unknown[] {
  return Array.isArray(value) && value.length > 0;
}

export function isOptionalString(value: unknown): boolean {
  return value === undefined || typeof value === "string";
}
