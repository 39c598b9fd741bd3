/** The words and tones with which a row presents a notification. */
import { capitalized } from "@zanvo/zoda/lib/text";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { formatNotificationAge } from "@zanvo/zoda/sessionMarks/ages";
import { notificationSourceName } from "../actionable/center/drawerItems";
import {
  type ActionableNotification,
  type ActionableNotificationAction,
  isTerminal,
  type NotificationSeverity,
} from "../actionable/items/itemTypes";
import { isExecutionCommunicationCategory } from "../delivery/notificationTiers";
import { isNeedsYouHeadsUpCategory } from "../live/liveCategories";
import { isWorkflowRun } from "./targetRoutes";

const SEPARATOR = " · ";
const DECISION_PROMPT =
  "A workflow is waiting for your decision. Review the request before answering.";
const RUN_FAILURE = /^(?:A workflow run failed|Reason): ([a-z][a-z0-9_ ]*)\.?$/;
const AFFIRMING_CHOICES = ["approve", "accept", "continue"];

export interface RowText {
  readonly headline: string;
  readonly subline: string;
  /** Names the row for assistive technology and in its single-line form. */
  readonly label: string;
  readonly age: string;
  readonly status: { readonly label: string; readonly tone: "warn" | "success" | "neutral" } | null;
}

export function notificationNeedsYou(item: ActionableNotification): boolean {
  return item.visibility === "responder" && !isTerminal(item) && item.actions.length > 0;
}

/**
 * Also true of a question without buttons, which the user answers on the computer, and of the
 * client's own entries about open requests, which stay unread until the request is settled.
 */
export function waitsForUser(item: ActionableNotification): boolean {
  if (item.localOnly) return item.state === "unread" && isNeedsYouHeadsUpCategory(item.category);
  return notificationNeedsYou(item) || isOpenTask(item);
}

/**
 * Whether the notification is the only place where its text can be read. No transcript shows what an agent
 * reports to the user in this way.
 */
export function holdsOnlyCopy(item: ActionableNotification, canOpen: boolean): boolean {
  const { category } = item;
  return !canOpen || category === "agent.contact" || isExecutionCommunicationCategory(category);
}

/** Only choices without typed input get a button, and every task has two choices or more. */
export function missingAnswersHint(item: ActionableNotification): string | null {
  if (!isOpenTask(item) || item.actions.length > 1) return null;
  if (item.actions.length === 0) return "Answer this question on your computer.";
  return clientTarget() === "phone" ? "For another answer, use your computer." : null;
}

function isOpenTask(item: ActionableNotification): boolean {
  return item.resourceKind === "human-task" && item.visibility === "responder" && !isTerminal(item);
}

/** Runs and health checks notify only of failures, though the server may send them as "info". */
export function displaySeverity(item: ActionableNotification): NotificationSeverity {
  const reportsFailure = isWorkflowRun(item) || item.resourceKind === "health-finding";
  return item.severity === "info" && reportsFailure ? "error" : item.severity;
}

export function isFlowTask({ resourceKind, deepLink }: ActionableNotification): boolean {
  return resourceKind === "human-task" && Boolean(deepLink?.includes("/flow/"));
}

export function runNotificationName(title: string): string {
  const name = title.replace(/^Run failed:\s*/, "");
  return /\sfailed$/.test(name) ? name.slice(0, -"failed".length).trimEnd() : name;
}

export function runNotificationDetail(body: string): string {
  const reason = RUN_FAILURE.exec(body.trim())?.[1];
  return reason ? `${capitalized(reason.replaceAll("_", " "))}.` : body;
}

export function rowText(
  item: ActionableNotification,
  targetTitle: string | null,
  canRespond: boolean,
  now: number,
): RowText {
  const headline = isWorkflowRun(item)
    ? targetTitle || runNotificationName(item.title)
    : item.title;
  const secondaryTitle = targetTitle === headline ? null : targetTitle;
  const sourceName = isFlowTask(item) ? "Zanvo Flow" : notificationSourceName(item);
  const age = formatNotificationAge(item.occurredAt, now);
  return {
    headline,
    subline: joined(secondaryTitle, detailOf(item, canRespond)) || (sourceName ?? ""),
    label: joined(headline, secondaryTitle),
    age: /^\d+[mhd]$/.test(age) ? `${age} ago` : age,
    status: statusOf(item, canRespond),
  };
}

export function responseLabel({ choiceId, label }: ActionableNotificationAction): string {
  if (label.toLowerCase() !== choiceId) return label;
  if (choiceId === "approve") return "Yes, approve";
  return choiceId === "reject" ? "No, reject" : label;
}

export function actionVariant(
  action: ActionableNotificationAction,
  item: ActionableNotification,
): "danger" | "primary" | "secondary" {
  if (action.destructive || action.choiceId === "reject") return "danger";
  return AFFIRMING_CHOICES.includes(action.choiceId) || item.actions.length === 1
    ? "primary"
    : "secondary";
}

function detailOf(item: ActionableNotification, canRespond: boolean): string | null {
  if (item.body) return isWorkflowRun(item) ? runNotificationDetail(item.body) : item.body;
  return isFlowTask(item) && canRespond ? DECISION_PROMPT : null;
}

function statusOf(item: ActionableNotification, canRespond: boolean): RowText["status"] {
  if (canRespond) return { label: "Needs your input", tone: "warn" };
  if (item.resolvedChoiceId)
    return { label: answerGiven(item, item.resolvedChoiceId), tone: "success" };
  return isTerminal(item) ? { label: capitalized(item.state), tone: "neutral" } : null;
}

function answerGiven({ actions }: ActionableNotification, answer: string): string {
  const label = actions.find(({ choiceId }) => choiceId === answer)?.label;
  if (label && label.toLowerCase() !== answer) return `Chose “${label}”`;
  // Without its answers, a question may only know an id such as "choice_7f3a2b".
  return /^[a-z-]+$/i.test(answer) ? `Chose ${answer}` : "Answered";
}

/** Some notifications name their session in the body as well. */
function joined(...parts: readonly (string | null)[]): string {
  return [...new Set(parts)].filter(Boolean).join(SEPARATOR);
}
