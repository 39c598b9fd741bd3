/** The scheme of links that open this client. Note that `URL.protocol` adds a trailing ":". */
export const ZANVO_ZODA_SCHEME = "zanvocode";

/**
 * Any web page can open a link, and the phone takes minutes to parse a very long one. Ours are
 * short.
 */
export const MAX_LINK_LENGTH = 8192;

/** Returns null unless the string is a link to this client. */
export function parseAppLink(text: string): URL | null {
  if (text.length > MAX_LINK_LENGTH || !URL.canParse(text)) return null;
  const url = new URL(text);
  return url.protocol === `${ZANVO_ZODA_SCHEME}:` ? url : null;
}
