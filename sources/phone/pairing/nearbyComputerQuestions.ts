/**
 * What the user confirms before the phone joins a computer found on Wi-Fi. Anyone on the network can
 * offer a pairing under any name, approve it, and so sign the phone in to their own account.
 */
import { collapseWhitespace, cutText } from "@zanvo/zoda/lib/text";
import { ask } from "@zanvo/zoda/platform/alerts";

const MAX_NAME_LENGTH = 80;

export function confirmNearbyComputer(label = ""): Promise<boolean> {
  // Invisible characters could reorder the text around the name, and quotes could pass for its end.
  const plain = collapseWhitespace(label.replace(/[\p{C}“”"]/gu, ""));
  const name = cutText(plain, MAX_NAME_LENGTH);
  return ask({
    title: "Connect this device?",
    message: `A computer on this Wi‑Fi offers to connect. Go on only if it is your own${name && `: “${name}”`}.`,
    yes: "Connect",
    no: "Not now",
  });
}

export function confirmSameCode(code: string): Promise<boolean> {
  return ask({
    title: `Does your computer show ${code}?`,
    message: "If it shows another code or none, the phone has found someone else’s computer.",
    yes: "Yes",
    no: "No",
  });
}
