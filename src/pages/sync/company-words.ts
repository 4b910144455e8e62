/** The sync overview in plain words: by bank record, by company, and as one sentence. */

import type { SyncAccount, SyncAccountStatus, SyncNeed, SyncOverview } from '#core/sync/overview/record';
import { SERVICE_NAME } from '#shared/addresses';
import { bankPhrase } from '#shared/bank-kinds';
import { indexBy, maxBy, uniqueBy } from '#shared/collections';
import { capitalize, joinPresent, plural } from '#shared/text';
import { isPresent } from '#shared/values';
import { COMPANIES, type Noun } from './status-words/names';
import { clockOrDay, dayShort, daysAgo, parseAt, whenWords } from './time-words';

/**
 * A need that still knows its bank record after the needs of several records are merged into one
 * list; companyNeeds looks up the bank's name by mcId.
 */
export interface Need extends SyncNeed {
  mcId: number;
  /** Only on a bank's need in a company with several banks. */
  bank?: string | null;
}

/**
 * Fields taken over unchanged from the record. What plainAccount derives from bank, lease and
 * network is declared separately in PlainAccount.
 */
type Copied =
  'bankAt' | 'bankWhere' | 'bankFresh' | 'teamSharedAt' | 'teamCurrent' | 'ownerViewCurrent' | 'onNetwork' | 'upToDate';

interface PlainAccount extends Pick<SyncAccount, Copied> {
  mcId: number;
  /** The bank is signed in on this Mac now. */
  live: boolean;
  /** Another computer holds the bank connection. */
  elsewhere: boolean;
  waiting: number;
  online: boolean;
  needs: Need[];
}

interface TeamLine {
  text: string;
  ok: boolean;
}

/**
 * Accounts and banks are both mapped from the same group entries, so they have the same length and
 * order.
 */
export interface PlainCompany {
  companyId: number;
  label: string;
  accounts: PlainAccount[];
  banks: { mcId: number; name: string | null; line: string }[];
  team: TeamLine;
  upToDate: boolean;
  needs: Need[];
}

export interface PlainOverview {
  companies: PlainCompany[];
  total: number;
  upToDate: number;
  /**
   * Counts companies with at least one need, not the needs themselves.
   */
  needYou: number;
  sentence: string;
  chip: string;
}

export interface Pill {
  text: string;
  tone: 'none' | 'busy' | 'ok' | 'warn';
  title: string;
}

/** The name of a bank record's bank. */
export type BankOf = (mcId: number) => string | null;

/**
 * Entries holds at least one record. For a record that no company lists, companyId is that
 * record's own id.
 */
interface Group {
  companyId: number;
  label: string;
  entries: SyncAccount[];
}

const NO_BANK_DATA = 'no bank data yet';
const NOT_SHARED: TeamLine = { text: 'Not shared yet', ok: false };
/**
 * Lower case, because plainPill capitalizes the phrase itself. Kinds missing here read "needs a
 * look", except share_problem and bank_old, which shortNeed words before it looks here.
 */
const NEED_PHRASES: Partial<Record<SyncNeed['kind'], string>> = {
  bank_signin: NO_BANK_DATA,
  not_on_network: 'only on this Mac',
  signin_expired: 'sign in again',
  offline: 'offline',
  update_required: 'update required',
};

export function plainAccount(entry: SyncAccountStatus): PlainAccount {
  const { managedClientId: mcId, bankAt, bankWhere, bankFresh, teamSharedAt, teamCurrent, ownerViewCurrent } = entry;
  return {
    mcId,
    bankAt,
    bankWhere,
    bankFresh,
    live: entry.bank.live,
    elsewhere: entry.lease.status === 'held-elsewhere',
    teamSharedAt,
    teamCurrent,
    ownerViewCurrent,
    onNetwork: entry.onNetwork,
    waiting: entry.network.waiting,
    online: entry.network.online,
    upToDate: entry.upToDate,
    needs: entry.needs.map((need) => ({ ...need, mcId })),
  };
}

export function shortNeed({ kind, text }: SyncNeed, plain: PlainAccount, at: number): string {
  // The need's own text says what went wrong, so it is kept and only the prefix goes; text without
  // the prefix passes unchanged.
  if (kind === 'share_problem') return text.replace(/^Sync problem — /, '');
  if (kind !== 'bank_old') return NEED_PHRASES[kind] ?? 'needs a look';
  const answeredAt = parseAt(plain.bankAt);
  if (answeredAt === null) return NO_BANK_DATA;
  const days = daysAgo(answeredAt, at);
  // With bankAt three days before at, this gives "the bank last answered 3 days ago".
  return days === 1 ? 'the bank last answered yesterday' : `the bank last answered ${days} days ago`;
}

