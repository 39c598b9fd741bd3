/*
 * Renders the download status once and checks its text, its accessible label and its Cancel
 * button.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { MobileUiDownloadStatus } from "./mobileUiDownloadStatus";

test("a download shows its progress and can be cancelled", () => {
  const onCancel = vi.fn();
  // 4.5 of 12 MB is 37.5%, which is rounded down to 37%.
  const progress = { receivedBytes: 4_718_592, totalBytes: 12_582_912 };
  render(<MobileUiDownloadStatus progress={progress} onCancel={onCancel} />);
  expect(screen.getByText("37% · 4.5 MB of 12.0 MB")).toBeDefined();
  expect(screen.getByRole("progressbar").getAttribute("aria-label")).toBe("Downloading Zanvo Zoda");
  fireEvent.click(screen.getByTestId("mobile-ui-download-cancel"));
  expect(onCancel).toHaveBeenCalledTimes(1);
});
