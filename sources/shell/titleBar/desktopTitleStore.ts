/** The window title. Several owners may publish one; the latest publication wins. */

import { createStore } from "@zanvo/zoda/lib/store";

export interface DesktopTitle {
  readonly title: string;
  readonly sessionId: string | null;
  readonly sessionStatus: string | null;
  readonly iconKind?: string;
  readonly iconColor?: string;
  /** The kind of surface that published the title, such as "session". */
  readonly surface: string | null;
  readonly muted: boolean;
  readonly runtimeMachineId: string | null;
  readonly runtimePattern: string | null;
}

export type DesktopTitleInput = Pick<DesktopTitle, "title"> & Partial<DesktopTitle>;

const titles = new Map<unknown, DesktopTitle>();
const current = createStore<DesktopTitle | null>(null, { throwListenerFailures: true });

export const subscribeDesktopTitle = current.subscribe;
export const getDesktopTitle = current.getSnapshot;

/** A missing or blank title withdraws the owner's entry. */
export function setDesktopTitle(input: DesktopTitleInput | null | undefined, owner: unknown): void {
  titles.delete(owner);
  if (input?.title.trim()) titles.set(owner, toDesktopTitle(input));
  publishNewest();
}

export function clearDesktopTitle(owner: unknown): void {
  if (titles.delete(owner)) publishNewest();
}

function toDesktopTitle(input: DesktopTitleInput): DesktopTitle {
  return {
    title: input.title.trim(),
    sessionId: input.sessionId ?? null,
    sessionStatus: input.sessionStatus ?? null,
    iconKind: input.iconKind,
    iconColor: input.iconColor,
    surface: input.surface ?? null,
    muted: input.muted ?? false,
    runtimeMachineId: input.runtimeMachineId ?? null,
    runtimePattern: input.runtimePattern ?? null,
  };
}

function publishNewest(): void {
  const newest = [...titles.values()].at(-1) ?? null;
  // `toDesktopTitle` fixes the order of the fields, so equal titles serialize equally.
  if (JSON.stringify(newest) !== JSON.stringify(current.getSnapshot())) current.set(newest);
}
