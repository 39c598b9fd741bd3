/** The sources of an account's bootstrap, and the execution target of a registered machine. */
import { discardResponseBody } from "@zanvo/zoda/host/discardResponseBody";
import { isRecord } from "@zanvo/zoda/lib/records";
import type { AccountBootstrap } from "@zanvo/zoda/records/accountBootstrap";
import type { BrokerTransport } from "./brokerTransport";

type Close = () => void | Promise<void>;

/**
 * Callers get the same checked bootstrap from either source and close the backend when done with
 * it.
 */
export interface AccountBackend {
  readonly kind: "remote" | "browser-local";
  readonly accountId: string;
  bootstrap(): Promise<AccountBootstrap>;
  close: Close;
}

export class RemoteAccountBackend implements AccountBackend {
  readonly kind = "remote";

  constructor(
    readonly accountId: string,
    private readonly transport: BrokerTransport,
    private readonly getAccessToken: () => Promise<string>,
  ) {}

  async bootstrap(): Promise<AccountBootstrap> {
    // The token is awaited while the arguments are built, so each bootstrap asks for a current
    // one, and no request is sent if that fails.
    const response = await this.transport.request("/v3/bootstrap", {
      method: "GET",
      headers: {
        Authorization: `Bearer ${await this.getAccessToken()}`,
        Accept: "application/json",
      },
    });
    if (!response.ok) {
      // The body of a refused response is not needed, so it is discarded before the error is
      // thrown.
      await discardResponseBody(response);
      throw new Error(`Account bootstrap failed with HTTP ${response.status}.`);
    }
    return bootstrapOf(
      this.accountId,
      await response.json(),
      "Account bootstrap identity mismatch.",
    );
  }

  close(): void {
    // The backend closes a transport that was passed in, so anything else using that transport is
    // cut off too.
    this.transport.close();
  }
}

export class BrowserLocalAccountBackend implements AccountBackend {
  readonly kind = "browser-local";

  constructor(
    readonly accountId: string,
    private readonly readSnapshot: () => Promise<unknown>,
    private readonly clear: Close = () => undefined,
  ) {}

  async bootstrap(): Promise<AccountBootstrap> {
    return bootstrapOf(
      this.accountId,
      await this.readSnapshot(),
      "Browser-local account bootstrap identity mismatch.",
    );
  }

  close(): void | Promise<void> {
    return this.clear();
  }
}

export class RegisteredMachineExecution {
  readonly kind = "registered-machine";

  constructor(
    readonly accountId: string,
    readonly machineId: string,
    private readonly onClose: Close = () => undefined,
  ) {}

  get targetId(): string {
    return this.machineId;
  }

  close(): void | Promise<void> {
    return this.onClose();
  }
}

/**
 * Requires schema 3 and the expected account, and throws the caller's message otherwise. For
 * account "a", a document with `authSchema: 3` and `accountId: "b"` is refused. The other fields
 * pass through unchecked.
 */
function bootstrapOf(accountId: string, document: unknown, mismatch: string): AccountBootstrap {
  if (!isRecord(document) || document.authSchema !== 3 || document.accountId !== accountId)
    throw new Error(mismatch);
  // Both values were just compared, so restating them changes nothing in the data and only gives
  // the compiler their exact types.
  return { ...document, authSchema: 3, accountId };
}
