import { Component, createRef, type ReactNode } from "react";

interface SelectedText {
  readonly text: string;
  /** What stands before it in its own text node, to tell it from the same words elsewhere. */
  readonly before: string;
}

/**
 * Keeps text selected when its nodes are replaced, as when a streamed answer becomes a stored one.
 * Only a class can read the selection just before the page changes.
 */
export class SelectionKeeper extends Component<{ readonly children: ReactNode }> {
  private readonly content = createRef<HTMLDivElement>();

  override getSnapshotBeforeUpdate(): SelectedText | null {
    const range = this.selectedRange();
    if (!range) return null;
    const { startContainer, startOffset } = range;
    const before = startContainer.nodeType === Node.TEXT_NODE ? startContainer.textContent : "";
    return { text: range.toString(), before: before?.slice(0, startOffset) ?? "" };
  }

  override componentDidUpdate(
    _props: unknown,
    _state: unknown,
    selected: SelectedText | null,
  ): void {
    const content = this.content.current;
    if (!content || !selected || this.selectedRange()?.toString() === selected.text) return;
    const range = findText(content, selected);
    if (!range) return;
    const selection = content.ownerDocument.getSelection();
    selection?.removeAllRanges();
    selection?.addRange(range);
  }

  private selectedRange(): Range | null {
    const content = this.content.current;
    const selection = content?.ownerDocument.getSelection();
    if (!content || !selection || selection.isCollapsed) return null;
    const range = selection.getRangeAt(0);
    return content.contains(range.commonAncestorContainer) ? range : null;
  }

  override render(): ReactNode {
    return <div ref={this.content}>{this.props.children}</div>;
  }
}

/** The last occurrence, since the newest text is the one that is replaced. */
function findText(content: Element, { text, before }: SelectedText): Range | null {
  const all = content.textContent;
  const context = all.lastIndexOf(before + text);
  const start = context === -1 ? all.lastIndexOf(text) : context + before.length;
  if (start === -1) return null;

  const end = start + text.length;
  const range = content.ownerDocument.createRange();
  const walker = content.ownerDocument.createTreeWalker(content, NodeFilter.SHOW_TEXT);
  let nodeStart = 0;
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const nodeEnd = nodeStart + (node.textContent?.length ?? 0);
    if (nodeStart <= start && start < nodeEnd) range.setStart(node, start - nodeStart);
    if (end <= nodeEnd) {
      range.setEnd(node, end - nodeStart);
      return range;
    }
    nodeStart = nodeEnd;
  }
  return null;
}
