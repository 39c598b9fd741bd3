/** A browser brings its peer-connection classes along. */
export function installWebrtcGlobals(): void {}
