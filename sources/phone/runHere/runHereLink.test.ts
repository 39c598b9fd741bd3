/*
 * Checks which links count as Run here and which handlers a startup sequence calls. `follow`
 * scripts the mocked link functions, runs `followStartupLinks` against them and returns the
 * handler calls in order, so a test can state a launch link, later links and an initial link and
 * compare one list.
 */
import { initialLink, launchLink, onLink } from "@zanvo/zoda/platform/links";
import { expect, test, vi } from "vitest";
import { followStartupLinks, isRunHereLink } from "./runHereLink";

vi.mock("@zanvo/zoda/platform/links");

const RUN_HERE = "zanvocode:///run-here";
const DEMO = "zanvocode:///review-demo";

test.each([
  [RUN_HERE, true],
  ["zanvocode:/run-here?x=1#y", true],
  ["zanvocode://host/run-here", true],
  ["zanvocode://run-here", false],
  ["zanvocode:///run-here/", false],
  ["https://zanvo.example/run-here", false],
  ["run-here", false],
  [null, false],
])("%j is a Run here link: %s", (link, isRunHere) => {
  expect(isRunHereLink(link)).toBe(isRunHere);
});

/** Returns the handler calls for an app that is launched and then opened with these links. */
async function follow(links: {
  readonly launch?: string | Error;
  readonly events?: readonly string[];
  readonly initial?: string;
  readonly stop?: boolean;
}): Promise<string[]> {
  const calls: string[] = [];
  let send: (link: string) => void = () => undefined;
  vi.mocked(onLink).mockImplementation((listener) => {
    send = listener;
    return () => undefined;
  });
  vi.mocked(launchLink).mockImplementation(() => {
    // Makes `readLaunchLink` return null, which leaves the choice to `initialLink`.
    if (links.launch instanceof Error) throw links.launch;
    return links.launch ?? null;
  });
  vi.mocked(initialLink).mockResolvedValue(links.initial ?? null);
  const stop = followStartupLinks({
    onRunHere: () => calls.push("run here"),
    onExploreDemo: () => calls.push("demo"),
  });
  // These are sent synchronously, before the `initialLink` promise can call back, so they come
  // first.
  links.events?.forEach(send);
  if (links.stop) stop();
  // A timer fires after the pending promise callbacks, so the initial link has been handled or
  // ignored by now.
  await new Promise((resolve) => setTimeout(resolve));
  return calls;
}

test("the app follows the link that started it, once", async () => {
  expect(await follow({ launch: DEMO, initial: RUN_HERE })).toEqual(["demo"]);
  expect(await follow({ launch: RUN_HERE, initial: RUN_HERE })).toEqual(["run here"]);
  expect(await follow({ launch: new Error("Unknown."), initial: DEMO })).toEqual(["demo"]);
  expect(await follow({ initial: RUN_HERE, stop: true })).toEqual([]);
});

test("a link received while running can only start Run here, and overrides the launch link", async () => {
  expect(await follow({ events: [RUN_HERE, DEMO, RUN_HERE], initial: DEMO })).toEqual([
    "run here",
    "run here",
  ]);
  // An unrelated link calls no handler but still sets `isOver`, so the initial link is dropped.
  expect(await follow({ events: ["zanvocode:///other"], initial: RUN_HERE })).toEqual([]);
});
