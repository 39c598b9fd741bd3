import type { MarkdownSpan, MarkdownSpans } from "@zanvo/zoda/agentChat";

/** Writes the asterisks of italic text again. They may belong to the names of files: "*-old.log and tmp-*". */
export function withItalicMarks(spans: MarkdownSpans): MarkdownSpans {
  // A link inside of italic text is a span of its own.
  const markBetween = (one?: MarkdownSpan, other?: MarkdownSpan) =>
    isItalic(one) && !isItalic(other) ? "*" : "";
  return spans.map((span, index) => {
    const begin = markBetween(span, spans[index - 1]);
    const end = markBetween(span, spans[index + 1]);
    return begin || end ? { ...span, text: begin + span.text + end } : span;
  });
}

function isItalic(span: MarkdownSpan | undefined): boolean {
  return span?.styles[0] === "italic";
}
