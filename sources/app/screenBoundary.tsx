import { ErrorBoundary } from "@zanvo/zoda/lib/errorBoundary";
import { EmptyState } from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View } from "react-native";

/** Keeps a pane that throws while rendering from taking the whole window, and its account menu, with it. */
export function ScreenBoundary({ children }: { readonly children: ReactNode }): ReactElement {
  return (
    <ErrorBoundary message="A screen could not be rendered." renderFallback={renderFailure}>
      {children}
    </ErrorBoundary>
  );
}

function renderFailure(retry: () => void): ReactElement {
  return (
    <View style={styles.centered}>
      <EmptyState
        icon="triangle-alert"
        title="This could not be shown"
        actionLabel="Try again"
        onAction={retry}
      />
    </View>
  );
}

const styles = StyleSheet.create({ centered: { flex: 1, justifyContent: "center" } });
