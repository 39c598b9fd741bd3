import { buildSettings } from "../buildSettings";
import { loopbackEndpoint } from "./loopbackUpdates";

/** An accepted mobile UI, as reported to the device's diagnostics. */
export interface ReportedMobileUi {
  readonly updateId: string;
  readonly runtimeVersion: string;
  readonly mobileUiApiVersion: number | null;
  readonly source: object;
}

export interface ClearAcknowledgement {
  readonly planSha256: string;
  readonly expectedUpdateId: string;
  readonly expectedRuntimeVersion: string;
  readonly nonce: string;
}

/**
 * The native module that delivers the mobile UI: the loopback endpoint for the update engine, the
 * restart and the reload screen. Optional methods are missing in older packages.
 */
export interface MobileUpdatesBridge {
  /**
   * Resolves with `{ url, token }`. Only requests that carry the token are emitted as events. The
   * token must stay the same for as long as the app is installed, because the engine launches an
   * update only under the request headers it was stored with.
   */
  start(): Promise<unknown>;
  /** Header names in lower case; the body in standard base64, or null for none. */
  respond(
    requestId: string,
    status: number,
    headers: Readonly<Record<string, string>>,
    body: string | null,
  ): Promise<void>;
  stop(): unknown;
  /** Restarts the app into the update that the engine has downloaded. */
  restartIntoPendingUpdate(): Promise<void>;
  reportVerifiedMobileUiUpdate?(update: ReportedMobileUi): unknown;
  acknowledgeMobileUiAcceptanceClear?(acknowledgement: ClearAcknowledgement): unknown;
  /** Resolves to true once the screen is shown. `image` is a PNG data URL. */
  showUpdateReloadScreen?(backgroundColor: string, image: string, size: number): Promise<unknown>;
  hideUpdateReloadScreen?(): unknown;
  addListener(event: BridgeEvent, listener: (payload: unknown) => void): { remove(): void };
}

export type BridgeEvent = "ZanvoMobileUpdateRequest" | "ZanvoMobileUpdateAcceptanceCommand";

let reloadScreen: HTMLElement | null = null;

const pageBridge: MobileUpdatesBridge = {
  ...loopbackEndpoint,
  async restartIntoPendingUpdate() {
    globalThis.location.reload();
  },
  async showUpdateReloadScreen(backgroundColor, image, size) {
    const picture = document.createElement("img");
    picture.src = image;
    picture.width = size;
    reloadScreen = document.createElement("div");
    reloadScreen.style.cssText =
      "position: fixed; inset: 0; z-index: 9999; display: grid; place-items: center";
    reloadScreen.style.backgroundColor = backgroundColor;
    reloadScreen.append(picture);
    document.body.append(reloadScreen);
    return true;
  },
  hideUpdateReloadScreen() {
    reloadScreen?.remove();
    reloadScreen = null;
  },
  addListener(event, listener) {
    // A page never receives acceptance commands.
    if (event !== "ZanvoMobileUpdateRequest") return { remove: () => undefined };
    return { remove: loopbackEndpoint.onRequest(listener) };
  },
};

/** Null where the installed package has no such module. */
export function mobileUpdatesBridge(): MobileUpdatesBridge | null {
  return buildSettings.runAsPhone ? pageBridge : null;
}
