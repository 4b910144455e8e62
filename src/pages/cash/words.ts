/** The word tables and small phrases of the forecast and the funding requests. */

import { firstNameOf } from '#pages/kit/format';
import { span0250 } from '#shared/budget/words/screen-formats';
import {
  type CashAnswer,
  type CashCall,
  type CashCallState,
  type CashItem,
  type CashSeat,
  type CashTopUp,
  type Confidence,
  isOpenCall,
  type TopUpCovers,
} from '#shared/cash/forecast';
import { maxBy, sumBy, unique } from '#shared/collections';
import { isoWeek, pad2 } from '#shared/days';
import { joinPresent } from '#shared/text';
import { dateLong, dayIn, dayLong, monthName, upToDateWords } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { dayOf, timeIn, zoneCity } from '#shared/zones';
import type { CashChip, PageHead } from './records';

export const THE_OWNER = 'the owner';
export const PUSH_WORDS = '“A funding request is waiting for you”';

export const CADENCE_WORDS = { monthly: 'Monthly', quarterly: 'Quarterly', when_needed: 'When needed' };

export const STATE_WORDS: Record<CashCallState, string> = {
  drafted: 'Draft',
  sent: 'Sent',
  part_paid: 'Part paid',
  received: 'Received',
  cancelled: 'Cancelled',
};

const STATE_TONE: Record<CashCallState, CashChip['tone']> = {
  drafted: 'line',
  sent: 'rose',
  part_paid: 'warn',
  received: 'ok',
  cancelled: 'bad',
};

const CONF_TONE: Record<Confidence, CashChip['tone']> = { high: 'ok', medium: 'info', low: 'warn' };

export const NO_FLOOR = {
  title: 'No floor is set yet',
  body: 'The floor is the lowest the operating account may go. No figure is suggested, and no top-up is proposed until one is set.',
};

export const LEGEND = [
  'Balance with top-ups',
  'Balance without top-ups',
  'Floor',
  'Top-up in',
  'Out, firm',
  'Out, planned',
] as const;

export function stateChip(state: CashCallState): CashChip {
  return { text: STATE_WORDS[state], tone: STATE_TONE[state] };
}

export function confidenceChip(confidence: Confidence): CashChip {
  return { text: confidence, tone: CONF_TONE[confidence] };
}

/** As it stands inside a line. */
export function cadenceWords(cadence: CashAnswer['cadence']): string {
  return CADENCE_WORDS[cadence].toLowerCase();
}

export function firstName(name: string | null | undefined): string {
  return name === THE_OWNER ? THE_OWNER : (firstNameOf(name) ?? THE_OWNER);
}

/** Why the money that an open request still counts on will not come; null while it may. */
export function countedInVain(call: CashCall, { owner }: Pick<CashSeat, 'owner'>): string | null {
  // After a failed read, a request that has ended keeps what was known of its payment.
  if (!isOpenCall(call)) return null;
  const { pay, unnamed, left_minor, currency, to } = call;
  if (pay?.declined) {
    const left = money2(left_minor, currency);
    return `Declined by ${firstName(to?.name ?? owner)}. Until the request is cancelled, the forecast counts ${left} as coming in.`;
  }
  if (!unnamed) return null;
  const { minor, on, parts } = unnamed;
  const when = parts ? `by ${dayLong(on)}, in ${parts} payments` : `on ${dayLong(on)}`;
  const came = `${money2(minor, currency)} came in ${when} without its reference`;
  return `${came}. If that paid this request, it has to be cancelled: until then the forecast counts the money twice.`;
}

export function managersStep({ manager }: Pick<CashSeat, 'manager'>): string {
  return `${manager ?? 'The manager'}’s step`;
}

/** "Mon 19 Oct, 08:30" */
export function when(iso: string, timeZone: string): string {
  return `${dayLong(iso, timeZone)}, ${timeIn(iso, timeZone)}`;
}

/** "W07" */
export function isoWeekOf(day: string): string {
  return `W${pad2(isoWeek(day).week)}`;
}

export function lastPeriod({ periods }: CashAnswer) {
  return periods.at(-1) ?? periods[0];
}

