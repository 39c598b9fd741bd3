/**
 * Finds out which news of a subject is the newest, when none carries a version. An event is as old as
 * its arrival and a response as old as its request, since events can overtake the response.
 */
export class NewsOrder {
  private time = 0;
  private readonly newest = new Map<string, number>();

  /** Call it when a request leaves. */
  now(): number {
    this.time += 1;
    return this.time;
  }

  /** False when newer news of the subject was accepted before. */
  accept(subject: string, time = this.now()): boolean {
    if (time < (this.newest.get(subject) ?? 0)) return false;
    this.newest.set(subject, time);
    return true;
  }

  clear(): void {
    this.newest.clear();
  }
}
