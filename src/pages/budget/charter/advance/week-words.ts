/** A charter week as it is served with the year: whether it is over, and what is said of it. */
import type { CharterCard, CharterYear } from '#core/budget/service/charters';
import { rhu } from '#shared/budget/engine/exact';
import type { BudgetReport } from '#shared/budget/report/records';
import { sumBy } from '#shared/collections';
import { daysBetween } from '#shared/days';
import type { CharterPeriod } from '#shared/provisioning/charter';
import { joinWords } from '#shared/text';
import { money0 } from '#shared/written-money';
import { spanOf } from '../../words/days';
import { screenMoney0, screenMoney2 } from '../../words/money';

/** How long after its last day a charter still leads the page. */
const JUST_ENDED_NIGHTS = 14;

export interface Chip {
  word: string;
  tone: 'ok' | 'warn' | 'rose' | 'line';
}

const ADVANCE_WORDS: Partial<Record<string, string>> = {
  settled: 'Settled',
  closed: 'Closed',
  settling: 'Settling',
  acknowledged: 'Acknowledged',
};

const GUEST_DAY_CHIPS: Partial<Record<string, Chip>> = {
  ok: { word: 'ok', tone: 'ok' },
  above_rate: { word: 'above the market rate', tone: 'warn' },
  over_apa: { word: 'over the APA rate', tone: 'warn' },
};

export function isOpen({ period }: CharterCard, day: string): boolean {
  return period.status !== 'closed' && period.ends_on >= day;
}

/** Ended at most two weeks before the day. */
export function endedLately({ period }: CharterCard, day: string): boolean {
  return period.ends_on < day && daysBetween(period.ends_on, day) <= JUST_ENDED_NIGHTS;
}

export function justEnded(card: CharterCard, day: string): boolean {
  return endedLately(card, day) && card.period.status !== 'closed';
}

/** "20.0%" */
export function pct1(bp: number): string {
  return `${(rhu(bp, 10) / 10).toFixed(1)}%`;
}

export function weekName({ period }: CharterCard, otherwise = 'Charter'): string {
  return period.name ?? otherwise;
}

/** "Lindqvist family · 3–9 Jun" */
export function weekWords(card: CharterCard): string {
  return `${weekName(card)} · ${spanOf(card.period)}`;
}

/** The number of the charter's booking. */
export function charterNo({ source }: Pick<CharterPeriod, 'source'>): string | null {
  return source?.charter_no || null;
}

export function termsShort(terms: string | null | undefined): string {
  if (!terms) return 'Terms not set';
  if (terms === 'myba_wmt' || terms === 'myba_other') return 'MYBA';
  return terms === 'all_expenses' ? 'All expenses' : 'Custom terms';
}

export function guestDayChip(state: string): Chip {
  return GUEST_DAY_CHIPS[state] ?? { word: state, tone: 'line' };
}

function settlementWords({ kind, minor, state }: NonNullable<CharterCard['refund']>, currency: string): string {
  const progress = ['matched', 'sent', 'received'].includes(state) ? state : 'due';
  return `${kind === 'top_up' ? 'top-up' : 'refund'} ${screenMoney2(minor, currency)} ${progress}`;
}

/** The state of an advance of which only the year's answer is known. `words` also tell of its refund. */
export function apaState(card: CharterCard, day: string): Chip & { words: string } {
  const { apa, refund } = card;
  if (isOpen(card, day) || apa?.state === 'planned' || apa?.state === 'open') {
    return { word: 'Open', tone: 'rose', words: 'Open' };
  }
  const word = ADVANCE_WORDS[apa?.state ?? ''] ?? 'Closing';
  if (!refund) return { word, tone: word === 'Settled' || word === 'Closed' ? 'ok' : 'warn', words: word };
  const words = `${word} · ${settlementWords(refund, apa?.currency ?? 'EUR')}`;
  return { word, tone: refund.state === 'matched' ? 'ok' : 'warn', words };
}

/** "€5,000 and US$4,600": one sum for each currency, since they are never added. `ccy` is for when there is nothing. */
export function sumsInWords(
  amounts: readonly { currency: string; minor: number }[],
  ccy = 'EUR',
  written: (minor: number, currency: string) => string = money0,
): string {
  const sums = [...Map.groupBy(amounts, ({ currency }) => currency)]
    .map(([currency, own]) => ({ currency, minor: sumBy(own, ({ minor }) => minor) }))
    .filter(({ minor }) => minor !== 0)
    .map(({ currency, minor }) => written(minor, currency));
  return joinWords(sums) || written(0, amounts[0]?.currency ?? ccy);
}

export function sumsOf(
  charters: readonly CharterCard[],
  amountOf: (apa: NonNullable<CharterCard['apa']>) => number,
  ccy?: string,
): string {
  const amounts = charters.flatMap(({ apa }) => (apa ? { currency: apa.currency, minor: amountOf(apa) } : []));
  return sumsInWords(amounts, ccy);
}

/** What the year's charterers have paid in. The report has it all in the plan's currency, so others are told apart here. */
export function paidInWords(
  year: Pick<CharterYear, 'charters'> | null,
  { plan, totals }: { plan: Pick<BudgetReport['plan'], 'currency'>; totals: Pick<BudgetReport['totals'], 'apa'> },
  what: 'received_minor' | 'topups_minor',
): string {
  const charters = year?.charters ?? [];
  const isForeign = charters.some(({ apa }) => apa && apa.currency !== plan.currency);
  return isForeign ? sumsOf(charters, (apa) => apa[what]) : screenMoney0(totals.apa[what], plan.currency);
}
