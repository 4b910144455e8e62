/** The gate that every AI job passes, so that no device of a company pays twice for the same item. */

import { isUnasked, WAITING_WORDS, type WaitReason } from '#core/ai/errors';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { holdsBank } from '#core/bank/lease/state';
import { perRun } from '#core/base/lifecycle';
import { canAct, isInactive } from '#core/identity/access';
import { pulledOnce } from '#core/sharing/cursors';
import { scopeIds } from '#core/store/companies';
import { now } from '#shared/clock';
import { uniqueBy } from '#shared/collections';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { companyKeyOf, hasResult, networkUidOf, storedOf } from './index';
import { type Ran, type ResultKey, type RunResult, recordFailure, recordSuccess } from './recording';

/** How long a run waits for the company's log, which may hold its result already. A person waits less. */
const BARRIER_MS = 20 * SECOND_MS;
const USER_BARRIER_MS = 2 * SECOND_MS;
const WAIT_NOTE_MS = 10 * MINUTE_MS;

export type Origin = 'user' | 'auto';

export interface OnceKey extends ResultKey {
  /** A stored result counts only when it was made for the same `fp`. */
  fpStrict?: boolean;
  /** "user" when absent. */
  origin?: Origin;
  /** Runs even when a result is stored. */
  force?: boolean;
  /** Whether the job's own tables hold a result; asked only when the gate has no row. */
  has?: () => boolean;
}

/** A stored `out` may come from another device or an older version, so the caller narrows it. */
export type Outcome<Out> =
  | { status: 'stored'; out: unknown; gen: number | null; older: boolean }
  | { status: 'waiting'; why: WaitReason }
  | Ran<Out>;

type BatchItem = Pick<OnceKey, 'subject' | 'fp' | 'has'>;
type BatchBase = Omit<OnceKey, keyof BatchItem>;
/** Null stands for an item about which no model could be asked. One without any answer has failed. */
type BatchRun<Out> = (subjects: string[]) => Promise<Map<string, Omit<RunResult<Out>, 'ref'> | null>>;

export interface BatchOutcome<Out> {
  status: 'stored' | 'waiting' | 'ran';
  why?: WaitReason;
  ran: Map<string, Out | null>;
  /** The subjects that already had a result. */
  skipped: string[];
}

const flights = perRun(() => new Map<string, Promise<Outcome<unknown>>>());
const waits = perRun<{ last?: { why: WaitReason; at: number } }>(() => ({}));

/** The device that holds the company's bank does its automatic AI work; the others use its results. */
export function mayAutoProcessDefault(mcId: number): boolean {
  try {
    if (!networkUidOf(mcId)) return true;
    if (isInactive(mcId) || !(canAct(mcId, 'bank.hold') || canAct(mcId, 'docs.add'))) return false;
    return scopeIds(mcId).some(holdsBank);
  } catch {
    return false;
  }
}

/** Why automatic work is standing still, if it had to wait lately. */
export function lastWaitingNote(): string | null {
  const { last } = waits();
  return last && now() - last.at < WAIT_NOTE_MS ? WAITING_WORDS[last.why] : null;
}

function noteWait(why: WaitReason): WaitReason {
  waits().last = { why, at: now() };
  return why;
}

async function reasonToWait({ mcId, origin, force }: BatchBase): Promise<WaitReason | null> {
  const automatic = origin === 'auto' && !force;
  if (automatic && !mayAutoProcessDefault(mcId)) return noteWait('off-lease');
  const uid = networkUidOf(mcId);
  const pulled = !uid || (await pulledOnce(uid, automatic ? BARRIER_MS : USER_BARRIER_MS));
  return automatic && !pulled ? noteWait('barrier') : null;
}

function isDue({ mcId, task, subject, fp, fpStrict, has, force }: OnceKey): boolean {
  return force || !hasResult(mcId, task, subject, has, { value: fp, strict: fpStrict });
}

function storedOutcome({ mcId, task, subject }: OnceKey): Outcome<never> {
  const { row, older, out } = storedOf(mcId, task, subject);
  return { status: 'stored', out, gen: row?.gen ?? null, older };
}

function flightId({ mcId, task, subject }: OnceKey): string {
  return [companyKeyOf(mcId), task, subject].join('|');
}

