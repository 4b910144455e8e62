/** What the VAT tab says of a prepared run. */
import type { RefundKind } from '#core/vat/determinations';
import type { OutsideFlow, RefundClaim, ShownDocument, ShownVatRun, VatRunSummary } from '#core/vat/runs/record';
import { dayWord } from '#pages/kit/format';
import { type DatePreset, quarterOf } from '#pages/kit/periods';
import { dayParts, localDay, localTime, makeDay } from '#shared/days';
import { clip, joinPresent, plural } from '#shared/text';
import type { VatType } from '#shared/vat-words';
import { nearDayText } from '#shared/written-days';
import { billsToPayText, countryName, money } from '../words';

const FLOWS_NAMED = 3;
/**
 * Caps the whole list, including the profile and VIES lines, not just the gaps.
 */
const POINTS_NAMED = 5;
const POINT_LENGTH = 72;

/** Gaps that the list already names in words of its own. */
const NAMED_ELSEWHERE = /not read|VIES|decision|to check|must be typed|outside VAT from their wording/i;

export const ROUTE: Record<RefundKind, string> = {
  'refund-8th': 'EU refund',
  'refund-13th': 'refund to a non-EU business',
  'national-refund': 'national refund',
};

/**
 * A type without an entry is worded “outside VAT” by `outsideLine`.
 */
const OUT_WORD: Partial<Record<VatType, string>> = {
  owner_funding: 'owner funding',
  owner_withdrawal: 'paid to the owner',
  shareholder_loan: 'shareholder loan',
  director_loan: 'director loan',
  intercompany_loan: 'group loan',
  loan: 'loan',
  capital_contribution: 'capital',
  dividend: 'dividend',
  intra_group: 'group',
  own_transfer: 'own transfer',
  own_funds: 'own funds',
  payroll: 'payroll',
  payroll_settlement: 'payroll',
  deposit: 'deposit',
};

export interface TabPeriod extends DatePreset {
  kind: 'quarter' | 'year' | 'custom';
}

/**
 * The quarters stand before the year because `periodHolding` takes the first match, which should
 * be the narrower one.
 */
export function periods(today: string): [TabPeriod, ...TabPeriod[]] {
  const { year } = dayParts(today);
  // The number counts quarters back from today's: on 2026-01-31, 1 gives Q4 2025 and 2 gives Q3
  // 2025. The running quarter is not offered by itself.
  return [
    { ...quarterOf(today, 1), kind: 'quarter' },
    { ...quarterOf(today, 2), kind: 'quarter' },
    { label: `${year} so far`, from: makeDay(year, 1, 1), to: today, kind: 'year' },
  ];
}

/** Null unless both days are given, in order. */
export function customPeriod(from: string, to: string, today = localDay()): TabPeriod | null {
  const label = `${nearDayText(from, to)} – ${nearDayText(to, today)}`;
  // Days written as year-month-day sort as text in calendar order, so a string comparison is
  // enough. A single day, with both ends equal, is valid.
  return from && to && from <= to ? { label, from, to, kind: 'custom' } : null;
}

/** The first of the periods offered that holds these days, or else just these. */
export function periodHolding(from = '', to = '', today = localDay()): TabPeriod | undefined {
  const days = customPeriod(from, to, today);
  return days ? (periods(today).find((offered) => offered.from <= from && to <= offered.to) ?? days) : undefined;
}

/**
 * Counts distinct numbers as written; documents without one add nothing.
 */
export function countSupplierNumbers({ items }: ShownVatRun): number {
  return new Set(items.documents.map(({ supplierVat }) => supplierVat).filter(Boolean)).size;
}

/**
 * Both null and 0 leave out the VIES part.
 */
export function preparedLine(at: number, viesNumbers: number | null): string {
  return joinPresent([
    `Prepared ${localTime(at)} from everything read and checked`,
    viesNumbers ? `VIES asked for ${plural(viesNumbers, 'number')}` : null,
  ]);
}

export type ReadinessAction = 'documents' | 'toCheck' | 'movements' | 'profile' | 'vies';

export interface ReadinessItem {
  text: string;
  tone: 'warn' | 'ok';
  /**
   * Absent on items taken from gaps and on those with the tone `ok`.
   */
  action?: ReadinessAction;
}

