/** The steps that a new company walks through until its home fills itself. */
import type { HomeExtra, SetupKey, SetupStep } from '#core/homes/records';
import { SERVICE_NAME } from '#shared/addresses';
import { daysBetween, localDay } from '#shared/days';
import { isPresent } from '#shared/values';

const SETTLED_DAYS = 14;

interface StepWords {
  /** While it is open, and once it is done. */
  title: string;
  doneTitle: string;
  detail: string;
  /** The label of the button that leads to it. */
  action: string;
  /** On whom it waits. */
  who: 'you' | 'bank' | 'crew' | 'payroll';
}

/** In the order in which the homes list them. */
export const STEP: Record<SetupKey, StepWords> = {
  tolvik: {
    title: `Put it on ${SERVICE_NAME}`,
    doneTitle: 'On Tolvik',
    detail: 'Sign in to Tolvik to share it with the team',
    action: 'Sign in',
    who: 'you',
  },
  bank: {
    title: 'Connect the bank',
    doneTitle: 'The bank is connected',
    detail: 'Its cash joins the figures on this page',
    action: 'Connect a bank',
    who: 'bank',
  },
  mmsi: {
    title: 'Add her MMSI',
    doneTitle: 'She is on the map',
    detail: 'Her MMSI puts her on the map, every 5 minutes',
    action: 'Add her MMSI',
    who: 'you',
  },
  invoices: {
    title: 'The first invoices',
    doneTitle: 'Invoices are read',
    detail: 'Tolvik reads them and finds their payments',
    action: 'Add documents',
    who: 'you',
  },
  crew: {
    title: 'The crew on Mossbinder',
    doneTitle: 'The crew send receipts',
    detail: 'Their receipts arrive read and matched',
    action: 'Invite the crew',
    who: 'crew',
  },
  payroll: {
    title: 'Payroll people and the pay day',
    doneTitle: 'Payroll is set up',
    detail: 'Crew profiles, contracts, certificates',
    action: 'Add the payroll people',
    who: 'payroll',
  },
  vat: {
    title: 'Confirm the VAT profile',
    doneTitle: 'The VAT profile is confirmed',
    detail: 'Where the company is established and how it is taxed',
    action: 'Confirm it',
    who: 'you',
  },
  budget: {
    title: 'Set the year’s budget',
    doneTitle: 'A budget is set',
    detail: 'Actuals fill in from the bank by category',
    action: 'Set a budget',
    who: 'you',
  },
};

const STEP_KEYS = Object.keys(STEP) as SetupKey[];

export interface SetupRow extends StepWords {
  key: SetupKey;
  /** No company has it left to do. */
  done: boolean;
  open: { mcId: number; label: string }[];
}

export function stepWords(key: SetupKey): StepWords & { key: SetupKey } {
  return { key, ...STEP[key] };
}

/** One row for each step that any of the companies has. */
export function setupRows(companies: readonly { mcId: number; label: string; setup: SetupStep[] }[]): SetupRow[] {
  return STEP_KEYS.flatMap((key) => {
    const having = companies.flatMap(({ mcId, label, setup }) => {
      const step = setup.find((one) => one.key === key);
      return step ? [{ mcId, label, done: step.done }] : [];
    });
    if (having.length === 0) return [];
    const open = having.filter(({ done }) => !done).map(({ mcId, label }) => ({ mcId, label }));
    return { ...stepWords(key), done: open.length === 0, open };
  });
}

/** Whether every company is so new that its home would still be mostly empty. */
export function settingUp(extras: readonly (HomeExtra | null | undefined)[], now: number): boolean {
  const kept = extras.filter(isPresent);
  const today = localDay(now);
  const isNew = ({ series: { historyFrom } }: HomeExtra) =>
    historyFrom === null || daysBetween(historyFrom, today) < SETTLED_DAYS;
  return kept.every(isNew) && kept.some(({ setup }) => setup.some(({ done }) => !done));
}
