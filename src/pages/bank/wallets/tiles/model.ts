/** What the tiles say of an account or a card. */
import type { BankCapabilities } from '#core/bank/records';
import type { AccountStats, CardStats } from '#core/ledger/figures';
import { fmtMoney } from '#pages/kit/format';
import { sumBalances } from '#shared/balances';
import type { WalletAccount, WalletCard } from '#shared/bank-records';
import { now } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { HOUR_MS } from '#shared/days';
import { compactIban, hasIbanShape } from '#shared/iban';
import { roundMoney } from '#shared/money';
import { parseStamp } from '#shared/stamps';
import { capitalize, collapseSpaces, plural } from '#shared/text';
import { isPresent, text } from '#shared/values';
import { formatNumber } from '#shared/written-money';
import { totalsText } from '../../totals';

/**
 * Readings younger than this count as fresh; at exactly 26 hours one is already stale.
 */
const FRESH_HOURS = 26;
/**
 * The rows kept as they are by `largestCategories`, not counting the one that sums up the others.
 */
const MAX_CATEGORIES = 4;
/**
 * Ids not listed here have no known network, and the face then falls back to the provider's text.
 */
const CARD_NETWORKS: Record<number, CardNetwork> = { 1: 'mastercard', 2: 'visa' };

export type LineKind = 'Account' | 'IBAN' | 'Same IBAN';
export type CardNetwork = 'mastercard' | 'visa';
export type CardState = 'activating' | 'blocked' | 'inactive' | 'active';

/**
 * Null means that the number doesn't have the shape of an IBAN. `lineKindOf` then treats it as a
 * plain account number, which can't be shared.
 */
export function ibanOf({ number }: WalletAccount): string | null {
  const compact = compactIban(number);
  return hasIbanShape(compact) ? compact : null;
}

/** Of the accounts that share an IBAN, one is the main one and the others are its pockets. */
export function lineKindOf(account: WalletAccount, inStripOrder: readonly WalletAccount[]): LineKind {
  const iban = ibanOf(account);
  if (!iban) return 'Account';
  const sharing = inStripOrder.filter((other) => ibanOf(other) === iban);
  // The account marked `master` wins, then the first in strip order. The final fallback covers a
  // list that holds no account with this IBAN. The comparison below is by identity, so `account`
  // must be the very object in the list, not a copy.
  const main = sharing.find(({ master }) => master) ?? sharing[0] ?? account;
  return main === account ? 'IBAN' : 'Same IBAN';
}

/**
 * Null when the time of reading can't be made out. Days are rounded: 30 hours is 1.25 and reads "1
 * day old", 40 hours is 1.67 and reads "2 days old".
 */
export function freshness(readAt: string | undefined, at = now()): { stale: boolean; label: string } | null {
  const hours = (at - parseStamp(readAt)) / HOUR_MS;
  if (Number.isNaN(hours)) return null;
  if (hours < FRESH_HOURS) return { stale: false, label: '' };
  const days = Math.round(hours / 24);
  return { stale: true, label: days <= 1 ? '1 day old' : `${days} days old` };
}

/** The balance at the end of each of the last days, worked back from today's. Null before the stored history. */
export function balanceLine(
  balance: number,
  daily: AccountStats['daily'],
  days = 30,
  historyFrom: string | null = null,
): (number | null)[] {
  const points: (number | null)[] = [];
  let atDayEnd = balance;
  // Goes from the newest day to the oldest, each point going in at the front, so the result runs
  // oldest first. With a balance of 100 and nets of 10, -5 and 20, it gives 100, then 80, then 85,
  // returned as [85, 80, 100].
  for (const { date, net } of daily.slice(-days).reverse()) {
    // The newest point is today's balance and needs no history, so it is known whatever
    // `historyFrom` says. Dates are compared as they stand, so both must be written in the same
    // sortable form.
    const isKnown = points.length === 0 || historyFrom === null || date >= historyFrom;
    // Rounding touches the point alone. The running balance stays unrounded, so rounding errors
    // don't add up over the days.
    points.unshift(isKnown ? roundMoney(atDayEnd) : null);
    atDayEnd -= net;
  }
  return points;
}

export function balanceLineLabel(points: readonly (number | null)[], currency: string): string {
  // Unknown days are dropped before the ends are taken. A single known day leaves `last` undefined
  // and gets the "not enough" text, while `points.length` below still counts the unknown ones.
  const [first, ...later] = points.filter(isPresent);
  const last = later.at(-1);
  if (first === undefined || last === undefined) return 'Balance line: not enough days stored yet';
  const words = `Balance over the last ${points.length} days, from ${formatNumber(first)} to ${formatNumber(last)} ${currency}`;
  return points[0] === null ? `${words}; the days before the stored history are not known yet` : words;
}

