import {
  BrokerConnection,
  type BrokerEventStream,
  type BrokerTransport,
  resolveBrokerPath,
} from "./brokerTransport";

/** A request object needs an absolute URL. This one is never contacted. */
const SYNTHETIC_ORIGIN = "https://browser-local.invalid";

/** Serves an account that lives in the browser itself. */
export class InProcessBrokerTransport extends BrokerConnection implements BrokerTransport {
  constructor(private readonly handler: (request: Request) => Response | Promise<Response>) {
    super("in-process", "browser-local", "connected");
  }

  async request(path: string, init?: RequestInit): Promise<Response> {
    this.assertOpen();
    return this.handler(new Request(resolveBrokerPath(path, SYNTHETIC_ORIGIN), init));
  }

  async openEventStream(): Promise<BrokerEventStream> {
    throw new Error("Browser-local accounts do not expose a remote event stream.");
  }
}
