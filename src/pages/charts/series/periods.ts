import { addDays, daysBetween } from '#shared/days';

/** The periods that a chart card offers, in the order of its switch. */
export const PERIODS = ['30d', '90d', '12m', 'ytd'] as const;
export type PeriodKind = (typeof PERIODS)[number];

export const PERIOD_LABEL: Record<PeriodKind, string> = {
  '30d': '30 days',
  '90d': '90 days',
  '12m': '12 months',
  ytd: 'This year',
};

const PERIOD_WORDS: Record<PeriodKind, string> = {
  '30d': 'the last 30 days',
  '90d': 'the last 90 days',
  '12m': 'the last 12 months',
  ytd: 'this year',
};

const PERIOD_DAYS = { '30d': 30, '90d': 90, '12m': 365 };

export type Period = {
  kind: PeriodKind;
  from: string;
  to: string;
  prevFrom: string;
  prevTo: string;
  days: number;
  words: string;
};

/** The period of a kind that ends today. */
export function periodOf(kind: PeriodKind, today: string): Period {
  const from = kind === 'ytd' ? `${today.slice(0, 4)}-01-01` : addDays(today, 1 - PERIOD_DAYS[kind]);
  const days = daysBetween(from, today) + 1;
  return { kind, from, to: today, ...periodBefore(from, today), days, words: PERIOD_WORDS[kind] };
}

/** The range of the same length that ends the day before `from`. */
export function periodBefore(from: string, to: string): { prevFrom: string; prevTo: string } {
  return { prevFrom: addDays(from, -(daysBetween(from, to) + 1)), prevTo: addDays(from, -1) };
}
