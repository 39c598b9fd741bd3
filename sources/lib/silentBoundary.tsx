import { Component, type ReactNode } from "react";
import { createLog } from "./log";

const log = createLog("render");

interface SilentBoundaryProps {
  /** Logged together with the error. */
  readonly message: string;
  readonly children: ReactNode;
}

/** Renders nothing once its subtree has thrown, so that the screen around it stays. */
export class SilentBoundary extends Component<SilentBoundaryProps, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch(error: unknown): void {
    log.error(this.props.message, error);
  }

  override render(): ReactNode {
    return this.state.failed ? null : this.props.children;
  }
}
