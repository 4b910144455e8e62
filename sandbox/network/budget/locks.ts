/** The period locks: the day through which a company's books are closed. Each lock and unlock is a row of its own. */
import { fill0250, say0250, word0250 } from '#shared/budget/words/screen-formats';
import { getOrCreate } from '#shared/collections';
import { record, text } from '#shared/values';
import { stateOf } from '../log/format';
import type { EntryRefusal } from '../log/logs';
import type { Network } from '../network';
import { refuse } from '../refusals';

const LOCKED = 2885;

export interface LockRow {
  /** Null for an unlock. */
  through: string | null;
  by: string;
  by_name: string;
  at: string;
  note: string | null;
}

/** The oldest first. */
export function lockRows(network: Network, companyUid: string): LockRow[] {
  const companies = network.keep('budget.locks', () => new Map<string, LockRow[]>());
  return getOrCreate(companies, companyUid, () => []);
}

/** The last locked day, or null. */
export function lockedThrough(network: Network, companyUid: string): string | null {
  return lockRows(network, companyUid).at(-1)?.through ?? null;
}

/** The first words of a day or a time are its day. */
export function isLocked(network: Network, companyUid: string, day: string): boolean {
  const through = lockedThrough(network, companyUid);
  return through !== null && day.slice(0, 10) <= through;
}

export function lockedWords(through: string): string {
  return say0250('phase3.locked', { through });
}

/** For whatever changes money dated on that day. Paying is never refused. */
export function requireOpenPeriod(network: Network, companyUid: string, day: string): void {
  const through = lockedThrough(network, companyUid);
  if (through && isLocked(network, companyUid, day)) refuse(409, LOCKED, lockedWords(through));
}

/** The day of a payment, a bill or a cash move. A piece of a split one has its day. */
function dayOfMoney(network: Network, companyUid: string, target: string): string {
  const entry = network.log.current(companyUid, target.replace(/#\d+$/, ''));
  const state = entry && entry.op !== 'delete' ? stateOf(entry) : {};
  const { data, money, created_at, date } = state;
  return text(record(data).date ?? record(money).issue_date ?? date ?? created_at);
}

/** For an entry that says which line a payment or a bill belongs to. */
export function lockRefusal(network: Network, companyUid: string, target: string): EntryRefusal | null {
  const through = lockedThrough(network, companyUid);
  const day = dayOfMoney(network, companyUid, target);
  return through && day && isLocked(network, companyUid, day) ? { code: LOCKED, message: lockedWords(through) } : null;
}

export function lockView(row: LockRow | undefined) {
  if (!row) return null;
  const { through } = row;
  const words = through && `${lockedWords(through)}\n${word0250('phase3.lock_bills')}`;
  const through_words = through && fill0250('{through:date_long}', { through });
  return { ...row, locked: through !== null, through_words, words };
}
