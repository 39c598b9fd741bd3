import { createElement, type ReactElement, useLayoutEffect } from "react";
import { View } from "react-native";
import type { CameraPermission, QrCodeCameraProps } from "./index.web";

export type { CameraPermission, QrCodeCameraProps };

let reader: QrCodeCameraProps["onCode"] | null = null;
let permission: CameraPermission = { granted: false, canAskAgain: true };
let answer: () => CameraPermission = () => permission;

/** Sets the current permission, and the result of the next request for it. */
export function setMemoryCameraPermission(now: CameraPermission, asked: typeof answer): void {
  permission = now;
  answer = asked;
}

/** Simulates the camera scanning a QR code. */
export function showMemoryCode(text: string): void {
  reader?.(text);
}

export async function readCameraPermission(): Promise<CameraPermission> {
  return permission;
}

export async function requestCameraPermission(): Promise<CameraPermission> {
  permission = answer();
  return permission;
}

export function QrCodeCamera({ onCode, testID }: QrCodeCameraProps): ReactElement {
  // A layout effect, so that the camera accepts codes as soon as a test can see it.
  useLayoutEffect(() => {
    reader = onCode;
    return () => {
      reader = null;
    };
  }, [onCode]);
  return createElement(View, { testID });
}
