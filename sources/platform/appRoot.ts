import { registerRootComponent } from "expo";

/** Mounts the root component on the phone's screen or in the page. */
export const mountAppRoot = registerRootComponent;
