/*
 * Backs the app's WebRTC library with werift connections that run in Node. Calls arrive with a
 * connection number or a channel's `reactTag`, which two maps turn into the objects, and events go
 * back through `emit`. `peerConnectionInit` has to come first for a number, since looking up an
 * unknown connection throws. Channel data crosses as base64 both ways.
 */
import type { RTCDataChannel, RTCPeerConnection, RTCSessionDescription } from "werift";
import { LoopbackConnection } from "../../dev/platform/pairedComputerLink";

type Emit = (event: string, payload: object) => void;

/** Fakes the native WebRTC module, whose library refers to peer connections by number. */
export function createWebrtcModule(emit: Emit) {
  const connections = new Map<number, RTCPeerConnection>();
  const channels = new Map<string, RTCDataChannel>();

  function connection(pcId: number): RTCPeerConnection {
    const found = connections.get(pcId);
    if (!found) throw new Error(`There is no peer connection ${pcId}.`);
    return found;
  }

  function announce(pcId: number, channel: RTCDataChannel) {
    // Tags are unique only because entries are never removed from the map: the first channel gets
    // "channel-0", the second "channel-1". Deleting one would let a later channel take a tag
    // already in use.
    const reactTag = `channel-${channels.size}`;
    channels.set(reactTag, channel);
    channel.stateChanged.subscribe((state) =>
      emit("dataChannelStateChanged", { reactTag, state, id: channel.id }),
    );
    channel.onMessage.subscribe((message) => {
      // Text and bytes both become base64 here, so the app receives every message as binary.
      const data = Buffer.from(message).toString("base64");
      emit("dataChannelReceiveMessage", { reactTag, type: "binary", data });
    });
    reportSentBytes(channel, (bufferedAmount) =>
      emit("dataChannelDidChangeBufferedAmount", { reactTag, bufferedAmount }),
    );
    const { label, readyState } = channel;
    return { peerConnectionId: pcId, reactTag, label, id: -1, ordered: true, readyState };
  }

  return {
    addListener() {},
    removeListeners() {},
    peerConnectionInit(_configuration: object, pcId: number) {
      const made = new LoopbackConnection();
      connections.set(pcId, made);
      made.onNegotiationneeded.subscribe(() =>
        emit("peerConnectionOnRenegotiationNeeded", { pcId }),
      );
      made.onIceCandidate.subscribe((candidate) => {
        const sdp = described(made.localDescription);
        // An event without a candidate is not passed on.
        if (candidate) emit("peerConnectionGotICECandidate", { pcId, candidate, sdp });
      });
      made.connectionStateChange.subscribe((connectionState) =>
        emit("peerConnectionStateChanged", { pcId, connectionState }),
      );
      made.signalingStateChange.subscribe((signalingState) =>
        emit("peerConnectionSignalingStateChanged", { pcId, signalingState }),
      );
      // `announce` runs before the event goes out, so the channel is registered and subscribed to
      // by the time the app learns its tag.
      made.onDataChannel.subscribe((channel) =>
        emit("peerConnectionDidOpenDataChannel", { pcId, dataChannel: announce(pcId, channel) }),
      );
      return true;
    },
    createDataChannel: (pcId: number, label: string) =>
      announce(pcId, connection(pcId).createDataChannel(label)),
    async peerConnectionSetLocalDescription(pcId: number) {
      const made = connection(pcId);
      // The app passes no description, so the signaling state decides: after a remote offer this
      // makes an answer, and in any other state, such as "stable", an offer.
      const answers = made.signalingState === "have-remote-offer";
      await made.setLocalDescription(await (answers ? made.createAnswer() : made.createOffer()));
      return { sdpInfo: described(made.localDescription), transceiversInfo: [] };
    },
    async peerConnectionSetRemoteDescription(pcId: number, { type, sdp }: RTCSessionDescription) {
      await connection(pcId).setRemoteDescription({ type, sdp });
      return { sdpInfo: { type, sdp }, transceiversInfo: [] };
    },
    async peerConnectionAddICECandidate(pcId: number, candidate: { candidate: string }) {
      await connection(pcId).addIceCandidate({ ...candidate });
      return described(connection(pcId).remoteDescription);
    },
    // An unknown tag is ignored here, whereas an unknown connection number throws.
    dataChannelSend: (_pcId: number, reactTag: string, data: string) =>
      channels.get(reactTag)?.send(Buffer.from(data, "base64")),
    dataChannelClose: (_pcId: number, reactTag: string) => channels.get(reactTag)?.close(),
    dataChannelDispose() {},
    peerConnectionClose: (pcId: number) => void connection(pcId).close(),
    peerConnectionDispose() {},
  };
}

function described(description: RTCSessionDescription | null | undefined): object | undefined {
  return description ? { type: description.type, sdp: description.sdp } : undefined;
}

/** The real module's "bufferedAmount" is the number of bytes that left since its previous report. */
function reportSentBytes(channel: RTCDataChannel, report: (bytes: number) => void): void {
  // Bound before the method is replaced, so that the wrapper calls the original and not itself.
  const changeAmount = channel.addBufferedAmount.bind(channel);
  // Queued bytes arrive as a positive change and sent bytes as a negative one. Adding 1200 reports
  // nothing; the later -1200 reports 1200, once the channel's own count is up to date.
  channel.addBufferedAmount = (change) => {
    changeAmount(change);
    if (change < 0) report(-change);
  };
}
