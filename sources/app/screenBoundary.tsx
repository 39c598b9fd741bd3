import { createLog } from "@zanvo/zoda/lib/log";
import { EmptyState } from "@zanvo/zoda/ui/controls/uiKit";
import { Component, type ReactNode } from "react";
import { StyleSheet, View } from "react-native";

const log = createLog("app");

/** Keeps a pane that throws while rendering from taking the whole window, and its account menu, with it. */
export class ScreenBoundary extends Component<
  { readonly children: ReactNode },
  { failed: boolean }
> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch(error: unknown): void {
    log.error("A screen could not be rendered.", error);
  }

  override render(): ReactNode {
    if (!this.state.failed) return this.props.children;
    return (
      <View style={styles.centered}>
        <EmptyState
          icon="triangle-alert"
          title="This could not be shown"
          actionLabel="Try again"
          onAction={() => this.setState({ failed: false })}
        />
      </View>
    );
  }
}

const styles = StyleSheet.create({ centered: { flex: 1, justifyContent: "center" } });
