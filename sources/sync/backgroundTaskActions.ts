/** What the user can do to background tasks. A refused request changes nothing locally. */
import { zanvoZodaFetch } from "@zanvo/zoda/host/http";
import { sameReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import {
  asArray,
  asRecord,
  nullableString,
  numberOr,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { pathSegment } from "@zanvo/zoda/lib/urlPath";
import {
  getBackgroundTaskSnapshot,
  removeBackgroundTask,
  upsertBackgroundTask,
} from "./backgroundTasks";

export async function cancelBackgroundTask(id: string): Promise<void> {
  // The returned task replaces any local guess: the state after cancelling is whatever the server
  // reports.
  await send("Cancellation", "POST", `${pathSegment(id)}/cancel`, upsertReturnedTask);
}

export async function retryBackgroundTask(id: string): Promise<void> {
  await send("Retry", "POST", `${pathSegment(id)}/retry`, upsertReturnedTask);
}

export async function deleteBackgroundTask(id: string): Promise<void> {
  // Removes by the caller's id, so the response body needs no content.
  await send("Delete", "DELETE", pathSegment(id), () => removeBackgroundTask(id));
}

/** Deletes the finished tasks and returns their number. */
export async function clearTerminalBackgroundTasks(): Promise<number> {
  const body = await send("Clear", "DELETE", "terminal", (cleared) => {
    for (const id of clearedIds(cleared)) removeBackgroundTask(id);
  });
  // The server's own count is preferred; otherwise the string ids in the response are counted. The
  // number is returned even when the local removal was skipped.
  return numberOr(body.deleted, clearedIds(body).length);
}

function upsertReturnedTask(body: UnknownRecord): void {
  upsertBackgroundTask(body.task);
}

function clearedIds(body: UnknownRecord): string[] {
  return asArray(body.ids).filter((id) => typeof id === "string");
}

/** Skips `apply` when the account changed meanwhile: its list must not receive this one's task. */
async function send(
  action: string,
  method: string,
  route: string,
  apply: (body: UnknownRecord) => void,
): Promise<UnknownRecord> {
  // A function, because the owner is read twice: before the request and again once the answer has
  // arrived.
  const owner = () => getBackgroundTaskSnapshot().observation.ownerScope;
  const sentBy = owner();
  const response = await zanvoZodaFetch(`/v1/background-tasks/${route}`, { method });
  // Parsed before the status check because a refusal may carry an `error` text. A body that is not
  // JSON is tolerated, so a failed retry can still report "Retry failed with HTTP 502."
  const body = asRecord(await response.json().catch(() => null));
  if (!response.ok) {
    throw new Error(nullableString(body.error) || `${action} failed with HTTP ${response.status}.`);
  }
  if (sameReadOwnerScope(sentBy, owner())) apply(body);
  return body;
}