interface OpenPoints {
  byStatus: Pick<VatRunSummary['byStatus'], 'not-read' | 'review'>;
  transactions: { toType: number };
  gaps: readonly string[];
  billsToPay?: number;
}

/** What comes first. The VAT report lists every gap, with what to do about it. */
export function readiness(
  { byStatus, transactions, gaps, billsToPay }: OpenPoints,
  { profileConfirmed, viesAsked }: { profileConfirmed: boolean; viesAsked: boolean },
): ReadinessItem[] {
  // The order of the pushes is the order of importance, since the end of the list is what gets
  // cut.
  const items: ReadinessItem[] = [];
  const warn = (text: string, action?: ReadinessAction) => items.push({ text, tone: 'warn', action });
  if (byStatus['not-read'] > 0) warn(`${plural(byStatus['not-read'], 'document')} not read yet`, 'documents');
  if (byStatus.review > 0) warn(`${plural(byStatus.review, 'document')} to check`, 'toCheck');
  if (transactions.toType > 0) warn(`${plural(transactions.toType, 'movement')} to type`, 'movements');
  // While the profile is unconfirmed, gaps about it are covered by its own line below. Once it is
  // confirmed, they must be listed themselves.
  const isNamed = (text: string) => NAMED_ELSEWHERE.test(text) || (!profileConfirmed && text.includes('profile'));
  // Keeps what stands before the first dash or colon, so the filter judges the point and not the
  // advice after it.
  const further = gaps.map((gap) => gap.split(/ — |: /)[0] ?? gap).filter((text) => !isNamed(text));
  // One place is held back from the gaps. With two counts listed, 5 - 1 - 2 = 2 gaps fit.
  for (const text of further.slice(0, POINTS_NAMED - 1 - items.length)) warn(clip(text, POINT_LENGTH));
  if (!profileConfirmed) warn('The VAT profile is not confirmed', 'profile');
  // Asking is not enough: VIES may not have answered.
  if (viesAsked && !gaps.some((gap) => gap.includes('VIES')))
    items.push({ text: 'Every EU number checked with VIES', tone: 'ok' });
  else warn('Ask VIES for the VAT numbers', 'vies');
  if (billsToPay) items.push({ text: billsToPayText(billsToPay), tone: 'ok' });
  // Must come after every push, because a single warning rules it out.
  if (items.every(({ tone }) => tone === 'ok')) items.unshift({ text: 'Ready to keep', tone: 'ok' });
  return items.slice(0, POINTS_NAMED);
}

export function refundNote(
  { vat, deadline, route, belowMinimum, isOfYear, cite }: RefundClaim,
  homeCountry: string | undefined,
  today = localDay(),
): string {
  // Conditions that fail yield a falsy part, which `joinPresent` drops. A deadline equal to today
  // still reads “By”.
  const steps = joinPresent([
    deadline && `${deadline < today ? 'Its deadline was' : 'By'} ${dayWord(deadline)}`,
    route === 'refund-8th' && `through the ${countryName(homeCountry)} portal`,
    vat < 0 && 'VAT to give back: correct the earlier claim, unless the rest of the year makes up for it',
    belowMinimum &&
      (isOfYear ? 'below the year’s minimum' : 'below the period minimum — it goes with the year’s claim'),
  ]);
  // The citation is joined by a space, not as a further step: “By 30 Sep 2027 · through the Malta
  // portal (art. 15).”
  return `${joinPresent([steps, cite && `(${cite})`], ' ')}.`;
}

export function outsideLine(flows: readonly OutsideFlow[]): string {
  // Flows after the third are dropped without a mention. The outflow is shown only when the inflow
  // is zero.
  const named = flows
    .slice(0, FLOWS_NAMED)
    .map(
      ({ inflow, outflow, currency, type, counterparty }) =>
        `${money(inflow || outflow, currency)} ${OUT_WORD[type] ?? 'outside VAT'} (${counterparty})`,
    );
  return `Outside VAT: ${joinPresent(named)} — traced by counterparty.`;
}

/**
 * An empty vendor falls back to “Document” just as a missing document does.
 */
export function documentName(named: ShownDocument | undefined): string {
  return joinPresent([named?.vendor || 'Document', named?.number]);
}
