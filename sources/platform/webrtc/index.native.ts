/*
 * Wraps the library's peer connection so that its data channels, created here or received from the
 * peer, count their unsent bytes, and installs it as a global. Code must install the globals
 * before it opens connections.
 */
import { RTCIceCandidate, RTCPeerConnection, RTCSessionDescription } from "react-native-webrtc";
import { countUnsentBytes } from "./unsentBytes";

class CountingPeerConnection extends RTCPeerConnection {
  constructor(configuration?: ConstructorParameters<typeof RTCPeerConnection>[0]) {
    super(configuration);
    // Registered in the constructor, so it runs before listeners that the connection's user adds,
    // and they receive a channel that already counts.
    this.addEventListener("datachannel", ({ channel }) => countUnsentBytes(channel));
  }

  override createDataChannel(...options: Parameters<RTCPeerConnection["createDataChannel"]>) {
    const channel = super.createDataChannel(...options);
    countUnsentBytes(channel);
    return channel;
  }
}

/** Installs the WebRTC classes as globals, as in a browser. */
export function installWebrtcGlobals(): void {
  Object.assign(globalThis, {
    RTCPeerConnection: CountingPeerConnection,
    RTCSessionDescription,
    RTCIceCandidate,
  });
}
