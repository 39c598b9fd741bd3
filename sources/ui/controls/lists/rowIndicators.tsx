import { isRecord } from "@zanvo/zoda/lib/records";
import { type ComponentType, createContext, isValidElement, type ReactNode } from "react";

/** The entity that a row represents, passed instead of a ready-made mark. */
export type RowIndicatorValue =
  | { readonly project: { readonly id: string; readonly title: string } }
  | { readonly session: object }
  | { readonly machine: RowMachine };

export interface RowMachine {
  readonly kind: "laptop" | "desktop" | "server" | "phone";
  readonly offline: boolean;
  readonly status: string;
}

export function isRowIndicator(value: unknown): value is RowIndicatorValue {
  if (!isRecord(value) || isValidElement(value)) return false;
  return "project" in value || "session" in value || "machine" in value;
}

export interface RowIndicatorMarks {
  readonly Leading: ComponentType<{ readonly value: RowIndicatorValue; readonly tight?: boolean }>;
  /** Must also render its children, which are the row's own trailing content. */
  readonly Trailing: ComponentType<{
    readonly value: RowIndicatorValue;
    readonly children?: ReactNode;
  }>;
}

/**
 * Supplies the project, session and machine marks to rows; the feature code provides it. Without a
 * provider, a row shows only its own trailing content.
 */
export const RowIndicatorContext = createContext<RowIndicatorMarks>({
  Leading: () => null,
  Trailing: ({ children }) => children,
});
