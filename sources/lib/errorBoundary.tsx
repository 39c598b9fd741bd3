import { Component, type ReactNode } from "react";
import { createLog } from "./log";

const log = createLog("render");

interface ErrorBoundaryProps {
  /** Logged together with the error. */
  readonly message: string;
  /** Without it, the boundary renders nothing after an error. */
  readonly renderFallback?: (retry: () => void) => ReactNode;
  readonly children: ReactNode;
}

/** Replaces its subtree once that has thrown, so that the screen around it stays. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch(error: unknown): void {
    log.error(this.props.message, error);
  }

  override render(): ReactNode {
    if (!this.state.failed) return this.props.children;
    return this.props.renderFallback?.(() => this.setState({ failed: false }));
  }
}
