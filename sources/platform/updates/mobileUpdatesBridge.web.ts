import { buildSettings } from "../buildSettings";
import { loopbackEndpoint } from "./loopbackUpdates";

/** One registration of an accepted mobile UI, as the device's own diagnostics want it. */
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
 * The native side of the mobile UI's delivery: the loopback endpoint that the update engine asks, the
 * restart and the reload screen. Methods marked optional are missing in older packages.
 */
export interface MobileUpdatesBridge {
  /**
   * Answers `{ url, token }`. Only requests that carry the token are raised as events. The engine
   * launches an update only under the request headers it was stored with, the token among them: it has
   * to stay the same for as long as the app is installed.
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
  /** Answers true when the screen is up. The image is a data URL of a PNG picture. */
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
    // Nobody sends a page acceptance commands.
    if (event !== "ZanvoMobileUpdateRequest") return { remove: () => undefined };
    return { remove: loopbackEndpoint.onRequest(listener) };
  },
};

/** Null where the installed package has no such module. */
export function mobileUpdatesBridge(): MobileUpdatesBridge | null {
  return buildSettings.runAsPhone ? pageBridge : null;
}
