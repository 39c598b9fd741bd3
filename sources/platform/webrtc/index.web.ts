/** A no-op: browsers already have the WebRTC classes. */
export function installWebrtcGlobals(): void {}
