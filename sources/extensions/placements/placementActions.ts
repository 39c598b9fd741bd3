/** Decides which installed actions a placement shows, in what order and under what label. */
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { asRecord, numberOr } from "@zanvo/zoda/lib/records";
import { collapseWhitespace } from "@zanvo/zoda/lib/text";
import { toActionProvidesEntry } from "../contracts/actionEntries";
import { CONTRACT_IDS, type ContractEntry } from "../contracts/providesEntries";
import { installedProvidesEntries } from "../state/installedEntries";
import type { PlatformExtensionState } from "../state/stateTypes";

const THIS_APPLICATION = "app.zanvo-code";

export interface PlacementAction {
  readonly extensionId: string;
  readonly id: string;
  readonly label: string;
  readonly priority: number;
}

export function resolvePlacementActions(
  state: PlatformExtensionState,
  placement: string,
  maxItems: number,
  maxLabelBytes: number,
  extensionId?: string,
): PlacementAction[] {
  if (![maxItems, maxLabelBytes].every((limit) => Number.isInteger(limit) && limit >= 1)) return [];
  // The action form drops a `when` that is not a string, so the condition is read before that.
  const entries = installedProvidesEntries(state, CONTRACT_IDS.action, placement, (entry) => ({
    ...toActionProvidesEntry(entry),
    priority: numberOr(entry.priority, 0),
    isOffered: targetsThisApplication(entry) && isEnabled(entry),
  }));
  return (
    entries
      .filter((entry) => entry.isOffered && (!extensionId || entry.extensionId === extensionId))
      .map((entry) => ({
        extensionId: entry.extensionId,
        id: entry.id,
        label: collapseWhitespace(entry.title),
        priority: entry.priority,
      }))
      // A label is never shortened: the cut could change what the action seems to do.
      .filter(({ label }) => label !== "" && utf8ByteLength(label) <= maxLabelBytes)
      .sort(
        (left, right) =>
          right.priority - left.priority ||
          left.extensionId.localeCompare(right.extensionId) ||
          left.id.localeCompare(right.id),
      )
      .slice(0, maxItems)
  );
}

export function utf8ByteLength(text: string): number {
  return encodeUtf8(text).length;
}

function targetsThisApplication({ targetApplications: targets = [] }: ContractEntry): boolean {
  return Array.isArray(targets) && (targets.length === 0 || targets.includes(THIS_APPLICATION));
}

/** No expression is evaluated: any condition but an empty one or "true" hides the action. */
function isEnabled(entry: ContractEntry): boolean {
  const condition = asRecord(entry.enablement).when ?? entry.when ?? "";
  return typeof condition === "string" && ["", "true"].includes(condition.trim().toLowerCase());
}
