/** The words of the sheet with a company's cash rules. */

import { CADENCES, type CashRules, type Reserve } from '#shared/company/rules';
import { plural } from '#shared/text';
import { dayLong } from '#shared/written-days';
import { money0 } from '#shared/written-money';
import { roundingStep } from '../funding/working';
import type { CashAct, KeyValue } from '../records';
import { CADENCE_WORDS } from '../words';

/**
 * Takes just the rules that the sheet puts into sentences, so it can be called again with edited
 * values while the person types. `operatingName` and `reserve` may be null, and each has wording
 * for that case.
 */
interface RulesInput {
  yacht: string;
  cash: Pick<CashRules, 'lead_days' | 'terms_days' | 'apa_in_operating' | 'charter_income'>;
  apaNames: readonly string[];
  operatingName: string | null;
  reserve: Reserve | null;
  canEdit: boolean;
  ccy: string;
}

/**
 * Without a reserve there is one row that says so, instead of four rows of dashes. With one, a
 * missing account or date shows as a dash.
 */
function reserveRows(reserve: Reserve | null, currency: string): KeyValue[] {
  if (!reserve) return [{ k: 'Set aside a year', v: 'No reserve set yet' }];
  // `map` keeps the order of the array, so the first text is the yearly target and the second the
  // monthly sum.
  const [yearly, monthly] = [reserve.target_annual_minor, reserve.monthly_minor].map((minor) =>
    money0(minor, currency),
  );
  const dayWords = (day: string | null) => (day ? dayLong(day) : '—');
  return [
    { k: 'Set aside a year', v: `${yearly} = ${monthly} a month` },
    { k: 'Into', v: reserve.account_label ?? '—' },
    { k: 'Last transfer', v: dayWords(reserve.last_on) },
    { k: 'Next', v: dayWords(reserve.next_on) },
  ];
}

/**
 * Builds words from its input alone and changes nothing. The sheet calls it once to open and again
 * after each edit, then copies over the sentences that depend on the typed rules.
 */
export function rulesSheet({ yacht, cash, apaNames, operatingName, reserve, canEdit, ccy }: RulesInput) {
  // A general phrase stands in for an account without a name, so the sentences about APA money and
  // charter income still read whole.
  const operating = operatingName ?? 'the operating account';
  const hint = canEdit ? 'Nothing changed yet' : 'Only people with people.admin change these';
  const acts: [cancel: CashAct, save: CashAct] = [
    { kind: 'close', text: 'Cancel' },
    { kind: 'save', text: 'Save', tone: 'wine', disabled: true, hint },
  ];
  // Most texts here are fixed, but `askAhead`, `terms` and `income` follow the rules passed in:
  // with `lead_days` at 1 the first reads "1 day before the due date". When APA money is kept
  // apart and `apaNames` is empty, the joined string is empty and "its own account" takes its
  // place.
  return {
    eyebrow: `${yacht} · Cash`,
    title: 'Cash rules',
    intro: `The rules the 13-week forecast and the top-ups follow on ${yacht}. People who manage people (people.admin) change them; everyone who sees Cash reads them.`,
    floorHint: `A week that would fall below it asks for a top-up, rounded up to the next ${roundingStep(ccy)}. No figure is suggested: you set it.`,
    rhythm: CADENCES.map((cadence) => ({ cadence, text: CADENCE_WORDS[cadence] })),
    askAhead: `Ask the owner ${plural(cash.lead_days, 'day')} before the due date`,
    askHint: 'Calendar days. The forecast shows “ask today” or “ask by …” under each top-up.',
    terms: `Count them ${plural(cash.terms_days, 'day')} after the bill’s date`,
    apa: cash.apa_in_operating
      ? `APA money is counted in ${operating}`
      : `APA money is kept in ${apaNames.join(', ') || 'its own account'}`,
    apaHint: cash.apa_in_operating ? null : 'APA money is the charterer’s: it is kept apart and never counts in Cash.',
    income:
      cash.charter_income === 'operating'
        ? `Charter income is paid into ${operating}`
        : 'Charter income is kept out of the operating account',
    reserve: reserveRows(reserve, ccy),
    reserveHint: canEdit ? 'It is set, changed and ended in Settings.' : null,
    history: 'Each change is kept in the yacht’s history with who made it and when.',
    acts,
  };
}
