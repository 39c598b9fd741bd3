import { RTCIceCandidate, RTCPeerConnection, RTCSessionDescription } from "react-native-webrtc";

/** Puts the peer-connection classes where every browser has them. */
export function installWebrtcGlobals(): void {
  Object.assign(globalThis, { RTCPeerConnection, RTCSessionDescription, RTCIceCandidate });
}
