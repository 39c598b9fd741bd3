/*
 * Builds Shift paths and converts a ticket's five ids to and from text. TICKET_FIELDS fixes their
 * order both as path segments and as a single id joined with "~", and decodeTicketIdentity reads
 * both notations, for parseTicketEntityId and for the route parser. The parser also shares
 * isShiftServiceView with the path builder, so both accept the same pairs of service and view.
 */
import { isOneOf, lookUp } from "@zanvo/zoda/lib/records";
import { identitySegment, withDecodedIds } from "../routeSegments";
import {
  SHIFT_ENTITY_TYPES,
  SHIFT_PREFIX,
  SHIFT_SERVICE_VIEWS,
  type ShiftSection,
} from "../routeVocabulary";

/** The five ids that together name one record of Shift's tickets section. */
export interface ShiftTicketIdentity {
  readonly packageId: string;
  readonly providesId: string;
  readonly sourceId: string;
  readonly collectionId: string;
  readonly recordId: string;
}

/**
 * The order is part of both notations and has to agree with the destructuring in
 * decodeTicketIdentity.
 */
const TICKET_FIELDS = ["packageId", "providesId", "sourceId", "collectionId", "recordId"] as const;

export function shiftRoutePath(section: ShiftSection, ticket?: ShiftTicketIdentity | null): string {
  if (!ticket) return `${SHIFT_PREFIX}/${section}`;
  if (section !== "tickets") throw new Error("Only Shift ticket routes accept a record identity.");
  return `${SHIFT_PREFIX}/tickets/${TICKET_FIELDS.map((field) => identitySegment(ticket[field], field)).join("/")}`;
}

export function shiftEntityRoutePath(entityType: string, entityId: string): string {
  if (!isOneOf(SHIFT_ENTITY_TYPES, entityType)) throw new Error("Unsupported Shift entity type.");
  return `${SHIFT_PREFIX}/entity/${entityType}/${identitySegment(entityId, "entityId")}`;
}

export function isShiftServiceView(service: string, view: string): boolean {
  return lookUp<readonly string[]>(SHIFT_SERVICE_VIEWS, service)?.includes(view) ?? false;
}

export function shiftServiceRoutePath(service: string, view: string): string {
  if (!isShiftServiceView(service, view)) throw new Error("Unsupported Shift service view.");
  return `${SHIFT_PREFIX}/services/${service}/${view}`;
}

/** The ticket's identity as a single id. */
export function ticketEntityId(ticket: ShiftTicketIdentity): string {
  // encodeURIComponent leaves "~" alone, so it is escaped by hand to keep it free as the
  // separator. The ids "~" and "A/1" become "%7E~A%2F1".
  return TICKET_FIELDS.map((field) =>
    encodeURIComponent(ticket[field]).replaceAll("~", "%7E"),
  ).join("~");
}

export function parseTicketEntityId(text: string): ShiftTicketIdentity | null {
  return decodeTicketIdentity(text.split("~"));
}

export function decodeTicketIdentity(parts: readonly string[]): ShiftTicketIdentity | null {
  if (parts.length !== TICKET_FIELDS.length) return null;
  // The length has been checked, so the "" defaults matter to the type checker, not to an
  // incomplete ticket.
  const [packageId = "", providesId = "", sourceId = "", collectionId = "", recordId = ""] = parts;
  return withDecodedIds({}, { packageId, providesId, sourceId, collectionId, recordId });
}
