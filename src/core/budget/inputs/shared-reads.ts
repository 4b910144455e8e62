/** A screen asks for a report, its series and a check of every bill together. They share one reading of the year. */
import { AsyncLocalStorage } from 'node:async_hooks';
import { perRun } from '#core/base/lifecycle';
import { dataVersion } from '#core/store/db';
import { ecbTables } from '#core/store/exchange-rates';
import { after, type Cancel } from '#shared/clock';
import { getOrCreate } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';

/** A year's money is large, and worth its memory only while someone goes through the tabs. Each look keeps it again. */
const KEPT_MS = 5 * MINUTE_MS;

interface Shared {
  answer: Promise<unknown>;
  cancelForgetting: Cancel;
}

type SharedReads = Map<string, Shared>;

const held = perRun(() => ({ version: -1, rates: ecbTables(), reads: new Map() as SharedReads }));

/** For a change that the database does not show. */
export function forgetSharedReads(): void {
  for (const { cancelForgetting } of held().reads.values()) cancelForgetting();
  held().reads = new Map();
}

/** Another map once anything has changed. */
function presentReads(): SharedReads {
  const current = { version: dataVersion(), rates: ecbTables() };
  if (current.version !== held().version || current.rates !== held().rates) forgetSharedReads();
  Object.assign(held(), current);
  return held().reads;
}

function shared<Answer>(reads: SharedReads, name: string, read: () => Promise<Answer>): Promise<Answer> {
  const forget = () => void reads.delete(name);
  const known = reads.get(name);
  known?.cancelForgetting();
  const answer = known ? (known.answer as Promise<Answer>) : read();
  if (!known) answer.catch(forget);
  reads.set(name, { answer, cancelForgetting: after(KEPT_MS, forget) });
  return answer;
}

interface View {
  /** What was shared when it began to read. */
  began?: SharedReads;
  /** Null once it has ended. What it has set going in the background may live on. */
  reads: Map<string, Promise<unknown>> | null;
}

const viewUnderWay = new AsyncLocalStorage<View>();

/**
 * What `work` asks of `untilDataChanges` is read once for all of it, also while others write: as a long history arrives,
 * each part of a screen would otherwise read the year anew. Only for what is shown. Whoever acts on it must read afresh.
 */
export async function readingOnce<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  const view: View = { reads: new Map() };
  try {
    return await viewUnderWay.run(view, work);
  } finally {
    view.reads = null;
  }
}

/**
 * Answers what `read` last answered under this key, unless the data has changed since. Any write to the database counts,
 * so no writer has to remember the budget. Of the settings only the exchange rates do, so `read` must depend on no other. Callers share the
 * answer, and must not change it.
 */
export function untilDataChanges<Answer>(key: readonly unknown[], read: () => Promise<Answer>): Promise<Answer> {
  const name = JSON.stringify(key);
  const present = presentReads();
  const view = viewUnderWay.getStore();
  if (!view?.reads) return shared(present, name, read);
  view.began ??= present;
  // After a change it rests on what the view has read before, and is nobody else's.
  const readHere = () => (view.began === present ? shared(present, name, read) : read());
  return getOrCreate(view.reads, name, readHere) as Promise<Answer>;
}
