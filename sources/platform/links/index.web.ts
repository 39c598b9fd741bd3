/**
 * A browser does not deliver custom-scheme links to a page. When the page runs as the phone, it
 * reads them from its URL instead, as `#link=<URI-encoded link>`, at start-up and on every hash
 * change.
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
  const handleHashChange = (): void => {
    const link = linkInAddress();
    if (link) listener(link);
  };
  globalThis.addEventListener("hashchange", handleHashChange);
  return () => globalThis.removeEventListener("hashchange", handleHashChange);
}

export async function openExternalLink(link: string): Promise<void> {
  globalThis.open(link, "_blank", "noopener,noreferrer");
}

export async function openAppSettings(): Promise<void> {}