/**
 * Drops everything but digits first, so "**12-34" gives "1234". Fewer than four digits come back
 * as they are, and none gives an empty string, for which `cardInput` puts dots.
 */
export function last4Of({ shortNumber }: Pick<WalletCard, 'shortNumber'>): string {
  return text(shortNumber).replace(/\D/g, '').slice(-4);
}

/**
 * An empty `settlementType` falls through to `paymentCardType`. Underscores become spaces, so
 * "PRE_PAID" turns into "Pre paid".
 */
export function settlementWord({ settlementType, paymentCardType }: WalletCard): string | null {
  const word = (settlementType || paymentCardType)?.trim().toLowerCase().replaceAll('_', ' ');
  return word ? capitalize(word) : null;
}

export function isDebitCard(card: WalletCard): boolean {
  // Matches the tidied word, so "DEBIT" and " debit " count, but a longer one such as "DEBIT_CARD"
  // does not. `backfillCardBalances` skips the cards that match.
  return settlementWord(card) === 'Debit';
}

export function canOperateCard(caps: Pick<BankCapabilities, 'cardOps'> | undefined): boolean {
  return caps?.cardOps ?? false;
}

export function holderAndKind(name: string, settlement: string | null): { holder: string; kind: string } {
  const whole = collapseSpaces(name);
  // Splits a trailing kind off the name: "Travel VIRTUAL" gives holder "Travel" and kind
  // "Virtual". A name that is just "Virtual" has nothing before the kind, so it stays whole as the
  // holder and the kind comes from the settlement.
  const [, holder, kind] = /^(.+) (physical|virtual|disposable)$/i.exec(whole) ?? [];
  if (holder && kind) return { holder, kind: capitalize(kind.toLowerCase()) };
  return { holder: whole || 'Card', kind: settlement ?? 'Card' };
}

/**
 * The order settles overlapping flags: a card being activated reads as activating even if it is
 * also blocked, and a blocked one as blocked whether or not it was activated.
 */
export function cardStateOf({ activationInProgress, temporaryBlocked, activated }: WalletCard): CardState {
  if (activationInProgress) return 'activating';
  if (temporaryBlocked) return 'blocked';
  return activated ? 'active' : 'inactive';
}

export function cardNetworkOf({ cardTypeId }: WalletCard): CardNetwork | null {
  return CARD_NETWORKS[cardTypeId ?? 0] ?? null;
}

/** Of a bank with several cards that doesn't name the one that paid. */
export const UNTOLD = 'The bank doesn’t say which card paid';

/** The first line under a card's face. */
export function cardStanding(card: WalletCard, stats: CardStats | undefined): string {
  const state = cardStateOf(card);
  if (state === 'blocked') return 'Blocked';
  if (state === 'inactive') return 'Not activated yet';
  if (state === 'activating') return 'Activating at the bank';
  // Debit cards skip this and are described by their spending. A balance of zero is still shown;
  // null means not known, and falls through to the stats.
  if (!isDebitCard(card) && card.balance !== null) return `${fmtMoney(card.balance, card.currency)} left on it`;
  if (!stats) return '…';
  if (stats.isUntold) return UNTOLD;
  return stats.countMonth > 0 ? `${totalsText(stats.spentByCurrency)} this month` : 'Nothing spent this month';
}

/** The second line, for a card that can be operated here. */
export function cardUse(card: WalletCard, stats: CardStats | undefined): string {
  // The settlement word comes first, then the kind at the end of the card's name, then "Card". The
  // count is left out when it is zero or when the bank doesn't say which card paid.
  const kind = settlementWord(card) ?? holderAndKind(text(card.name), null).kind;
  return stats?.countMonth && !stats.isUntold ? `${kind} · ${plural(stats.countMonth, 'payment')}` : kind;
}

/** The largest of a card's categories, with the others in one row, so that the rows come to the whole. */
export function largestCategories(all: CardStats['byCategory']): CardStats['byCategory'] {
  // Relies on the list coming largest first. Six categories give the first four and a row for "2
  // other categories" with their counts and totals summed; four or fewer are returned as the same
  // array.
  const others = all.slice(MAX_CATEGORIES);
  if (others.length === 0) return all;
  const rest = {
    category: plural(others.length, 'other category', 'other categories'),
    count: sumBy(others, ({ count }) => count),
    totals: sumBalances(others.map(({ totals }) => totals)),
  };
  return [...all.slice(0, MAX_CATEGORIES), rest];
}
