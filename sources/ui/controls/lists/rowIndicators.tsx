import { isRecord } from "@zanvo/zoda/lib/records";
import { type ComponentType, createContext, isValidElement, type ReactNode } from "react";

/** What a row stands for, in place of a mark that its caller draws. */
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
  /** Draws the row's own trailing content too. */
  readonly Trailing: ComponentType<{
    readonly value: RowIndicatorValue;
    readonly children?: ReactNode;
  }>;
}

/**
 * How the marks of projects, sessions and machines reach the rows. Whoever knows them provides them around
 * the screens; without them a row keeps only its own trailing content.
 */
export const RowIndicatorContext = createContext<RowIndicatorMarks>({
  Leading: () => null,
  Trailing: ({ children }) => children,
});
