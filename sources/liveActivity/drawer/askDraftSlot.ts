/** Holds the process's one Ask draft and retires it when the default host or its account changes. */
import {
  getOptionalDefaultZanvoZodaHost,
  subscribeDefaultZanvoZodaHostChanges,
} from "@zanvo/zoda/host/defaultHost";
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { type CapturedOwner, captureOwner } from "@zanvo/zoda/host/readOwnerScope";
import { identityOf } from "@zanvo/zoda/records/ownerScope";
import { MobileDrawerAskDraft } from "./askDraft";

export interface MobileDrawerAskDraftSlot {
  readonly host: ZanvoZodaHost;
  readonly draft: MobileDrawerAskDraft;
  dispose(): void;
}

declare global {
  /** Global, so that every copy of this module in the process shares the draft. */
  var __zanvoMobileDrawerAskDraftV1__: MobileDrawerAskDraftSlot | undefined;
}

/** Null unless `host` is the default host and has a signed-in account. */
export function getMobileDrawerAskDraft(
  host: ZanvoZodaHost | null | undefined,
): MobileDrawerAskDraft | null {
  const held = globalThis.__zanvoMobileDrawerAskDraftV1__;
  if (held?.draft.isCurrent()) return held.host === host ? held.draft : null;
  held?.dispose();

  if (!host || host !== getOptionalDefaultZanvoZodaHost()) return null;
  const owner = captureOwner(host);
  if (!identityOf(owner.scope)) return null;
  const slot = createSlot(host, owner);
  globalThis.__zanvoMobileDrawerAskDraftV1__ = slot;
  return slot.draft;
}

export function resetMobileDrawerAskDraftForTests(): void {
  globalThis.__zanvoMobileDrawerAskDraftV1__?.dispose();
}

function createSlot(
  host: ZanvoZodaHost,
  { scope, isCurrent }: CapturedOwner,
): MobileDrawerAskDraftSlot {
  const draft = new MobileDrawerAskDraft(scope, isCurrent);
  const stopFollowingStore = host.store?.subscribe(disposeIfOwnerChanged);
  const stopFollowingHost = subscribeDefaultZanvoZodaHostChanges(disposeIfOwnerChanged);

  function disposeIfOwnerChanged(): void {
    if (!draft.isCurrent()) dispose();
  }

  function dispose(): void {
    draft.retire();
    stopFollowingStore?.();
    stopFollowingHost();
    if (globalThis.__zanvoMobileDrawerAskDraftV1__?.draft === draft) {
      globalThis.__zanvoMobileDrawerAskDraftV1__ = undefined;
    }
  }

  return { host, draft, dispose };
}
