import { createContext, type ReactElement, type ReactNode, useContext } from "react";
import type { MarkedSession } from "./sessionActivity";
import { SessionMark } from "./sessionMark";

/** Maps a session's runtime id to the seal that marks that agent runtime. */
export type SessionRuntimeSealResolver = (runtimeId: string) => ReactNode;

const RuntimeSealContext = createContext<SessionRuntimeSealResolver>(() => undefined);

export function SessionRuntimeSealProvider({
  resolve,
  children,
}: {
  readonly resolve: SessionRuntimeSealResolver;
  readonly children?: ReactNode;
}): ReactElement {
  return <RuntimeSealContext value={resolve}>{children}</RuntimeSealContext>;
}

export function useSessionRuntimeSeal(runtimeId: string | null | undefined): ReactNode {
  const resolve = useContext(RuntimeSealContext);
  return runtimeId ? resolve(runtimeId) : undefined;
}

/** Shared screens pass these; a mark looks the same whatever they say. */
interface PresentationProps {
  readonly variant?: string;
  readonly muted?: boolean;
  readonly emphasized?: boolean;
  readonly showRuntimeBadge?: boolean;
  readonly runtimeBadgePresentation?: string;
}

export interface SessionIdentityIconProps extends PresentationProps {
  readonly session: MarkedSession;
  readonly size?: number;
  readonly fallbackKind?: string;
}

export function SessionIdentityIcon({
  session,
  size = 14,
}: SessionIdentityIconProps): ReactElement {
  return <SessionMark session={session} size={size} />;
}

export interface SessionIdentityGlyphProps extends PresentationProps {
  readonly kind: string;
  readonly color?: string;
  readonly size?: number;
  readonly initial?: string;
  readonly hollow?: boolean;
}

/** The mark of a session whose record is not at hand. */
export function SessionIdentityGlyph({
  kind,
  color,
  size = 14,
  initial,
}: SessionIdentityGlyphProps): ReactElement {
  return <SessionMark session={{ id: initial ?? kind }} size={size} color={color} />;
}