/** Whether what waits to be shared isn't on its way. */
export function isHeldUp({ online, needs }: { online: boolean; needs: readonly Pick<SyncNeed, 'kind'>[] }): boolean {
  return !online || needs.some(({ kind }) => kind === 'share_problem');
}

/** Whether the company's team and its owner see this Mac's work. */
export function teamLine(plain: PlainAccount, at: number): TeamLine {
  if (!plain.onNetwork) return { text: 'Only on this Mac', ok: false };
  // Waiting changes come before the time of the last share, since that time says nothing about
  // them. Two changes read "Sharing 2 changes…", or "2 changes to share" when offline or when a
  // share problem holds them up. Neither counts as ok.
  if (plain.waiting > 0) {
    const changes = plural(plain.waiting, 'change');
    return { text: isHeldUp(plain) ? `${changes} to share` : `Sharing ${changes}…`, ok: false };
  }
  const when = clockOrDay(plain.teamSharedAt, at);
  if (!when) return NOT_SHARED;
  // Both the team's copy and the owner's view must be current; if one lags, the time stays but "·
  // current" is left out.
  const ok = plain.teamCurrent && plain.ownerViewCurrent;
  return { text: ok ? `Shared ${when} · current` : `Shared ${when}`, ok };
}

/**
 * "this Mac" becomes "on this Mac", while "on this Mac" stays as it is. The pattern wants a space
 * after "on", so a name that merely begins with those letters still gets the preposition. Missing
 * or blank gives null.
 */
export function whereWords(where: string | null): string | null {
  const place = where?.trim();
  if (!place) return null;
  return /^on\s/i.test(place) ? place : `on ${place}`;
}

export function bankLine(plain: PlainAccount, bank: string | null, at: number): string {
  const when = whenWords(plain.bankAt, at);
  // The place is added only beside a time, so a bank that has no data reads "Wise · no bank data
  // yet" even if a place is recorded.
  return joinPresent([bank || 'Bank', when ?? NO_BANK_DATA, when && whereWords(plain.bankWhere)]);
}

function groupsOf({ accounts, companies }: SyncOverview): Group[] {
  const byId = indexBy(accounts, ({ managedClientId }) => managedClientId);
  const listed = companies.flatMap(({ companyId, label, banks }) => {
    // An id without a record is dropped, and a company left with no records at all yields no
    // group.
    const entries = banks.map((id) => byId.get(id)).filter(isPresent);
    const [first, second] = entries;
    // A company with one record goes by that record's label; the company's own label is used from
    // two records on.
    return first ? [{ companyId, label: second ? label : first.label, entries }] : [];
  });
  // The set matches records by object identity, so byId must hand back the very objects in
  // accounts. Copies would make every listed record appear a second time as a company of its own.
  const placed = new Set(listed.flatMap(({ entries }) => entries));
  const alone = accounts.filter((entry) => !placed.has(entry));
  return [
    ...listed,
    ...alone.map((entry) => ({ companyId: entry.managedClientId, label: entry.label, entries: [entry] })),
  ];
}

function companyTeam(accounts: PlainAccount[], at: number): TeamLine {
  // The first record that isn't ok speaks for the company, so one lagging bank is never hidden by
  // a current one. Only when all are ok does the most recently shared record supply the time.
  const behind = accounts.map((account) => teamLine(account, at)).find(({ ok }) => !ok);
  const newest = maxBy(accounts, ({ teamSharedAt }) => parseAt(teamSharedAt) ?? 0);
  return behind ?? (newest ? teamLine(newest, at) : NOT_SHARED);
}

/** Each bank of several speaks for itself; what concerns the whole company is said once. */
function companyNeeds(accounts: PlainAccount[], banks: PlainCompany['banks']): Need[] {
  const named = (need: Need): Need => {
    // Needs returned here keep bank undefined, which the merging below reads as "concerns the
    // whole company".
    if (banks.length === 1 || (need.kind !== 'bank_old' && need.kind !== 'bank_signin')) return need;
    const bank = banks.find(({ mcId }) => mcId === need.mcId)?.name ?? null;
    // The replacement is a function so that a dollar sign in a bank's name is taken literally and
    // not as a replacement pattern.
    return { ...need, bank, text: need.text.replace(/^The bank\b/, () => capitalize(bankPhrase(bank))) };
  };
  const needs = accounts.flatMap((account) => account.needs).map(named);
  // Without a bank the kind alone is the key, so "offline" from two records becomes one need. With
  // a bank, even a null one, the text counts too, and Tolvik and Wise each keep their line.
  return uniqueBy(needs, ({ kind, text, bank }) => (bank === undefined ? kind : `${kind} ${text}`));
}

