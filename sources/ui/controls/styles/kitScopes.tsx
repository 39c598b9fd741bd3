import type { ReactElement, ReactNode } from "react";

interface KitScopeProps {
  readonly children?: ReactNode;
}

/** Marker scopes that pages use but no control reads yet; they render their children unchanged. */
export function KitShadowScope({ children }: KitScopeProps): ReactElement {
  return <>{children}</>;
}

export function ModalFooterToneScope({ children }: KitScopeProps): ReactElement {
  return <>{children}</>;
}
