/** Lists everything that would keep a notification document from being inert. */
import { isOneOf, isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { FORBIDDEN_HUMAN_TASK_DEVICE_FIELDS } from "@zanvo/zoda/workflow/humanTasks/constants";
import {
  collect,
  type Findings,
  finding,
  type HumanTaskDiagnostic,
} from "@zanvo/zoda/workflow/humanTasks/diagnostics";
import { isIntegerBetween, isPresent } from "@zanvo/zoda/workflow/jsonValues";
import {
  ACTION_KIND_REFUSED,
  DEEP_LINK_REFUSED,
  FORBIDDEN_NOTIFICATION_ACTION_FIELDS,
  HOST_KNOWN_ACTION_KIND,
  NOTIFICATION_STATES,
} from "./constants";
import { isAllowlistedDeepLink } from "./deepLinks";

const UNSAFE = "unsafe_notification_action";
/**
 * Matches "://" anywhere in the text, but the two scheme names only at its start, in either case.
 */
const LOOKS_LIKE_URL = /:\/\/|^(?:javascript|data):/i;

/**
 * A value that is not an object gives a single finding, since there are no fields to look at.
 * `path` is put before each reported location, so a caller can validate a document nested in a
 * larger one.
 */
export function validateNotificationActionDocument(
  document: unknown,
  path = "",
  findings: HumanTaskDiagnostic[] = [],
): HumanTaskDiagnostic[] {
  const found = isRecord(document)
    ? validateDocument(document, path)
    : [finding("invalid_notification", "Actionable notification must be an object.", path)];
  return collect(found, findings);
}

/**
 * Gives the names in the order of the list, not of the record, so findings come in a stable order.
 */
export function presentFields(record: UnknownRecord, names: readonly string[]): string[] {
  return names.filter((name) => isPresent(record[name]));
}

/**
 * Does not stop at the first problem: each check yields on its own, and one document can give
 * several findings. Absent optional fields pass.
 */
function* validateDocument(document: UnknownRecord, path: string): Findings {
  const { state, deepLink, actions, expiresAt } = document;
  for (const name of presentFields(document, FORBIDDEN_HUMAN_TASK_DEVICE_FIELDS)) {
    yield finding(
      "device_bound_notification",
      `'${name}' cannot bind a notification to a connection or device.`,
      `${path}/${name}`,
    );
  }
  yield* validateForbiddenFields(document, "Notification documents", path);
  // These fields are also in the forbidden list, so a claimed authority is reported twice on
  // purpose of code: `authorized: true` gives the general finding above and then this specific
  // one.
  if (isPresent(document.authorized ?? document.authorizationTicket)) {
    yield finding(
      "client_claimed_authority",
      "Notification documents are not launch authority.",
      `${path}/authorized`,
    );
  }
  if (isPresent(state) && !isOneOf(NOTIFICATION_STATES, state)) {
    yield finding(
      "invalid_state",
      "notification state must be unread, read, dismissed, resolved, or expired.",
      `${path}/state`,
    );
  }
  if (isPresent(deepLink) && !isAllowlistedDeepLink(deepLink)) {
    yield finding("invalid_deep_link", DEEP_LINK_REFUSED, `${path}/deepLink`);
  }
  // The index becomes part of the location. With an empty `path`, a wrong kind in the second
  // action is reported at "/actions/1/kind".
  if (Array.isArray(actions)) {
    for (const [index, action] of actions.entries())
      yield* validateAction(action, `${path}/actions/${index}`);
  } else if (isPresent(actions)) {
    yield finding(UNSAFE, "actions must be an array of host-known commands.", `${path}/actions`);
  }
  // Zero is accepted as the lower bound; negative numbers and fractions are reported.
  if (isPresent(expiresAt) && !isIntegerBetween(expiresAt, 0)) {
    yield finding(
      "invalid_notification_expiration",
      "expiresAt must be a non-negative unix millisecond timestamp.",
      `${path}/expiresAt`,
    );
  }
}

function* validateAction(action: unknown, path: string): Findings {
  if (!isRecord(action)) {
    yield finding(UNSAFE, "Each notification action must be an object.", path);
    // Without a record there are no fields to read, so the remaining checks are skipped for this
    // action. The other actions are still examined.
    return;
  }
  yield* validateForbiddenFields(action, "Notification actions", path);
  // An absent kind is not reported here; a kind that is present must be the one the host knows.
  if (isPresent(action.kind) && action.kind !== HOST_KNOWN_ACTION_KIND) {
    yield finding("unknown_notification_action", ACTION_KIND_REFUSED, `${path}/kind`);
  }
  // `||` makes an empty `commandToken` give way to `token`, so either spelling is tested. A value
  // that is not a string is not examined by this check.
  const token = action.commandToken || action.token;
  if (typeof token === "string" && LOOKS_LIKE_URL.test(token)) {
    yield finding(UNSAFE, "Action command tokens cannot be URLs.", `${path}/commandToken`);
  }
}

/**
 * Shared by the document and its actions, which differ only in the subject of the message. Each
 * forbidden field gets its own finding at its own location.
 */
function* validateForbiddenFields(record: UnknownRecord, subject: string, path: string): Findings {
  for (const name of presentFields(record, FORBIDDEN_NOTIFICATION_ACTION_FIELDS)) {
    yield finding(
      UNSAFE,
      `${subject} cannot carry callback URLs, scripts, credentials, or client authority.`,
      `${path}/${name}`,
    );
  }
}
