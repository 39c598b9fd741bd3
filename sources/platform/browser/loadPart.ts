import { readStoredText, writeStoredText } from "../webStorage";
import { pageWindow } from "./page";

/**
 * Loads a part of the client that is a file of its own. A deployment replaces these files under an
 * open page, which then has to reload. It does so once for each part, and never while its server is
 * away: the browser's error page would take the client's place.
 */
export async function loadPart<Part>(name: string, load: () => Promise<Part>): Promise<Part> {
  const mark = `zanvo.reloaded-for.${name}`;
  try {
    const part = await load();
    writeStoredText("session", mark, null);
    return part;
  } catch (cause) {
    const isFirstFailure = readStoredText("session", mark) === null;
    if (isFirstFailure && (await isPageServed())) {
      writeStoredText("session", mark, "1");
      // Without a stored mark, the page could reload for ever.
      if (readStoredText("session", mark)) pageWindow()?.location.reload();
    }
    throw new Error(
      "Zanvo could not load all of its files. Check your connection and reload the page.",
      { cause },
    );
  }
}

async function isPageServed(): Promise<boolean> {
  try {
    return (await fetch("/", { cache: "no-store" })).ok;
  } catch {
    return false;
  }
}
