/** Changes for tests of the sync log: made here, or played by a colleague's Mac on the stand-in. */
import { randomUUID } from 'node:crypto';
import { queueEntry } from '#core/sharing/outbox';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import type { Passage } from '#sandbox/frame/traffic';
import type { Sandbox } from '#sandbox/sandbox';
import { sleep } from '#shared/clock';
import { range } from '#shared/collections';

export const AURELIA = DEMO_COMPANIES.aurelia.uid;
export const HOLDING = DEMO_COMPANIES.holding.uid;

/** 400 kilobits a second. */
const BYTES_PER_MS = 50;

/** Spread into `network.log.write` for an entry of another Mac. */
export const FROM_COLLEAGUE = { personUid: DEMO_PEOPLE.operator.uid, device: `qz:device:${'c'.repeat(64)}` };

/** Spread into the options of `startSignedIn`: the logs then begin without the people's memberships. */
export const EMPTY_LOGS = { prepare: ({ network }: Sandbox) => network.log.clear() };

/** Adds entries of a type that every role reads and that is only kept as state. */
export function writeVessels({ network }: Sandbox, companyUid: string, count: number) {
  return range(count).map((index) =>
    network.log.write(companyUid, {
      ...FROM_COLLEAGUE,
      type: 'vessel',
      object: `qz:vessel:${randomUUID()}`,
      state: { name: `Tender ${index}` },
    }),
  );
}

/** Queues a change that any member may make, and answers its object. */
export function queueLayout(mcId: number, columns = 2, object = `qz:rec:${randomUUID()}`): string {
  queueEntry({ mcId, object, type: 'rec.dashboard_layout', state: { body: { columns } } });
  return object;
}

/** Queues such a history as a large company first sends. Each entry has a note of so many characters. */
export function queueHistory(mcId: number, count: number, length: number): void {
  for (const index of range(count)) {
    const state = { name: `Tender ${index}`, note: 'x'.repeat(length) };
    queueEntry({ mcId, type: 'vessel', object: `qz:vessel:${randomUUID()}`, state });
  }
}

/** The next calls with entries go over a yacht's line, by way of a station that takes them at once and passes them on slowly. */
export function sendSlowly(sandbox: Sandbox, calls: number): void {
  async function carry({ seen, wait, proceed }: Passage) {
    await wait(sleep(seen.body.length / BYTES_PER_MS));
    return proceed();
  }
  for (const _call of range(calls)) sandbox.intercept('POST /entries', carry);
}
