/** Links with a label, and bare web addresses. */

export interface Link {
  readonly label: string;
  readonly url: string;
  /** The position after it. */
  readonly end: number;
}

/** The label can hold brackets, and the address parentheses. Their number is limited to keep the search short. */
const LABEL = "[^[\\]]*(?:\\[[^[\\]]*\\][^[\\]]*){0,20}";
const TARGET = "[^()]*(?:\\([^()]*\\)[^()]*){0,20}";
const LINK = new RegExp(`\\[(${LABEL})\\]\\((${TARGET})\\)`, "y");
const TITLE = / (?:"[^"]*"|'[^']*')$/;

/** Quotation marks and the punctuation of Chinese and Japanese belong to the text around an address. */
const PLAIN = "[^\\s<>*\"'`\\\\()[\\]{}\u2010-\u205E\u00AB\u00BB\u3000-\u303F\uFF00-\uFF65]*";
const ADDRESS = new RegExp(
  `https?://${PLAIN}(?:(?:'(?=\\w)|[([{]${PLAIN}[)\\]}]?)${PLAIN}){0,20}`,
  "y",
);
const SCHEME_ONLY = /^https?:\/\/$/;
const TRAILING_PUNCTUATION = ",.;:!?_~";

/** Reads the link with a label at this position. */
export function readLink(text: string, start: number): Link | null {
  LINK.lastIndex = start;
  const [, label, target] = LINK.exec(text) ?? [];
  const url = target?.replace(TITLE, "").trim();
  if (!label || !url || isCode(url, text.charAt(start - 1))) return null;
  return { label, url: url.replace(/^<(.*)>$/, "$1"), end: LINK.lastIndex };
}

/**
 * "handlers[type](event, context)" and "list[0](x)" are code, but a file's path can hold blanks, and the
 * number of a source can stand right behind a word: "so[1](https://…)".
 */
function isCode(url: string, before: string): boolean {
  const isCall = /[a-z\d]/i.test(before) && !/[/.#:]/.test(url);
  return isCall || (/\s/.test(url) && !/^(?:<.*>$|[^\s,]*[\\/])/.test(url));
}

/** Reads the bare address at this position. */
export function readAddress(text: string, start: number): Link | null {
  ADDRESS.lastIndex = start;
  ADDRESS.test(text);
  let end = ADDRESS.lastIndex;
  while (TRAILING_PUNCTUATION.includes(text.charAt(end - 1))) end -= 1;
  const url = text.slice(start, end);
  return SCHEME_ONLY.test(url) ? null : { label: url, url, end };
}
