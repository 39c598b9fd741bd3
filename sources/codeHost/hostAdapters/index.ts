/** Ways to reach an account that the host package offers to other programs. */
export {
  type AccountBackend,
  BrowserLocalAccountBackend,
  RegisteredMachineExecution,
  RemoteAccountBackend,
} from "./accountBackends";
export {
  AUTH_V3_BROKER_PROTOCOL_VERSION,
  type BrokerEventStream,
  type BrokerStreamEvent,
  type BrokerTransport,
} from "./brokerTransport";
export { DirectBrokerTransport } from "./directBrokerTransport";
export { InProcessBrokerTransport } from "./inProcessBrokerTransport";
export {
  type BrokerChannelSecurity,
  type ExactPeerBrokerChannel,
  WebRtcBrokerTransport,
} from "./webRtcBrokerTransport";
