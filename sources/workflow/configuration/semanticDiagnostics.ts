/** Filters what an extension's own checker says about a configuration before it is shown. */
import { asArray, asRecord } from "@zanvo/zoda/lib/records";
import { isContainer, isNonEmptyText } from "../jsonValues";
import type { ConfigurationDiagnostic } from "./evaluation";
import { propertiesOf } from "./subset";

/** A checker may judge values. It may not ask for more fields or more permissions. */
const FORBIDDEN_CODE =
  /add_field|add_permission|request_permission|grant_permission|extra_permission|new_field|additional_property/i;
const SECRET_MARKERS = ["sk-", '"value"'];

/**
 * Each diagnostic is either dropped or rebuilt from `zoda`, `pointer` and `message` alone, so any
 * other member the checker adds never gets through.
 */
export function sanitizeSemanticDiagnostics(
  schema: unknown,
  diagnostics: unknown,
  secretValues: readonly unknown[] = [],
): ConfigurationDiagnostic[] {
  const names = new Set(propertiesOf(schema).keys());
  // Empty secrets must be filtered out: every string includes the empty string, so one of them
  // would redact every message.
  const secrets = [...SECRET_MARKERS, ...secretValues.filter(isNonEmptyText)];

  return asArray(diagnostics)
    .map(asRecord)
    .filter(({ pointer }) => !isContainer(pointer))
    .flatMap((diagnostic) => {
      const zoda = scalarText(diagnostic.zoda).trim();
      const written = scalarText(diagnostic.pointer);
      // A diagnostic without a pointer, or with a blank one, is taken to concern the whole
      // configuration.
      const pointer = written.trim() === "" ? "/" : written;
      if (zoda === "" || isForbiddenSemanticZoda(zoda) || !isAllowedSemanticPointer(pointer, names))
        return [];

      const message = redactSemanticMessage(diagnostic.message, secrets);
      if (looksLikePermissionClaim(message) || looksLikeFieldAddition(zoda, message)) return [];
      return [message === undefined ? { zoda, pointer } : { zoda, pointer, message }];
    });
}

/** Objects give no text: converting one from outside can throw. */
function scalarText(value: unknown): string {
  // Falsy values, 0 and false among them, also give an empty string.
  return !value || isContainer(value) ? "" : String(value);
}

function isForbiddenSemanticZoda(zoda: string): boolean {
  // Hyphens are folded to underscores first, so "add-field" is caught like "add_field". The match
  // may lie anywhere in the text and in any case.
  return FORBIDDEN_CODE.test(zoda.replaceAll("-", "_"));
}

/**
 * Only the first segment has to name a declared property: with a property `size`, both "/size/0"
 * and "size" pass.
 */
function isAllowedSemanticPointer(pointer: string, names: ReadonlySet<string>): boolean {
  const [name = ""] = pointer.replace(/^\//, "").split("/");
  return pointer === "/" || names.has(name);
}

/**
 * One hit replaces the whole message, not just the secret part. A message that is not text is
 * dropped, but its diagnostic stays.
 */
function redactSemanticMessage(message: unknown, secrets: readonly string[]): string | undefined {
  if (!isNonEmptyText(message)) return undefined;
  return secrets.some((secret) => message.includes(secret)) ? "[redacted]" : message;
}

function looksLikePermissionClaim(message = ""): boolean {
  return /permission|capability/i.test(message);
}

function looksLikeFieldAddition(zoda: string, message = ""): boolean {
  return /unknown_field/i.test(zoda) || /additional field/i.test(message);
}
