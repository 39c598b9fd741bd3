/** The scheme of every link that opens this client. A parsed link's `protocol` has a ":" behind it. */
export const ZANVO_ZODA_SCHEME = "zanvocode";

/** Any web page can open a link, and the phone reads a very long one for minutes. Ours are short. */
export const MAX_LINK_LENGTH = 8192;

/** Null for a text that is no link of this client. */
export function parseAppLink(text: string): URL | null {
  if (text.length > MAX_LINK_LENGTH || !URL.canParse(text)) return null;
  const url = new URL(text);
  return url.protocol === `${ZANVO_ZODA_SCHEME}:` ? url : null;
}
