/*
 * Implements the camera functions on expo-camera, with the types that the browser variant
 * declares.
 */
import { Camera, CameraView } from "expo-camera";
import type { ReactElement } from "react";
import { StyleSheet } from "react-native";
import type { CameraPermission, QrCodeCameraProps } from "./index.web";

export type { CameraPermission, QrCodeCameraProps };

/**
 * Reports the current state without prompting, unlike `requestCameraPermission`.
 */
export function readCameraPermission(): Promise<CameraPermission> {
  return Camera.getCameraPermissionsAsync();
}

export function requestCameraPermission(): Promise<CameraPermission> {
  return Camera.requestCameraPermissionsAsync();
}

export function QrCodeCamera({ onCode, testID }: QrCodeCameraProps): ReactElement {
  // The preview is positioned absolutely, so the parent must have a size of its own.
  return (
    <CameraView
      testID={testID}
      style={StyleSheet.absoluteFill}
      facing="back"
      barcodeScannerSettings={{ barcodeTypes: ["qr"] }}
      onBarcodeScanned={({ data }) => onCode(data)}
    />
  );
}
