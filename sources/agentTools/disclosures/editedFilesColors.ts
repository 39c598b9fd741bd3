/*
 * Fills the palette of the edited-files card from the app theme, with any color that the host
 * gives taking precedence.
 */
import type { AgentUiColors } from "@zanvo/zoda/agentChat/runtime/agentUiTheme";

/**
 * Complete on purpose: the components read each color without a fallback of their own.
 */
export type AgentEditedFilesColors = Readonly<
  Record<
    | "cardBackground"
    | "headerBorder"
    | "listBackground"
    | "rowPressedBackground"
    | "reviewBackground"
    | "reviewBorder"
    | "showMoreBackground"
    | "showMoreBorder"
    | "snippetBackground"
    | "title"
    | "text"
    | "textSecondary"
    | "added"
    | "removed",
    string
  >
>;

/**
 * Only a missing or null color falls back to the theme; an empty string would be kept. Without
 * host colors, card, list and "show more" line share one background, and added and removed counts
 * take the accent and danger colors.
 */
export function editedFilesColors(
  theme: AgentUiColors,
  given: Partial<AgentEditedFilesColors> = {},
): AgentEditedFilesColors {
  return {
    cardBackground: given.cardBackground ?? theme.surfaceHighest,
    headerBorder: given.headerBorder ?? theme.border,
    listBackground: given.listBackground ?? theme.surfaceHighest,
    rowPressedBackground: given.rowPressedBackground ?? theme.surfacePressed,
    reviewBackground: given.reviewBackground ?? theme.surfacePressed,
    reviewBorder: given.reviewBorder ?? theme.border,
    showMoreBackground: given.showMoreBackground ?? theme.surfaceHighest,
    showMoreBorder: given.showMoreBorder ?? theme.border,
    snippetBackground: given.snippetBackground ?? theme.surface,
    title: given.title ?? theme.text,
    text: given.text ?? theme.text,
    textSecondary: given.textSecondary ?? theme.textSecondary,
    added: given.added ?? theme.accent,
    removed: given.removed ?? theme.danger,
  };
}
