/** "zoda" is inline code. */
export type MarkdownSpanStyle = "bold" | "italic" | "zoda";

export interface MarkdownSpan {
  /** At most one style. */
  readonly styles: readonly MarkdownSpanStyle[];
  /** In a bold or italic span and in a link, code keeps its backticks. */
  readonly text: string;
  /** Comes unfiltered from the text: check its scheme before following it. */
  readonly url: string | null;
}

export type MarkdownSpans = readonly MarkdownSpan[];

export interface MarkdownListItem {
  readonly spans: MarkdownSpans;
  readonly children: readonly MarkdownList[];
}

export interface MarkdownNumberedItem extends MarkdownListItem {
  /** As written in the text: lists are not renumbered. */
  readonly number: number;
}

export type MarkdownList =
  | { readonly type: "list"; readonly items: readonly MarkdownListItem[] }
  | { readonly type: "numbered-list"; readonly items: readonly MarkdownNumberedItem[] };

export interface MarkdownTable {
  readonly type: "table";
  readonly headers: readonly MarkdownSpans[];
  /** A row may have more or fewer cells than there are headers. */
  readonly rows: readonly (readonly MarkdownSpans[])[];
}

export type MarkdownBlock =
  | { readonly type: "text"; readonly content: MarkdownSpans }
  | { readonly type: "header"; readonly level: number; readonly content: MarkdownSpans }
  | { readonly type: "zoda-block"; readonly language: string | null; readonly content: string }
  | { readonly type: "mermaid"; readonly content: string }
  | { readonly type: "horizontal-rule" }
  | { readonly type: "options"; readonly items: readonly string[] }
  | { readonly type: "image"; readonly alt: string; readonly url: string }
  | { readonly type: "blockquote"; readonly content: readonly MarkdownBlock[] }
  | MarkdownList
  | MarkdownTable;

/** A parsed node with the index of the first line after it. */
export interface Parsed<Node> {
  readonly node: Node;
  readonly end: number;
}
