/** Fake WebRTC classes whose events the test triggers by hand. */
class TestDataChannel {
  readyState = "connecting";
  binaryType = "";
  bufferedAmount = 0;
  readonly sent: Uint8Array[] = [];
  onopen: (() => void) | null = null;
  onclose: (() => void) | null = null;
  onmessage: ((event: { data: unknown }) => void) | null = null;

  open(): void {
    this.readyState = "open";
    this.onopen?.();
  }

  close(): void {
    this.readyState = "closed";
    this.onclose?.();
  }

  send(data: Uint8Array): void {
    this.sent.push(data);
  }
}

export class TestPeerConnection {
  static readonly all: TestPeerConnection[] = [];

  signalingState = "stable";
  connectionState = "new";
  localDescription: { type: string; sdp: string } | null = null;
  remoteDescription: { type: string; sdp: string } | null = null;
  readonly candidates: unknown[] = [];
  readonly channel = new TestDataChannel();
  isClosed = false;
  onnegotiationneeded: (() => void) | null = null;
  onicecandidate: ((event: { candidate: unknown }) => void) | null = null;
  onconnectionstatechange: (() => void) | null = null;
  ondatachannel: ((event: { channel: TestDataChannel }) => void) | null = null;

  constructor(readonly config: unknown) {
    TestPeerConnection.all.push(this);
  }

  createDataChannel(): TestDataChannel {
    queueMicrotask(() => this.onnegotiationneeded?.());
    return this.channel;
  }

  async setLocalDescription(): Promise<void> {
    const type = this.signalingState === "have-remote-offer" ? "answer" : "offer";
    this.localDescription = { type, sdp: `${type} here` };
    this.signalingState = type === "answer" ? "stable" : "have-local-offer";
  }

  async setRemoteDescription(description: { type: string; sdp: string }): Promise<void> {
    if (description.sdp === "broken") throw new Error("The description is broken.");
    this.remoteDescription = description;
    this.signalingState = description.type === "offer" ? "have-remote-offer" : "stable";
  }

  async addIceCandidate(candidate: unknown): Promise<void> {
    this.candidates.push(candidate);
  }

  /** Simulates the arrival of the remote peer's data channel. */
  bringChannel(): TestDataChannel {
    const channel = new TestDataChannel();
    this.ondatachannel?.({ channel });
    return channel;
  }

  fail(): void {
    this.connectionState = "failed";
    this.onconnectionstatechange?.();
  }

  close(): void {
    this.isClosed = true;
  }
}

/** Stands in for both the description and the candidate class, which only hold fields. */
export class TestDescription {
  constructor(fields: object) {
    Object.assign(this, fields);
  }
}
