/** Tells whether a plan can be formatted without hiding anything that its approval covers. */
import type { MarkdownBlock, MarkdownSpans } from "@zanvo/zoda/agentChat";
import { parseMarkdown } from "@zanvo/zoda/agentChat/markdown/parseMarkdown";
import { withItalicMarks } from "../markdown/italicMarks";

/** A longer name of a code block's language could be cut off. */
const LANGUAGE = /^[\w+#-]{1,20}$/;
/** Bullets, and pairs around bold text. Any other asterisk may belong to a path, as in "**\/cache**". */
const HARMLESS_ASTERISKS =
  /^[ \t>]*\*(?=[ \t]+\S)|(?<![!-')-~])(\*{2,3})(?=[^\s/])([^*\n]*\S)\1(?![\w*])/gm;
/** What formatting draws instead of writing it. */
const DRAWN = /[\s\p{Pd}•#>|:=+]/gu;

/** As bullets, both look the same. In a list of files, they can stand for added and removed ones. */
const SIGNS = [/^[ \t>]*\+[ \t]/gm, /^[ \t>]*-[ \t]/gm];

/** Compares the plan with the text that is left of it once it is formatted. */
export function hidesText(plan: string): boolean {
  const shown = parseMarkdown(plan).map(shownText).join("\n");
  const isDrawn = (sign: RegExp) => countOf(sign, plan) > countOf(sign, shown);
  return essenceOf(plan) !== essenceOf(shown) || SIGNS.every(isDrawn);
}

function countOf(pattern: RegExp, text: string): number {
  return text.match(pattern)?.length ?? 0;
}

function essenceOf(text: string): string {
  return text.replaceAll("`", "").replace(HARMLESS_ASTERISKS, "$2").replace(DRAWN, "");
}

function shownText(block: MarkdownBlock): string {
  switch (block.type) {
    case "text":
    case "header":
      return spansText(block.content);
    case "zoda-block":
      return `${LANGUAGE.test(block.language ?? "") ? block.language : ""}\n${block.content}`;
    case "mermaid":
      return `mermaid\n${block.content}`;
    case "image":
      return block.url;
    case "blockquote":
      return block.content.map(shownText).join("\n");
    case "table":
      return [block.headers, ...block.rows].flat().map(spansText).join("\n");
    case "list":
    case "numbered-list":
      return block.items
        .map((item) => {
          const number = "number" in item ? `${item.number}. ` : "";
          return [number + spansText(item.spans), ...item.children.map(shownText)].join("\n");
        })
        .join("\n");
    default:
      return "";
  }
}

function spansText(spans: MarkdownSpans): string {
  return withItalicMarks(spans)
    .map(({ text }) => text)
    .join("");
}
