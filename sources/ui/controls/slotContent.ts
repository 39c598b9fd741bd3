import { isValidElement, type ReactNode } from "react";

/**
 * Whether a slot has something to render. Zero counts. An empty string does not, nor does a plain
 * object, on which React would throw.
 */
export function hasContent(node: unknown): boolean {
  if (typeof node === "object") return isValidElement(node) || Array.isArray(node);
  return (typeof node === "string" && node !== "") || typeof node === "number";
}

/** Strings and numbers need a `Text` element around them; elements render as they are. */
export function isTextContent(node: ReactNode): node is string | number {
  return typeof node === "string" || typeof node === "number";
}