/** Lets later callers share the run while it lasts. A forced run may take its place meanwhile. */
function register(id: string, flight: Promise<Outcome<unknown>>): void {
  const running = flights().set(id, flight);
  const release = (): void => {
    if (running.get(id) === flight) running.delete(id);
  };
  flight.then(release, release);
}

async function runOne<Out>(key: OnceKey, run: () => Promise<RunResult<Out>>): Promise<Outcome<Out>> {
  if (!isDue(key)) return storedOutcome(key);
  const { row: before } = storedOf(key.mcId, key.task, key.subject);
  const why = await reasonToWait(key);
  if (why) return { status: 'waiting', why };
  // Another device's result may have arrived during the wait.
  if (!isDue(key)) return storedOutcome(key);

  let result: RunResult<Out>;
  try {
    result = await run();
  } catch (error) {
    if (!isUnasked(error)) recordFailure(key, key.force);
    throw error;
  }
  waits().last = undefined;
  const { row } = storedOf(key.mcId, key.task, key.subject);
  // What people typed while the model was at it stands.
  if (row?.version === TYPED_VERSION && row.out !== before?.out) return storedOutcome(key);
  return recordSuccess(key, result);
}

/** Runs the job for one item, unless that has been done or is being done. A failure is passed on; the item's own is recorded. */
export async function once<Out>(key: OnceKey, run: () => Promise<RunResult<Out>>): Promise<Outcome<Out>> {
  const id = flightId(key);
  const running = key.force ? undefined : flights().get(id);
  if (running) {
    // One job has one type of result, which the map of all jobs cannot express.
    const shared = (await running) as Outcome<Out>;
    // Only automatic work waits: a person who joined such a run gets one of their own.
    return shared.status === 'waiting' && key.origin !== 'auto' ? once(key, run) : shared;
  }
  const flight = runOne(key, run);
  register(id, flight);
  return flight;
}

function flightsOf(keys: OnceKey[]): Promise<unknown>[] {
  return keys.flatMap((key) => (key.force ? [] : (flights().get(flightId(key)) ?? [])));
}

async function runBatch<Out>(keys: OnceKey[], run: BatchRun<Out>): Promise<Map<string, Ran<Out>>> {
  let answers: Awaited<ReturnType<BatchRun<Out>>>;
  try {
    answers = await run(keys.map((key) => key.subject));
  } catch (error) {
    if (!isUnasked(error)) for (const key of keys) recordFailure(key, key.force);
    throw error;
  }
  waits().last = undefined;
  const outcomes = new Map<string, Ran<Out>>();
  for (const key of keys) {
    const answer = answers.get(key.subject);
    if (answer) outcomes.set(key.subject, recordSuccess(key, answer));
    else if (answer === undefined) recordFailure(key, key.force);
  }
  return outcomes;
}

async function outcomeIn<Out>(batch: Promise<Map<string, Ran<Out>>>, subject: string): Promise<Ran<Out>> {
  const outcome = (await batch).get(subject);
  if (!outcome) throw new Error('no answer for this item');
  return outcome;
}

/** `once` for many items in one run, which is given only the subjects that are still to do. */
export async function onceBatch<Out>(
  base: BatchBase,
  items: BatchItem[],
  run: BatchRun<Out>,
): Promise<BatchOutcome<Out>> {
  const keys = uniqueBy(items, (item) => item.subject).map((item): OnceKey => ({ ...base, ...item }));
  const why = keys.some(isDue) ? await reasonToWait(base) : null;
  if (why) return { status: 'waiting', why, ran: new Map(), skipped: [] };

  let due = keys.filter(isDue);
  for (let running = flightsOf(due); running.length > 0; running = flightsOf(due)) {
    await Promise.allSettled(running);
    due = keys.filter(isDue);
  }
  const toDo = new Set(due);
  const skipped = keys.filter((key) => !toDo.has(key)).map((key) => key.subject);
  if (due.length === 0) return { status: 'stored', ran: new Map(), skipped };

  const batch = runBatch(due, run);
  for (const key of due) register(flightId(key), outcomeIn(batch, key.subject));
  const ran = new Map([...(await batch)].map(([subject, { out }]) => [subject, out]));
  return { status: 'ran', ran, skipped };
}