/** Counted from 1; null for a day outside the forecast. */
export function periodNumber({ periods }: CashAnswer, day: string): number | null {
  return periods.findIndex(({ starts, ends }) => starts <= day && day <= ends) + 1 || null;
}

export function askWords(askBy: string, today: string): string {
  return askBy <= today ? 'ask today' : `ask by ${dayLong(askBy)}`;
}

/** "covers weeks 5–8 (26 Oct – 22 Nov)"; the short form leaves the days out. */
export function coversWords({ unit, first, last, from, to }: TopUpCovers, { short = false } = {}): string {
  const periods = first === last ? `${unit} ${first}` : `${unit}s ${first}–${last}`;
  return short ? `covers ${periods}` : `covers ${periods} (${span0250(from, to)})`;
}

/** Why a top-up is less sure than it could be. */
export function whyWords(
  { next_year, why, stale }: Pick<CashTopUp, 'why' | 'next_year'> & { stale?: boolean },
  answer: CashAnswer | null = null,
): string | null {
  const [firstMonth] = next_year?.months ?? [];
  if (next_year && firstMonth) {
    const { fiscal_year: year, status } = next_year;
    const source = {
      approved: `comes from the approved ${year} budget`,
      previous: `repeats ${year - 1}: no ${year} budget yet`,
      proposed: `comes from the ${year} proposal, not yet approved`,
    };
    return `${monthName(firstMonth)} ${source[status]}`;
  }
  if (!answer?.opening.at || !(stale || why.includes('stale'))) return null;
  return `the balance was read on ${dayIn(answer.opening.at, answer.time_zone)}`;
}

type Payment = Pick<CashItem, 'minor' | 'group' | 'what'> & { class: string | null; on: string | null };

/** As it stands inside a sentence. What is overdue leaves today, and may be the pay of an earlier month. */
export function payrollName(on: string, today: string): string {
  return on > today ? `the ${monthName(on)} payroll` : 'the payroll';
}

/** The largest firm payment that has a day, named as it stands inside a sentence. */
export function largestFirm(items: readonly Payment[], today: string) {
  const dated = items.flatMap(({ on, ...item }) => (on && item.class === 'firm' ? { ...item, on } : []));
  const item = maxBy(dated, ({ minor }) => minor);
  if (!item) return null;
  const isPayroll = item.group === 'payroll';
  return { ...item, isPayroll, name: isPayroll ? payrollName(item.on, today) : item.what };
}

export function bigFirm(
  items: readonly Payment[],
  { currency, as_of }: Pick<CashAnswer, 'currency' | 'as_of'>,
  lower = false,
): string | null {
  const item = largestFirm(items, as_of);
  if (!item) return null;
  const name = item.isPayroll && !lower ? item.name.replace('the', 'The') : item.name;
  return `${name} ${money2(item.minor, currency)} goes out on ${dayLong(item.on)}`;
}

export function asOfHead({ as_of, as_of_at, time_zone }: CashAnswer): string {
  const time = as_of_at && joinPresent([timeIn(as_of_at, time_zone), zoneCity(time_zone)], ' ');
  return joinPresent([`As of ${dateLong(as_of)}`, time], ', ');
}

export function opWord({ opening }: CashAnswer): string {
  return opening.operating ? `operating account “${opening.operating.name}”` : 'operating account';
}

/** "€50,000 + US$20,000": each currency is added up by itself. `empty` is the currency of a sum of nothing. */
export function totalOf(calls: readonly CashCall[], minorOf: (call: CashCall) => number, empty = 'EUR'): string {
  const currencies = calls.length > 0 ? unique(calls.map(({ currency }) => currency)) : [empty];
  const totalIn = (currency: string) => sumBy(calls, (call) => (call.currency === currency ? minorOf(call) : 0));
  return currencies.map((currency) => money0(totalIn(currency), currency)).join(' + ');
}

/** What the head of every cash page says of the time. */
export function timesOf(
  now: string,
  readAt: string | null | undefined,
  timeZone: string,
): Pick<PageHead, 'status' | 'footer' | 'dateLine'> {
  const status = upToDateWords(readAt ?? now);
  const dateLine = `${dateLong(dayOf(now, timeZone))} · ${timeIn(now, timeZone)}`;
  return { status, footer: `From this Mac’s log · ${status}`, dateLine };
}
