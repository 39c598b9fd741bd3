import { delay } from "@zanvo/zoda/lib/abort";
import { type ReactElement, useEffect, useEffectEvent, useRef } from "react";

export interface CameraPermission {
  readonly granted: boolean;
  /** False when the permission can only be granted in the device's settings. */
  readonly canAskAgain: boolean;
}

export interface QrCodeCameraProps {
  /** Called on every detection, so repeatedly for the same code. */
  readonly onCode: (text: string) => void;
  readonly testID?: string;
}

/** Not yet in the standard library's types, nor in every browser. */
interface BarcodeDetector {
  detect(source: HTMLVideoElement): Promise<readonly { readonly rawValue: string }[]>;
}

const SCAN_PAUSE_MS = 200;
const BACK_CAMERA = { video: { facingMode: "environment" } };
const NO_CAMERA: CameraPermission = { granted: false, canAskAgain: false };

export async function readCameraPermission(): Promise<CameraPermission> {
  if (!createDetector()) return NO_CAMERA;
  try {
    const { state } = await navigator.permissions.query({ name: "camera" });
    return { granted: state === "granted", canAskAgain: state !== "denied" };
  } catch {
    // Some browsers cannot query the camera permission.
    return { granted: false, canAskAgain: true };
  }
}

/** Browsers prompt for permission when the camera is opened, so open it briefly. */
export async function requestCameraPermission(): Promise<CameraPermission> {
  if (!createDetector()) return NO_CAMERA;
  try {
    stop(await navigator.mediaDevices.getUserMedia(BACK_CAMERA));
    return { granted: true, canAskAgain: true };
  } catch {
    return { ...(await readCameraPermission()), granted: false };
  }
}

/** Shows the back camera's preview, filling its parent, and scans it for QR codes. */
export function QrCodeCamera({ onCode, testID }: QrCodeCameraProps): ReactElement {
  const video = useRef<HTMLVideoElement>(null);
  const report = useEffectEvent(onCode);

  useEffect(() => {
    const closing = new AbortController();
    const picture = video.current;
    if (picture) scan(picture, report, closing.signal).catch(() => undefined);
    return () => closing.abort();
  }, []);

  return (
    <video
      ref={video}
      data-testid={testID}
      autoPlay
      muted
      playsInline
      style={{ position: "absolute", inset: 0, width: "100%", height: "100%", objectFit: "cover" }}
    />
  );
}

async function scan(
  picture: HTMLVideoElement,
  report: (text: string) => void,
  closed: AbortSignal,
): Promise<void> {
  const detector = createDetector();
  const stream = await navigator.mediaDevices.getUserMedia(BACK_CAMERA);
  try {
    picture.srcObject = stream;
    while (!closed.aborted) {
      // `detect` rejects until the video has its first frame.
      const codes = await detector?.detect(picture).catch(() => []);
      if (closed.aborted) return;
      for (const { rawValue } of codes ?? []) report(rawValue);
      await delay(SCAN_PAUSE_MS);
    }
  } finally {
    stop(stream);
  }
}

function stop(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}

function createDetector(): BarcodeDetector | null {
  const { BarcodeDetector: Detector } = globalThis as {
    BarcodeDetector?: new (options: { readonly formats: readonly string[] }) => BarcodeDetector;
  };
  if (!Detector || !globalThis.navigator?.mediaDevices) return null;
  try {
    return new Detector({ formats: ["qr_code"] });
  } catch {
    return null;
  }
}
