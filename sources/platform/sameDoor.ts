/**
 * Each facility offers the same calls on the phone and in the browser. The type check fails here when
 * the two forms drift apart; nothing imports this module.
 */
import type * as nativeLinks from "./links.native";
import type * as webLinks from "./links.web";
import type * as memorySecureStore from "./secureStore.memory";
import type * as nativeSecureStore from "./secureStore.native";
import type * as webSecureStore from "./secureStore.web";
import type * as nativeSubtle from "./subtle.native";
import type * as webSubtle from "./subtle.web";

type Door<Phone extends Browser, Browser> = [Phone, Browser];

export type Doors = [
  Door<typeof nativeLinks, typeof webLinks>,
  Door<typeof nativeSecureStore, typeof webSecureStore>,
  Door<typeof memorySecureStore, typeof webSecureStore>,
  Door<typeof nativeSubtle, typeof webSubtle>,
];
