import { createElement, type ReactElement, useLayoutEffect } from "react";
import { View } from "react-native";
import type { CameraPermission, QrCodeCameraProps } from "./index.web";

export type { CameraPermission, QrCodeCameraProps };

let reader: QrCodeCameraProps["onCode"] | null = null;
let permission: CameraPermission = { granted: false, canAskAgain: true };
let answer: () => CameraPermission = () => permission;

/** What the device says now, and what it will say when it is asked. */
export function setMemoryCameraPermission(now: CameraPermission, asked: typeof answer): void {
  permission = now;
  answer = asked;
}

/** Holds a code before the camera. */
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
  // As soon as a test sees the camera, it takes codes.
  useLayoutEffect(() => {
    reader = onCode;
    return () => {
      reader = null;
    };
  }, [onCode]);
  return createElement(View, { testID });
}
