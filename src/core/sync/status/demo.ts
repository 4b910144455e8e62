/** Lets a development build show any state of the status line. Nothing of the engine changes. */
import { ANSWER_CODES } from '#shared/answer-codes';
import { now } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { oneOf } from '#shared/values';
import { SYNC_LOG_STATES, type SyncLogCompany, type SyncLogState, type SyncLogStatus } from './record';

const DEMO_COMPANY = 'M/Y Aurelia';

function fromNow(ms: number): string {
  return new Date(now() + ms).toISOString();
}

/**
 * Gives the fields that go with a state word. Words without an entry here, such as 'checking',
 * change nothing more than the word itself.
 */
function changesOf(state: SyncLogState, companies: SyncLogCompany[]): Partial<SyncLogStatus> {
  // Patches the first `count` companies and keeps the others. With an empty list only the totals
  // change.
  const withFirst = (count: number, patch: Partial<SyncLogCompany>) =>
    companies.map((company, index) => (index < count ? { ...company, ...patch } : company));
  const changes: Partial<Record<SyncLogState, Partial<SyncLogStatus>>> = {
    sending: { pending: 3 },
    bringing: { bringing: { total: 6, done: 2 } },
    offline: { online: false, pending: 2 },
    signin: { needsSignIn: true },
    needs_code: { pausedCompanies: 2, companies: withFirst(2, { paused: ANSWER_CODES.stepUpNeeded }) },
    update: { pending: 2 },
    refused: { refused: 2, companies: withFirst(1, { refused: 2 }) },
    unverified: { brokenCompanies: 1, companies: withFirst(1, { brokenAt: 120, brokenReason: 'hash' }) },
  };
  return changes[state] ?? {};
}

/** `SYNC_LOG_DEMO_STATE` is a state word, and after it perhaps the flags "stale" and "jobs", all parted by commas. */
export function demoState(status: SyncLogStatus): SyncLogStatus {
  const { SYNC_LOG_DEMO_STATE: wanted, TOLVIK_ALLOW_LOCAL: allowed } = process.env;
  // Both variables must be set, or the real status passes through unchanged.
  if (!wanted || !allowed) return status;
  const [word, ...flags] = wanted.split(',').map((each) => each.trim());
  // An unknown word shows 'uptodate'. With "offline, stale" the state is 'offline', two entries
  // are pending and the last answer is six minutes old.
  const state = oneOf(word, SYNC_LOG_STATES) ?? 'uptodate';
  // The order of the spreads matters: the real status comes first, and the state's own changes
  // come last so that they win over both.
  return {
    ...status,
    enabled: true,
    state,
    entry: 4812,
    at: fromNow(-90 * SECOND_MS),
    company: status.company ?? DEMO_COMPANY,
    answeredAt: fromNow(flags.includes('stale') ? -6 * MINUTE_MS : -20 * SECOND_MS),
    jobs: flags.includes('jobs')
      ? [{ company: DEMO_COMPANY, job: 'copy', failures: 2, retryAt: fromNow(8 * MINUTE_MS) }]
      : status.jobs,
    ...changesOf(state, status.companies),
  };
}
