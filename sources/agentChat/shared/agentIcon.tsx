import { StrokeGlyph } from "@zanvo/zoda/ui/icons/strokeIcons";
import type { ReactElement } from "react";
import { useAgentUiTheme } from "../runtime/agentUiTheme";

const GLYPH_BY_ROLE = {
  close: "x",
  search: "search",
  clear: "circle-x",
  bookmarkOutline: "bookmark",
} as const;

export type AgentIconRole = keyof typeof GLYPH_BY_ROLE;

export interface AgentIconProps {
  readonly name: AgentIconRole;
  readonly size?: number;
  /** Defaults to the theme's secondary text colour. */
  readonly color?: string;
}

/** A decorative icon chosen by its role; the control around it carries the label. */
export function AgentIcon({ name, size = 16, color }: AgentIconProps): ReactElement {
  const { colors } = useAgentUiTheme();
  return (
    <StrokeGlyph
      name={GLYPH_BY_ROLE[name]}
      size={size}
      color={color ?? colors.textSecondary}
      accessible={false}
    />
  );
}