function plainCompany({ companyId, label, entries }: Group, at: number, bankOf: BankOf): PlainCompany {
  const accounts = entries.map(plainAccount);
  const banks = entries.map((entry) => {
    // The caller's name wins over the one on the record. If both are missing, bankLine writes
    // "Bank".
    const name = bankOf(entry.managedClientId) ?? entry.bankName ?? null;
    return { mcId: entry.managedClientId, name, line: bankLine(plainAccount(entry), name, at) };
  });
  return {
    companyId,
    label,
    accounts,
    banks,
    team: companyTeam(accounts, at),
    upToDate: accounts.every(({ upToDate }) => upToDate),
    needs: companyNeeds(accounts, banks),
  };
}

function summarySentence(upToDate: number, total: number, { one, many }: Noun, closed: number): string {
  // Zero has to be handled first, or 0 of 0 would pass the next test and read as all up to date.
  if (total === 0) return closed > 0 ? `No ${one} on this Mac is open to you.` : `No ${many} on this Mac yet.`;
  if (upToDate === total) return total === 1 ? `The ${one} is up to date.` : `All ${total} ${many} are up to date.`;
  return `${upToDate} of ${total} ${total === 1 ? `${one} is` : `${many} are`} up to date.`;
}

export function plainOverview(overview: SyncOverview, at: number, bankOf: BankOf = () => null): PlainOverview {
  const groups = groupsOf(overview);
  // A closed company only counts while it holds work of the person that nobody else has.
  const isShown = ({ closed, needs }: SyncAccount) => !closed || needs.length > 0;
  // One record that may be shown brings in its whole group, closed records included.
  const shown = groups.filter(({ entries }) => entries.some(isShown));
  const companies = shown.map((group) => plainCompany(group, at, bankOf));
  const total = companies.length;
  const upToDate = companies.filter((company) => company.upToDate).length;
  const needYou = companies.filter(({ needs }) => needs.length > 0).length;
  const chip = needYou === 0 ? '' : `${plural(needYou, 'needs', 'need')} you`;
  // The difference is the number of groups hidden as closed. It decides between "is open to you"
  // and "yet" when nothing is left to show.
  const sentence = summarySentence(upToDate, total, COMPANIES, groups.length - total);
  return { companies, total, upToDate, needYou, sentence, chip };
}

/**
 * The order of the checks is the priority: sharing under way, up to date, the first need, closed,
 * old bank data, then the team line. Moving one changes which message hides the others.
 */
export function plainPill(entry: SyncAccountStatus | null, at: number): Pill {
  if (!entry) return { text: 'Not checked yet', tone: 'none', title: 'Open Sync' };
  const plain = plainAccount(entry);
  const team = teamLine(plain, at);
  if (plain.waiting > 0 && plain.online && plain.onNetwork && !entry.closed) {
    const title = `Your changes are on their way to ${SERVICE_NAME} — click for details`;
    return { text: team.text, tone: 'busy', title };
  }
  if (plain.upToDate) {
    return {
      text: joinPresent(['Up to date', clockOrDay(plain.teamSharedAt ?? plain.bankAt, at)]),
      tone: 'ok',
      title: 'The bank answered today, and your team and the owner see the same — click for details',
    };
  }
  // Only the first need is shown, so the order of needs on the record decides what the pill says.
  const [need] = plain.needs;
  if (need) {
    return { text: capitalize(shortNeed(need, plain, at)), tone: 'warn', title: `${need.text} — click for what to do` };
  }
  const title = 'Click for details';
  if (entry.closed) return { text: entry.reason, tone: 'warn', title };
  const answeredAt = parseAt(plain.bankAt);
  // Old bank data is named only when its date is known; without one the team line speaks.
  if (!plain.bankFresh && answeredAt !== null) {
    return { text: `Bank data from ${dayShort(answeredAt)}`, tone: 'warn', title };
  }
  return { text: team.text, tone: team.ok ? 'ok' : 'warn', title };
}
