import { joinBytes } from "@zanvo/zoda/lib/bytes";
import { STATUSES_WITHOUT_BODY } from "@zanvo/zoda/lib/responseBody";

type Bytes = Uint8Array<ArrayBuffer>;

/** Whether the response consists of its headers only. */
export function hasNoBody(status: number, method: string): boolean {
  return method.toUpperCase() === "HEAD" || STATUSES_WITHOUT_BODY.includes(status);
}

/**
 * A `Response` with a streaming body. The phone's built-in class does not accept a stream, so the
 * tunnel uses this one on every platform. It omits `formData`, which no endpoint needs.
 */
export class TunnelResponse implements Omit<Response, "clone" | "formData"> {
  readonly type = "default";
  readonly statusText = "";
  readonly url = "";
  readonly redirected = false;
  private consumed = false;

  constructor(
    readonly status: number,
    readonly headers: Headers,
    private stream: ReadableStream<Bytes> | null,
  ) {}

  get ok(): boolean {
    return this.status >= 200 && this.status <= 299;
  }

  get body(): ReadableStream<Bytes> | null {
    return this.stream;
  }

  get bodyUsed(): boolean {
    return this.consumed;
  }

  async bytes(): Promise<Bytes> {
    this.requireUnused();
    this.consumed = this.stream !== null;
    const reader = this.stream?.getReader();
    const pieces: Bytes[] = [];
    for (let read = await reader?.read(); read && !read.done; read = await reader?.read()) {
      pieces.push(read.value);
    }
    return joinBytes(pieces);
  }

  async arrayBuffer(): Promise<ArrayBuffer> {
    return (await this.bytes()).buffer;
  }

  async text(): Promise<string> {
    return new TextDecoder().decode(await this.bytes());
  }

  async json(): Promise<unknown> {
    return JSON.parse(await this.text());
  }

  async blob(): Promise<Blob> {
    return new Blob([await this.bytes()], { type: this.headers.get("content-type") ?? "" });
  }

  clone(): TunnelResponse {
    this.requireUnused();
    const [own, other] = this.stream?.tee() ?? [null, null];
    this.stream = own;
    return new TunnelResponse(this.status, new Headers(this.headers), other);
  }

  private requireUnused(): void {
    if (this.consumed || this.stream?.locked) {
      throw new TypeError("The response body has already been read.");
    }
  }
}
