import { createStore } from "@zanvo/zoda/lib/store";

/** False while the phone's tunnel to its computer is being replaced. Other clients have no tunnel. */
export const isTunnelUp = createStore(true);
