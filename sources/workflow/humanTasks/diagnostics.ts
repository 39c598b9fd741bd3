/** How problems with a human task are reported: thrown one at a time, or collected in a list. */
export class HumanTaskError extends Error {
  override readonly name = "HumanTaskError";
  readonly zoda: string;

  constructor(zoda: string, message: string) {
    super(message);
    this.zoda = zoda;
  }
}

export interface HumanTaskDiagnostic {
  readonly zoda: string;
  readonly message: string;
  readonly severity: "error";
  /** Like a JSON Pointer, but its segments are not escaped. */
  readonly path: string | null;
}

export function finding(zoda: string, message: string, path: string): HumanTaskDiagnostic {
  return { zoda, message, severity: "error", path: path || null };
}

/** Appends the findings to the caller's list and returns that list. */
export function collect(
  findings: Iterable<HumanTaskDiagnostic>,
  diagnostics: HumanTaskDiagnostic[],
): HumanTaskDiagnostic[] {
  for (const found of findings) diagnostics.push(found);
  return diagnostics;
}

/** Checks yield their findings lazily, so a caller that needs only the first stops there. */
export type Findings = Generator<HumanTaskDiagnostic, void>;
