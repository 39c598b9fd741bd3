/*
 * Records each question and answers it without a dialog, for tests. The answer is no until a test
 * sets another function.
 */
import type { Question } from "./index.web";

export type { Question };

/** The questions that were asked, oldest first. */
export const memoryQuestions: Question[] = [];

let answer: (question: Question) => Promise<boolean> | boolean = () => false;

export function answerMemoryQuestions(next: typeof answer): void {
  answer = next;
}

export async function ask(question: Question): Promise<boolean> {
  memoryQuestions.push(question);
  return answer(question);
}
