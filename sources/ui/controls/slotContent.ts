import { isValidElement, type ReactNode } from "react";

/**
 * Whether a slot has something to draw. Zero counts; an empty text does not, and neither does a plain record,
 * which React would refuse with the whole screen.
 */
export function hasContent(node: unknown): boolean {
  if (typeof node === "object") return isValidElement(node) || Array.isArray(node);
  return (typeof node === "string" && node !== "") || typeof node === "number";
}

/** Words and numbers need a text element around them; elements are drawn as they are. */
export function isTextContent(node: ReactNode): node is string | number {
  return typeof node === "string" || typeof node === "number";
}
