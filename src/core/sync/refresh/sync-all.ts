/** Goes through every company, one bank after the other, and tells the windows of each step. */
import { emit } from '#bridge/events';
import { perRun } from '#core/base/lifecycle';
import { companyNameOf, primaryOf } from '#core/store/companies';
import { SERVICE_NAME } from '#shared/addresses';
import { SingleFlights, withTimeout } from '#shared/async';
import { nowIso } from '#shared/clock';
import { unique } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { isPresent } from '#shared/values';
import { isBankReady, ownClients, type RefreshSteps, readCompanies, refreshSteps } from './steps';

/** One slow bank must not hold up the rest. */
const STEP_TIMEOUT_MS = 90 * SECOND_MS;
/**
 * The names open the notes that people read, as in "The bank: " before an error.
 */
const STEP_NAMES = { bank: 'The bank', network: SERVICE_NAME };

interface Account {
  managedClientId: number;
  label: string;
}

type Step = keyof typeof STEP_NAMES;

export interface SyncAllState {
  running: boolean;
  /** Companies, like the total and the results. */
  done: number;
  total: number;
  current: (Account & { step: Step }) | null;
  startedAt: string | null;
  finishedAt: string | null;
  /** Whether the banks are refreshed too. */
  banks: boolean;
  results: (Account & { ok: boolean; note: string | null })[];
}

/**
 * Each run starts from a spread of this, so results of the run before don't linger.
 */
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

/**
 * The overrides are laid over fresh steps, so those of an earlier call are dropped.
 */
export function setSyncAllDeps(overrides: Partial<RefreshSteps> = {}): void {
  state().deps = { ...refreshSteps(), ...overrides };
}

export function syncAllStatus(): SyncAllState {
  // A copy, so that whoever receives it cannot change the progress kept here.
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
  // Both outcomes become a value, so the promise doesn't reject. A step that fails after its
  // timeout therefore leaves no unhandled rejection behind.
  const outcome = work().then(
    () => null,
    (error: unknown) => `${what}: ${errorText(error, 160)}`,
  );
  return withTimeout(outcome, STEP_TIMEOUT_MS, () => `${what} is taking longer — it carries on by itself`);
}

async function syncCompany(primaryId: number, accounts: readonly Account[], banks: boolean): Promise<void> {
  const { deps } = state();
  const notes: (string | null)[] = [];
  for (const account of accounts) {
    const mcId = account.managedClientId;
    // When the banks are left out, they aren't even asked whether they are ready.
    const withBank = banks && (await isBankReady(deps, mcId));
    if (withBank) notes.push(await runStep(account, 'bank', () => deps.refreshBank(mcId)));
  }
  const company = { managedClientId: primaryId, label: companyNameOf(primaryId) };
  // The sync answers its problem as text instead of throwing. Throwing it here lets runStep turn
  // it into a note like that of a failed bank.
  const networkNote = await runStep(company, 'network', async () => {
    const error = await deps.syncNetwork(primaryId);
    if (error) throw new Error(error);
  });
  // Two banks that are both late give the same sentence, which is shown once. With no notes the
  // joined text is empty and becomes null, which is what makes the company ok.
  const note = unique([...notes, networkNote].filter(isPresent)).join(' · ') || null;
  const { done, results } = state().progress;
  report({ done: done + 1, results: [...results, { ...company, ok: note === null, note }] });
}

async function syncAll(banks: boolean): Promise<SyncAllState> {
  await readCompanies();
  const accounts = ownClients().map(({ id, label }) => ({ managedClientId: id, label }));
  // Banks with the same primary form one company: three banks, two of which share a primary, give
  // a total of 2.
  const companies = Map.groupBy(accounts, ({ managedClientId }) => primaryOf(managedClientId));
  // The companies are read before this, so until then the status still shows the run before.
  report({ ...IDLE, running: true, total: companies.size, startedAt: nowIso(), banks });
  try {
    for (const [primaryId, own] of companies) await syncCompany(primaryId, own, banks);
  } finally {
    // Even if a company throws, the windows must not show a run that goes on for ever. The results
    // gathered so far stay.
    report({ running: false, current: null, finishedAt: nowIso() });
  }
  return syncAllStatus();
}

/** A call during a run joins that run. */
export function syncAllNow({ banks }: { banks: boolean }): Promise<SyncAllState> {
  // The banks option of a call that joins has no effect: the run keeps the choice it began with.
  return state().flights.run(null, () => syncAll(banks));
}
