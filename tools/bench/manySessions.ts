/** What an account's other sessions cost the one that is open. */
import { setTimeout as delay } from "node:timers/promises";
import { createAccountHost } from "./support/accountHost";
import { type EncryptedSession, encryptSession } from "./support/encryptedSessions";
import { median, milliseconds } from "./support/timing";

const ROUNDS = 5;
const MANY = 500;
const FEW = 5;
const OPEN_ROWS = 400;
const ROWS = 20;
/** Until the signed-in interface has mounted, and shows the session. */
const MOUNT_MS = 100;

/** A working agent adds a row and streams a piece of text in turn. */
const WORKING = 30;
/**
 * Together with the working ones, this makes an account of 200 sessions.
 */
const IDLE = 170;
const WORK_MS = 12_000;
const EVENT_GAP_MS = 100;

export async function run() {
  const open = await encryptSession("open", OPEN_ROWS);
  const others: EncryptedSession[] = [];
  // Starts at 1 because the open session is one of the 500.
  for (let index = 1; index < MANY; index += 1)
    others.push(await encryptSession(`other${index}`, ROWS));
  return [await measureOpening(open, others), await countRequests()];
}

async function measureOpening(open: EncryptedSession, others: readonly EncryptedSession[]) {
  const rounds: { many: number; few: number }[] = [];
  // Each round times both sizes one after the other and yields its own ratio, so a load that lasts
  // for a whole round affects both sides. The open session is added later, which is why 4 others
  // make an account of 5.
  for (let round = 0; round < ROUNDS; round += 1) {
    rounds.push({
      few: await timeToRead(open, others.slice(0, FEW - 1)),
      many: await timeToRead(open, others),
    });
  }
  const time = (side: "many" | "few") => median(rounds.map((round) => round[side])).toFixed(0);
  return {
    name: `unlock to a readable transcript, ${MANY} sessions against ${FEW}`,
    ratio: median(rounds.map(({ many, few }) => many / few)),
    detail: `${time("many")} ms against ${time("few")} ms`,
    aim: 1.5,
  };
}

async function timeToRead(
  open: EncryptedSession,
  others: readonly EncryptedSession[],
): Promise<number> {
  const account = createAccountHost([...others, open]);
  const { store, sessions } = account.host;
  const isReadable = () =>
    store.getSnapshot().sessionMessages.get(open.id)?.loadState.status === "ready";
  const time = await milliseconds(async () => {
    await account.open();
    // This fixed wait is part of the time on both sides.
    await delay(MOUNT_MS);
    sessions.onSessionVisible(open.id);
    // Readiness is checked only when the store changes. Nothing may be awaited between asking for
    // the session and subscribing, or the change that matters could pass unseen.
    await new Promise<void>((resolve) => {
      const stop = store.subscribe(() => {
        if (!isReadable()) return;
        stop();
        resolve();
      });
    });
  });
  account.close();
  return time;
}

async function countRequests() {
  const sessions: EncryptedSession[] = [];
  for (let index = 0; index < WORKING + IDLE; index += 1)
    sessions.push(await encryptSession(`busy${index}`, index < WORKING ? 100 : ROWS));
  const account = createAccountHost(sessions);
  const working = sessions.slice(0, WORKING);
  // These sessions have 100 encrypted rows but start with 20 of them visible. The loop below runs
  // 120 steps, and a row in every second step brings them to 80, so they don't run out.
  for (const { id } of working) account.rowCounts.set(id, ROWS);
  await account.open();
  await delay(2000);

  // Drops the requests made by opening the account. The array is emptied in place because the host
  // keeps adding to this same one.
  account.requests.length = 0;
  let events = 0;
  for (let step = 0; step * EVENT_GAP_MS < WORK_MS; step += 1) {
    for (const [index, { id }] of working.entries()) {
      events += 1;
      // Neighbours are out of step: at step 0 the agents with an even index add a row while the
      // others report activity, and at step 1 they swap.
      if ((step + index) % 2 === 0) {
        // The row has to exist before the update announces it, so that a fetch set off by the
        // update finds it.
        account.rowCounts.set(id, (account.rowCounts.get(id) ?? 0) + 1);
        account.sendUpdate({ t: "new-message", sid: id });
      } else account.sendEvent({ type: "activity", id, active: true, thinking: true });
    }
    await delay(EVENT_GAP_MS);
  }
  // Leaves time for requests that the last events set off with a delay.
  await delay(2000);
  const requests = account.requests.length;
  account.close();
  return {
    name: "requests for each event of a busy account",
    ratio: requests / events,
    detail: `${requests} requests, ${events} events of ${WORKING} agents at work`,
    aim: 0.1,
  };
}
