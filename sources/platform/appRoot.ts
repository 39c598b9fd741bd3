import { registerRootComponent } from "expo";

/** Mounts the client's root on the phone's screen or in the page. */
export const mountAppRoot = registerRootComponent;
