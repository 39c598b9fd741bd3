/** Seeded faults of the network. Delays are counted in steps of the test, not in time. */
import { seededRandom } from "@zanvo/zoda/testing/seededRandom";
import {
  lostResponse,
  type TestPlatform,
  unavailableResponse,
} from "../../../dev/platform/testing/testPlatform";

const MAX_DELAY_STEPS = 12;
const HUB_DROP_RATE = 0.03;
const HEALTH_PATH = "/v1/system/health";

export function injectFaults(platform: TestPlatform, seed: number) {
  const random = seededRandom(~seed);
  const requests = new Delays();
  const someSteps = () => 1 + random.below(MAX_DELAY_STEPS);
  /** Events that a slow connection holds up, in order. */
  let held: (() => void)[] = [];

  platform.interceptRequests(async (request, proceed) => {
    if (request.url.endsWith(HEALTH_PATH)) return proceed();
    const fault = random.below(20);
    if (fault === 0) return unavailableResponse();
    if (fault === 1) await requests.wait(someSteps());
    const response = await proceed();
    if (fault === 2) return lostResponse();
    if (fault === 3) return unavailableResponse();
    if (fault >= 16) await requests.wait(someSteps());
    return response;
  });
  platform.interceptEvents((_event, deliver) => {
    const fault = random.below(10);
    if (held.length === 0 && fault === 0) void requests.wait(someSteps()).then(release);
    if (held.length > 0 || fault === 0) held.push(deliver);
    else deliver();
    if (fault === 1) deliver();
  });

  function release(): void {
    for (const deliver of held.splice(0)) deliver();
  }

  return {
    /** One sound round trip, during which the requests under way make progress too. */
    async step(): Promise<void> {
      if (random.next() < HUB_DROP_RATE) {
        // Whatever the connection still held up is lost with it.
        held = [];
        platform.hub.drop();
      }
      requests.step();
      await fetch(platform.origin + HEALTH_PATH).then((response) => response.text());
    },
    stop(): void {
      platform.interceptRequests();
      platform.interceptEvents();
      requests.end();
      release();
    },
  };
}

class Delays {
  private waiting: { stepsLeft: number; readonly release: () => void }[] = [];
  private ended = false;

  async wait(stepsLeft: number): Promise<void> {
    if (!this.ended)
      await new Promise<void>((release) => this.waiting.push({ stepsLeft, release }));
  }

  step(): void {
    for (const delay of this.waiting) if (--delay.stepsLeft === 0) delay.release();
    this.waiting = this.waiting.filter(({ stepsLeft }) => stepsLeft > 0);
  }

  end(): void {
    this.ended = true;
    for (const { release } of this.waiting.splice(0)) release();
  }
}
