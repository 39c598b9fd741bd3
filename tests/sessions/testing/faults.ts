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
  const events = new Delays();
  const someSteps = () => 1 + random.below(MAX_DELAY_STEPS);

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
    const [isLost, isLate, isRepeated] = [fault < 2, fault === 2 || fault === 3, fault === 4];
    if (!isLost && !isLate) deliver();
    if (isLate || isRepeated) void events.wait(someSteps()).then(deliver);
  });

  return {
    /** One sound round trip, during which the requests under way make progress too. */
    async step(): Promise<void> {
      if (random.next() < HUB_DROP_RATE) platform.hub.drop();
      requests.step();
      events.step();
      await fetch(platform.origin + HEALTH_PATH).then((response) => response.text());
    },
    stopRequestFaults(): void {
      platform.interceptRequests();
      requests.end();
    },
    stop(): void {
      platform.interceptEvents();
      events.end();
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
