/** A screen asks for a report, its series and a check of every bill together. They share one reading of the year. */
import { perRun } from '#core/base/lifecycle';
import { dataVersion } from '#core/store/db';
import { after, type Cancel } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';

/** A year's money is large, and worth its memory only while someone is looking. Each look keeps it again. */
const KEPT_MS = MINUTE_MS;

interface Shared {
  answer: Promise<unknown>;
  cancelForgetting: Cancel;
}

const held = perRun(() => ({ version: -1, reads: new Map<string, Shared>() }));

/** For a change that the database does not show. */
export function forgetSharedReads(): void {
  const { reads } = held();
  for (const { cancelForgetting } of reads.values()) cancelForgetting();
  reads.clear();
}

/**
 * Answers what `read` last answered under this key, unless the data has changed since. Any write to the database counts,
 * so no writer has to remember the budget; only a setting does not, so `read` must depend on none. Callers share the
 * answer, and must not change it.
 */
export function untilDataChanges<Answer>(key: readonly unknown[], read: () => Promise<Answer>): Promise<Answer> {
  const { reads, version } = held();
  const current = dataVersion();
  if (current !== version) forgetSharedReads();
  held().version = current;
  const name = JSON.stringify(key);
  const forget = () => void reads.delete(name);
  const known = reads.get(name);
  known?.cancelForgetting();
  const answer = known ? (known.answer as Promise<Answer>) : read();
  if (!known) answer.catch(forget);
  reads.set(name, { answer, cancelForgetting: after(KEPT_MS, forget) });
  return answer;
}
