/** A screen asks for a report, its series and a check of every bill together. They share one reading of the year. */
import { perRun } from '#core/base/lifecycle';
import { db } from '#core/store/db';
import { after } from '#shared/clock';
import { getOrCreate } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';

/** A year's money is large, and worth its memory only while someone is looking. */
const KEPT_MS = MINUTE_MS;

const held = perRun(() => ({ writes: -1, reads: new Map<string, Promise<unknown>>() }));

/**
 * Answers what `read` last answered under this key, unless the database has been written to since. Any write counts,
 * so no writer has to remember the budget. Callers share the answer, and must not change it.
 */
export function untilDataChanges<Answer>(key: readonly unknown[], read: () => Promise<Answer>): Promise<Answer> {
  const state = held();
  const writes = db().prepare<[], number>('SELECT total_changes()').pluck().get() ?? 0;
  if (writes !== state.writes) state.reads.clear();
  state.writes = writes;
  const name = JSON.stringify(key);
  return getOrCreate(state.reads, name, () => {
    const forget = () => state.reads.delete(name);
    const answer = read();
    answer.then(() => after(KEPT_MS, forget), forget);
    return answer;
  }) as Promise<Answer>;
}
