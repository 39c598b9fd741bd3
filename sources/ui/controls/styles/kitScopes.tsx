import type { ReactElement, ReactNode } from "react";

interface KitScopeProps {
  readonly children?: ReactNode;
}

/** Regions that pages mark and no control looks at yet: their content is drawn as it is. */
export function KitShadowScope({ children }: KitScopeProps): ReactElement {
  return <>{children}</>;
}

export function ModalFooterToneScope({ children }: KitScopeProps): ReactElement {
  return <>{children}</>;
}
