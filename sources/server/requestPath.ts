import { pathSegment } from "@zanvo/zoda/lib/urlPath";

/** Template tag for request paths: every inserted value becomes one encoded segment. */
export const requestPath = pathTemplate((value) => pathSegment(String(value)));

export type PathTemplate = (
  texts: TemplateStringsArray,
  ...values: readonly (string | number)[]
) => string;

export function pathTemplate(encode: (value: string | number) => string): PathTemplate {
  return (texts, ...values) => String.raw({ raw: texts }, ...values.map(encode));
}

/**
 * Builds a query string with its leading "?". Parameters that are empty, 0 or nullish are omitted.
 */
export function requestQuery(
  parameters: Readonly<Record<string, string | number | null | undefined>>,
): string {
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(parameters)) {
    if (value) query.set(name, String(value));
  }
  const text = query.toString();
  return text ? `?${text}` : "";
}
