/*
 * Types the session and state that a gate view gets.
 */
import type { GateSession } from "../gateSession";
import type { GateState } from "../gateStore";

export interface GateViewProps {
  readonly session: GateSession;
  readonly state: GateState;
}
