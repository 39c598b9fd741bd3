export const DEFAULT_AGENT_FILE_PREVIEW_LINES = 12;
export const DEFAULT_AGENT_FILE_COLLAPSE_AFTER_LINES = 16;

export interface AgentFilePreviewOptions {
  readonly previewLines?: number;
  /** A text of more lines than this is long. */
  readonly collapseAfterLines?: number;
}

export interface AgentFilePreview {
  /** The preview, or the whole text. */
  readonly text: string;
  readonly totalLines: number;
  readonly isLong: boolean;
  readonly hiddenLineCount: number;
}

/** Cuts a long text to its first lines. A final line feed counts as one more, empty, line. */
export function createAgentFilePreview(
  content: string,
  showAll: boolean,
  options: AgentFilePreviewOptions = {},
): AgentFilePreview {
  const previewLines = options.previewLines ?? DEFAULT_AGENT_FILE_PREVIEW_LINES;
  const lines = content.split("\n");
  const totalLines = lines.length;
  const isLong =
    totalLines > (options.collapseAfterLines ?? DEFAULT_AGENT_FILE_COLLAPSE_AFTER_LINES);
  if (!isLong || showAll) return { text: content, totalLines, isLong, hiddenLineCount: 0 };
  const text = lines.slice(0, previewLines).join("\n");
  return { text, totalLines, isLong, hiddenLineCount: Math.max(0, totalLines - previewLines) };
}
