/** Brings one company, or all of them, up to date now: the banks, the vault and the sync. */
import { emit } from '#bridge/events';
import { perRun } from '#core/base/lifecycle';
import { isInactive } from '#core/identity/access';
import { primaryOf, scopeIds } from '#core/store/companies';
import { orElse } from '#core/store/guarded';
import { nowIso } from '#shared/clock';
import { sumBy, unique } from '#shared/collections';
import { errorText } from '#shared/errors';
import { maxIso } from '#shared/stamps';
import { pushStatus } from '../pass/status';
import { hasLapsed } from '../status';
import { pullVault } from '../vault/pull';
import { isBankReady, ownClients, type RefreshSteps, readCompanies, refreshSteps } from './steps';

const ALL = -1;

type BankOutcome = 'refreshed' | 'failed' | 'skipped';

interface RefreshResult {
  /** When a refresh last went through. A failed one has brought nothing up to date. */
  at: string | null;
  ok: boolean;
  failedFiles: number;
  error: string | null;
  bank: BankOutcome;
}

/** `ok` and `bank` are null before the first refresh, and `at` before the first good one. */
export interface CompanyRefreshState {
  /** The company's primary; null for all companies. */
  managedClientId: number | null;
  running: boolean;
  at: string | null;
  ok: boolean | null;
  failedFiles: number;
  error: string | null;
  /** The person's sign-in has ended, so the network service answers nothing. */
  needsSignIn: boolean;
  bank: BankOutcome | null;
}

interface RefreshDeps extends RefreshSteps {
  /** Answers how many files failed to come. */
  pullVault(primaryId: number): Promise<number>;
}

function defaultDeps(): RefreshDeps {
  return {
    ...refreshSteps(),
    pullVault: async (primaryId) => (await pullVault(primaryId)).filesFailed ?? 0,
  };
}

const state = perRun(() => ({
  deps: defaultDeps(),
  last: new Map<number, RefreshResult>(),
  running: new Map<number, Promise<CompanyRefreshState>>(),
}));

export function setRefreshDeps(overrides: Partial<RefreshDeps> = {}): void {
  state().deps = { ...defaultDeps(), ...overrides };
}

function targetOf(mcId: number | null): number {
  return mcId === null ? ALL : primaryOf(mcId);
}

function statusOf(target: number): CompanyRefreshState {
  const last = state().last.get(target);
  const syncedAt = target === ALL ? null : orElse(null, () => pushStatus(target).lastOkAt);
  return {
    managedClientId: target === ALL ? null : target,
    running: state().running.has(target),
    at: maxIso(last?.at, syncedAt),
    ok: last?.ok ?? null,
    failedFiles: last?.failedFiles ?? 0,
    error: last?.error ?? null,
    needsSignIn: hasLapsed(),
    bank: last?.bank ?? null,
  };
}

export function companyRefreshStatus(mcId: number | null): CompanyRefreshState {
  return statusOf(targetOf(mcId));
}

function together(outcomes: BankOutcome[]): BankOutcome {
  if (outcomes.includes('failed')) return 'failed';
  return outcomes.includes('refreshed') ? 'refreshed' : 'skipped';
}

async function refreshBanks(primaryId: number, deps: RefreshDeps): Promise<BankOutcome> {
  const outcomes: BankOutcome[] = [];
  for (const mcId of scopeIds(primaryId)) {
    if (isInactive(mcId) || !(await isBankReady(deps, mcId))) continue;
    try {
      await deps.refreshBank(mcId);
      outcomes.push('refreshed');
    } catch {
      // The bank's own status says why.
      outcomes.push('failed');
    }
  }
  return together(outcomes);
}

function timeOf(target: number, ok: boolean): string | null {
  return ok ? nowIso() : (state().last.get(target)?.at ?? null);
}

async function refreshOne(primaryId: number): Promise<RefreshResult> {
  const { deps, last } = state();
  const bank = await refreshBanks(primaryId, deps);
  const syncError = await deps.syncNetwork(primaryId).catch((failure: unknown) => errorText(failure, 200));
  const nothing = { failedFiles: 0, error: null };
  // The vault waits long for a service that doesn't answer.
  const vault = syncError
    ? nothing
    : await deps.pullVault(primaryId).then(
        (failedFiles) => ({ ...nothing, failedFiles }),
        (failure: unknown) => ({ ...nothing, error: errorText(failure, 200) }),
      );
  const error = syncError || vault.error;
  const ok = !error && vault.failedFiles === 0;
  const result = { at: timeOf(primaryId, ok), ok, failedFiles: vault.failedFiles, error, bank };
  last.set(primaryId, result);
  return result;
}

async function refreshAll(): Promise<void> {
  await readCompanies();
  const results: RefreshResult[] = [];
  for (const primaryId of unique(ownClients().map(({ id }) => primaryOf(id))))
    results.push(await refreshOne(primaryId));
  const isGood = results.every(({ ok }) => ok);
  state().last.set(ALL, {
    at: timeOf(ALL, isGood),
    ok: isGood,
    failedFiles: sumBy(results, ({ failedFiles }) => failedFiles),
    error: results.find(({ error }) => error)?.error ?? null,
    bank: together(results.map(({ bank }) => bank)),
  });
}

function announce(target: number): CompanyRefreshState {
  const status = statusOf(target);
  emit('companyRefreshChanged', status);
  return status;
}

/** Null refreshes every company. A call for a target that is being refreshed joins that refresh. */
export function refreshCompany(mcId: number | null): Promise<CompanyRefreshState> {
  const target = targetOf(mcId);
  const { running } = state();
  const underWay = running.get(target);
  if (underWay) return underWay;
  const work = target === ALL ? refreshAll() : refreshOne(target);
  const refresh = work.finally(() => running.delete(target)).then(() => announce(target));
  running.set(target, refresh);
  announce(target);
  return refresh;
}
