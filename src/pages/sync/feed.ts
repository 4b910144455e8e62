/** The page's one copy of the sync overview and of the sync log's status, shared by every screen that shows them. */
import type { SyncAccount, SyncCompany, SyncOverview } from '#core/sync/overview/record';
import type { SyncLogStatus } from '#core/sync/status/record';
import { bridge } from '#pages/kit/bridge';
import { statusDot } from '#pages/kit/chip';
import { listeners } from '#pages/kit/listeners';
import { after, every, now } from '#shared/clock';
import { maxBy } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { type Pill, plainPill } from './company-words';
import { dotLabel } from './dot-label';

const BADNESS = { ok: 0, warn: 1, bad: 2 };
const RELOAD_AFTER_MS = 1500;
const REPEAT_MS = 15 * SECOND_MS;

const overviewListeners = listeners<[SyncOverview]>();
const logListeners = listeners<[SyncLogStatus]>();
let overview: SyncOverview | null = null;
let isReloadDue = false;
let log: SyncLogStatus | null = null;
let isFeedStarted = false;

export const onSyncOverview = overviewListeners.add;
export const onSyncLog = logListeners.add;

export function lastSyncOverview(): SyncOverview | null {
  return overview;
}

/** A read that fails tells nobody and answers what was known. */
export async function loadSyncOverview(): Promise<SyncOverview | null> {
  const read = await bridge.syncOverview().catch(() => null);
  if (read) {
    overview = read;
    overviewListeners.tell(read);
  }
  return overview;
}

/** Folds a burst of changes into one read. */
export function scheduleReload(): void {
  if (isReloadDue) return;
  isReloadDue = true;
  after(RELOAD_AFTER_MS, () => {
    isReloadDue = false;
    void loadSyncOverview();
  });
}

export function cachedSyncStatus(mcId: number | null): SyncAccount | null {
  return overview?.accounts.find(({ managedClientId }) => managedClientId === mcId) ?? null;
}

/** Of a company's banks, the one that is worst off. The primary one speaks for its equals. */
export function worstCachedStatus(companyId: number): SyncAccount | null {
  const banks = overview?.accounts.filter((account) => account.companyId === companyId) ?? [];
  const isPrimary = ({ managedClientId }: SyncAccount) => Number(managedClientId === companyId);
  return maxBy(banks, (account) => 2 * BADNESS[account.level] + isPrimary(account));
}

/** A company with one bank is as that bank is. */
export function cachedCompanyStatus(mcId: number): SyncCompany | SyncAccount | null {
  const account = cachedSyncStatus(mcId);
  const company = overview?.companies.find(({ companyId }) => companyId === (account?.companyId ?? mcId));
  return company && company.banks.length > 1 ? company : account;
}

export function syncPillFor(mcId: number): Pill {
  return plainPill(cachedSyncStatus(mcId), now());
}

/** A company's primary record shows the whole company. Draw it again on each new overview. */
export function syncDot(mcId: number): HTMLElement {
  const account = cachedSyncStatus(mcId);
  const shown = account?.companyId === mcId ? cachedCompanyStatus(mcId) : account;
  const pill = syncPillFor(mcId);
  // "Up to date" on the primary record would hide what is wrong with another of the company's banks.
  const text = shown && shown.level !== 'ok' && pill.tone === 'ok' ? shown.reason : pill.text;
  const dot = statusDot(shown?.level ?? 'neutral', dotLabel(shown?.level, text));
  dot.title = text;
  return dot;
}

export function currentSyncLog(): SyncLogStatus | null {
  return log;
}

export function initSyncLogFeed(): void {
  if (isFeedStarted) return;
  isFeedStarted = true;
  const receive = (status: SyncLogStatus) => {
    log = status;
    logListeners.tell(status);
  };
  bridge.syncLogStatus().then(receive, () => null);
  bridge.onSyncLogChanged(receive);
  // Whether the last answer is still fresh changes with the time alone.
  every(REPEAT_MS, () => log && logListeners.tell(log));
}
