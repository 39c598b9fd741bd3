import { createStore } from "@zanvo/zoda/lib/store";

/** False while the phone's tunnel to its computer is silent or being replaced. Other clients have none. */
export const isTunnelUp = createStore(true);
