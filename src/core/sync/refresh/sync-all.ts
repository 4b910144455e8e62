/** Goes through every managed client, one after the other, and tells the windows of each step. */
import { emit } from '#bridge/events';
import { perRun } from '#core/base/lifecycle';
import { isInactive } from '#core/identity/access';
import * as managed from '#core/store/managed-clients';
import { SERVICE_NAME } from '#shared/addresses';
import { SingleFlights, withTimeout } from '#shared/async';
import { nowIso } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { isPresent } from '#shared/values';
import { isBankReady, type RefreshSteps, readCompanies, refreshSteps } from './steps';

/** One slow bank must not hold up the rest. */
const STEP_TIMEOUT_MS = 90 * SECOND_MS;
const STEP_NAMES = { bank: 'The bank', network: SERVICE_NAME };

interface Account {
  managedClientId: number;
  label: string;
}

type Step = keyof typeof STEP_NAMES;

export interface SyncAllState {
  running: boolean;
  done: number;
  total: number;
  current: (Account & { step: Step }) | null;
  startedAt: string | null;
  finishedAt: string | null;
  /** Whether the banks are refreshed too. */
  banks: boolean;
  results: (Account & { ok: boolean; note: string | null })[];
}

const IDLE: SyncAllState = {
  running: false,
  done: 0,
  total: 0,
  current: null,
  startedAt: null,
  finishedAt: null,
  banks: false,
  results: [],
};

const state = perRun(() => ({
  deps: refreshSteps(),
  progress: IDLE,
  flights: new SingleFlights<null, SyncAllState>(),
}));

export function setSyncAllDeps(overrides: Partial<RefreshSteps> = {}): void {
  state().deps = { ...refreshSteps(), ...overrides };
}

export function syncAllStatus(): SyncAllState {
  return structuredClone(state().progress);
}

function report(changes: Partial<SyncAllState>): void {
  state().progress = { ...state().progress, ...changes };
  emit('syncAllProgress', syncAllStatus());
}

/** Answers the sentence for a step that failed or is late, else null. */
function runStep(account: Account, step: Step, work: () => Promise<void>): Promise<string | null> {
  const what = STEP_NAMES[step];
  report({ current: { ...account, step } });
  const outcome = work().then(
    () => null,
    (error: unknown) => `${what}: ${errorText(error, 160)}`,
  );
  return withTimeout(outcome, STEP_TIMEOUT_MS, () => `${what} is taking longer — it carries on by itself`);
}

async function syncAccount(account: Account, banks: boolean): Promise<void> {
  const { deps } = state();
  const mcId = account.managedClientId;
  const withBank = banks && (await isBankReady(deps, mcId));
  const bankNote = withBank ? await runStep(account, 'bank', () => deps.refreshBank(mcId)) : null;
  const networkNote = await runStep(account, 'network', async () => {
    const error = await deps.syncNetwork(mcId);
    if (error) throw new Error(error);
  });
  const note = [bankNote, networkNote].filter(isPresent).join(' · ') || null;
  const { done, results } = state().progress;
  report({ done: done + 1, results: [...results, { ...account, ok: note === null, note }] });
}

async function syncAll(banks: boolean): Promise<SyncAllState> {
  await readCompanies();
  const clients = managed.list().filter(({ id }) => !isInactive(id));
  report({ ...IDLE, running: true, total: clients.length, startedAt: nowIso(), banks });
  try {
    for (const { id, label } of clients) await syncAccount({ managedClientId: id, label }, banks);
  } finally {
    report({ running: false, current: null, finishedAt: nowIso() });
  }
  return syncAllStatus();
}

/** A call during a run joins that run. */
export function syncAllNow({ banks }: { banks: boolean }): Promise<SyncAllState> {
  return state().flights.run(null, () => syncAll(banks));
}
