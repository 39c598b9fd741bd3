/** The requests of one turn that the user has not answered yet. */
import type { PermissionAnswer, QuestionAnswer } from "../sessions/hostedAccount";

type Answer = PermissionAnswer | QuestionAnswer;

interface OpenRequest {
  /** The field by which the expected kind of answer is recognised. */
  readonly answeredBy: "decision" | "state";
  resolve(answer: Answer): void;
  isShown: boolean;
}

export class OpenRequests {
  private readonly requests = new Map<string, OpenRequest>();
  /** How many steps of the turn run in parallel. */
  private branches = 1;
  private idleBranches = 0;

  constructor(private readonly onBlock: () => void) {}

  get isEmpty(): boolean {
    return this.requests.size === 0;
  }

  /** Nothing goes on until the user answers a request or stops the turn. */
  get blockTurn(): boolean {
    const shown = [...this.requests.values()].filter(({ isShown }) => isShown);
    return shown.length + this.idleBranches >= this.branches;
  }

  open<Expected extends Answer>(
    id: string,
    answeredBy: OpenRequest["answeredBy"],
  ): Promise<Expected> {
    return new Promise((resolve) => {
      this.requests.set(id, { answeredBy, resolve: resolve as never, isShown: false });
    });
  }

  shown(id: string): void {
    const request = this.requests.get(id);
    if (request) request.isShown = true;
    this.reportBlock();
  }

  answer(id: string, answer: Answer): boolean {
    const request = this.requests.get(id);
    if (!request || !(request.answeredBy in answer)) return false;
    this.requests.delete(id);
    request.resolve(answer);
    return true;
  }

  supersedeQuestions(): void {
    for (const [id, { answeredBy }] of this.requests) {
      if (answeredBy === "state") {
        this.answer(id, { state: "superseded", choiceId: null, text: null });
      }
    }
  }

  close(id: string): void {
    this.requests.delete(id);
  }

  /** Call it when a step has nothing left to do until the turn is stopped. */
  idle(): void {
    this.idleBranches += 1;
    this.reportBlock();
  }

  besideEachOther(steps: readonly (() => Promise<unknown>)[]): Promise<void>[] {
    let running = steps.length;
    this.branches += running - 1;
    return steps.map(async (step) => {
      try {
        await step();
      } finally {
        running -= 1;
        // The last step to finish leaves the count at 1, for the caller that goes on.
        if (running > 0) this.branches -= 1;
        this.reportBlock();
      }
    });
  }

  private reportBlock(): void {
    if (this.blockTurn) this.onBlock();
  }
}
