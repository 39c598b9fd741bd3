import { createRequire } from "node:module";
import type { ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { vi } from "vitest";

// The package ships no types.
const { JSDOM }: { JSDOM: new () => { readonly window: Window } } = createRequire(import.meta.url)(
  "jsdom",
);

/**
 * Runs components that render nothing. Vitest's jsdom environment would replace Node's own
 * networking classes, which the server and the hub need; React needs only a `window`.
 */
export function mountWithoutPage(element: ReactNode): () => void {
  const { window } = new JSDOM();
  vi.stubGlobal("window", window);
  const root = createRoot(window.document.body.appendChild(window.document.createElement("div")));
  root.render(element);
  return () => root.unmount();
}
