/** Whether the live summary notification is showing, and with which tasks. Its publisher writes this. */
let active = false;
let taskIds: readonly string[] = [];

export function isZanvoLiveSummaryActive(): boolean {
  return active;
}

export function setZanvoLiveSummaryActive(isActive: boolean): void {
  active = isActive;
}

export function setZanvoLiveSummaryTaskIds(ids: readonly string[]): void {
  taskIds = [...ids];
}

export function zanvoLiveSummaryKeepsOtherTasks(sessionId: string): boolean {
  return active && taskIds.some((id) => id !== sessionId);
}
