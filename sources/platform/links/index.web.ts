/**
 * A browser hands no links of our own scheme to a page. The page that runs as the phone takes them
 * from its address, as `#link=<the link, URI-encoded>`, at the start and on every later change.
 */
function linkInAddress(): string | null {
  const match = /^#link=(.+)$/.exec(globalThis.location?.hash ?? "");
  return match?.[1] ? decodeURIComponent(match[1]) : null;
}

export async function initialLink(): Promise<string | null> {
  return linkInAddress();
}

export function launchLink(): string | null {
  return linkInAddress();
}

export function onLink(listener: (link: string) => void): () => void {
  const hear = (): void => {
    const link = linkInAddress();
    if (link) listener(link);
  };
  globalThis.addEventListener("hashchange", hear);
  return () => globalThis.removeEventListener("hashchange", hear);
}

export async function openExternalLink(link: string): Promise<void> {
  globalThis.open(link, "_blank", "noopener,noreferrer");
}

export async function openAppSettings(): Promise<void> {}
