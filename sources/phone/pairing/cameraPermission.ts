import { onAppActiveChange } from "@zanvo/zoda/platform/appState";
import {
  type CameraPermission,
  readCameraPermission,
  requestCameraPermission,
} from "@zanvo/zoda/platform/camera";
import { useCallback, useEffect, useState } from "react";

export interface CameraAccess {
  /** Null until the permission has been read. */
  readonly permission: CameraPermission | null;
  readonly hasRequestFailed: boolean;
  readonly request: () => void;
}

/** Requests camera permission on mount, unless it is already granted. */
export function useCameraAccess(): CameraAccess {
  const [permission, setPermission] = useState<CameraPermission | null>(null);
  const [hasRequestFailed, setRequestFailed] = useState(false);

  const request = useCallback((): void => {
    requestCameraPermission().then(setPermission, () => setRequestFailed(true));
  }, []);

  useEffect(() => {
    const read = async (): Promise<boolean> => {
      const current = await readCameraPermission();
      setPermission(current);
      return current.granted;
    };
    read().then((isGranted) => {
      if (!isGranted) request();
    }, request);
    // The user may have changed the permission in the system settings.
    return onAppActiveChange((isActive) => {
      if (isActive) read().catch(() => undefined);
    });
  }, [request]);

  return { permission, hasRequestFailed: hasRequestFailed && !permission?.granted, request };
}
