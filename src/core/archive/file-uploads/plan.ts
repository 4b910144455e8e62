import { compareText } from '#shared/text';

export const UP_PER_PASS = 20;
/** The preferred company's head start, when others wait too. */
const PREFER_SHARE = 10;

/** Shares a pass between the companies' queues. The round goes on after `lastServed`, so that none is starved. */
export function planPass<Item>(
  queues: ReadonlyMap<string, readonly Item[]>,
  prefer: string | null,
  lastServed: string | null,
): { uid: string; item: Item }[] {
  const turnsOf = (uid: string) => (queues.get(uid) ?? []).map((item) => ({ uid, item }));
  const others = [...queues.keys()].filter((uid) => uid !== prefer).sort(compareText);
  const preferred = prefer === null ? [] : turnsOf(prefer);
  const plan = preferred.splice(0, others.length > 0 ? PREFER_SHARE : UP_PER_PASS);

  const following = others.findIndex((uid) => lastServed !== null && compareText(uid, lastServed) > 0);
  const start = Math.max(0, following);
  const ring = [...[...others.slice(start), ...others.slice(0, start)].map(turnsOf), preferred];
  while (plan.length < UP_PER_PASS && ring.some((turns) => turns.length > 0)) {
    plan.push(...ring.flatMap((turns) => turns.splice(0, 1)));
  }
  return plan.slice(0, UP_PER_PASS);
}
