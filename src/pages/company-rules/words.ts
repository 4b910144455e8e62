/** A company's budget and provisioning rules in words. */

import { screenMoney0 } from '#pages/budget/words/money';
import { USE_WORDS } from '#pages/budget/words/profile';
import { CADENCE_WORDS } from '#pages/cash/words';
import { pct } from '#shared/budget/words/formats';
import { type AccountChoice, RULE_DEFAULTS, type RulesAnswer, type VatRule } from '#shared/company/rules';
import { joinPresent, plural } from '#shared/text';
import { record, text } from '#shared/values';
import { dayLong } from '#shared/written-days';

/**
 * A pair and not an object, in the order in which keyValues takes its rows.
 */
export type Fact = [label: string, words: string];

/**
 * Plain data with no elements in it: the screen's rulesCard draws it, and a test can read the
 * words without a page.
 */
export interface RulesCard {
  title: string;
  facts: Fact[];
  hint?: string;
}

/**
 * Names of the rules whose default is a number. Each key maps to itself or to never, and indexing
 * by all the keys drops the nevers: 'tolerance_bp' stays, while 'matrix', an object, falls out. A
 * misspelt key in thresholdCards therefore fails to compile.
 */
type Threshold = {
  [Key in keyof typeof RULE_DEFAULTS]: (typeof RULE_DEFAULTS)[Key] extends number ? Key : never;
}[keyof typeof RULE_DEFAULTS];

/**
 * The spread comes first, so the two uses written here win over any of the same name. Partial
 * makes a lookup possibly undefined, which forces vatCard to have a fallback.
 */
const VAT_USES: Partial<Record<string, string>> = {
  ...USE_WORDS,
  commercial: 'Commercial',
  mixed: 'Private and commercial',
};

const VAT_SOURCES: Partial<Record<string, string>> = {
  default: 'The defaults',
  operator: 'Set by a person',
  derived: 'The company’s records',
};

/**
 * The keys are the values of the charter income rule itself; the sheet builds its select from
 * them.
 */
export const INCOME_WORDS = {
  operating: 'Into the operating account',
  elsewhere: 'Kept out of the operating account',
};

/**
 * A rule that is missing, is text or is not finite gives the default. A stored 0 is a number and
 * is kept: it means nought, not unset.
 */
function thresholdOf(rules: object, key: Threshold): number {
  const value = record(rules)[key];
  return typeof value === 'number' && Number.isFinite(value) ? value : RULE_DEFAULTS[key];
}

/**
 * Nothing about the shape of the cover is taken for granted. An entry with just a start reads
 * "Cover", the day and a dash for the end; no list, or an empty one, gives "No cover set".
 */
export function coverWords({ rules }: RulesAnswer): string {
  const entries = Array.isArray(rules.cover) ? rules.cover.map(record) : [];
  const words = entries.map(({ name, from, to }) => {
    const days = [from, to].map((day) => (text(day) ? dayLong(text(day)) : '—'));
    return `${text(name) || 'Cover'} · ${days.join('–')}`;
  });
  return words.join('; ') || 'No cover set';
}

/** The rules that are only shown. Only a yacht has provisioning. */
export function thresholdCards({ rules, currency, parts }: RulesAnswer, isYacht: boolean): RulesCard[] {
  // share words the keys that end in _bp as percentages; money words those that end in _minor in
  // the company's currency. Swapping them would compile, as both take any Threshold.
  const share = (key: Threshold) => pct(thresholdOf(rules, key));
  const money = (key: Threshold) => screenMoney0(thresholdOf(rules, key), currency);
  // The allowance lies inside the matrix, out of reach of thresholdOf, so its card repeats the
  // same test and fallback by hand.
  const { allowance_bp: allowance } = record(rules.matrix);
  const onOff = (isOn: boolean) => (isOn ? 'On' : 'Off');
  // The cards and their order don't depend on the rules. isYacht decides on one row, Provisioning,
  // which also carries the word "yacht".
  return [
    {
      title: 'Revisions',
      facts: [
        [
          'Back to the owner above',
          `${share('reapprove_total_bp')} of the total · ${share('reapprove_bucket_bp')} of a bucket`,
        ],
      ],
      hint: 'Below that, the owner is told.',
    },
    {
      title: 'Tolerance',
      facts: [
        ['A bill against its order', `${share('tolerance_bp')} or ${money('tolerance_minor')}, whichever is more`],
        ['A supplier’s changes', share('supplier_edit_bp')],
      ],
      hint: 'Above it, the bill or the order goes back for approval.',
    },
    {
      title: 'Quotes',
      facts: [
        ['Ask for quotes above', money('quote_over_minor')],
        ['Quotes asked · at least', `${thresholdOf(rules, 'quotes_wanted')} · ${thresholdOf(rules, 'quotes_min')}`],
      ],
    },
    {
      title: 'Charter APA',
      facts: [
        ['APA low below', `${share('apa_low_bp')} of the APA`],
        [
          'Trip allowance',
          `${pct(Number.isFinite(allowance) ? Number(allowance) : RULE_DEFAULTS.matrix.allowance_bp)} of the APA`,
        ],
      ],
    },
    {
      title: 'Line notes',
      facts: [
        ['Will be over', `projected ${share('will_be_over_bp')} over`],
        ['Needs a note', `above ${share('note_over_bp')} over`],
      ],
      hint: 'The captain or the manager writes the note, and the owner reads it beside the line.',
    },
    {
      title: 'Parts and market',
      facts: [
        ...(isYacht ? [['Provisioning', `${onOff(parts.provisioning)} for this yacht`] satisfies Fact] : []),
        ['Market for owners', onOff(parts.market_for_owners)],
      ],
    },
  ];
}

/** The first account for everyday money in the currency. */
function operatingAccount(accounts: readonly AccountChoice[], currency: string): AccountChoice | undefined {
  // An account that states no currency counts as being in the wanted one. For EUR, an APA account,
  // one labelled "Refit Reserve" and one in GBP are passed over, and the next without a currency
  // is taken.
  return accounts.find(
    ({ apa, label, currency: held }) => !apa && !/reserve/i.test(label) && (held ?? currency) === currency,
  );
}

function apaWords({ cash }: RulesAnswer, accounts: readonly AccountChoice[]): string {
  // An id that matches no known account adds an empty list and so vanishes: two ids with one
  // account known give one label.
  const chosen = cash.apa_accounts.flatMap((id) => accounts.find(({ qzid }) => qzid === id) ?? []);
  // Falls back to the accounts marked as APA when none was chosen, and also when none of the
  // chosen ones is known here.
  const held = chosen.length > 0 ? chosen : accounts.filter(({ apa }) => apa);
  return joinPresent(
    [...held.map(({ label }) => label), cash.apa_in_operating ? 'counted in operating' : 'kept apart'],
    ', ',
  );
}

export function cashFacts(answer: RulesAnswer, accounts: readonly AccountChoice[]): Fact[] {
  const { cash, currency } = answer;
  // Both the label and the fallback have to fit after "into" in the charter income row.
  const operating = operatingAccount(accounts, currency)?.label ?? 'the operating account';
  return [
    [
      'Floor of the operating account',
      cash.floor_minor === null ? 'Not set yet' : screenMoney0(cash.floor_minor, currency),
    ],
    ['Top-up rhythm', CADENCE_WORDS[cash.cadence]],
    ['Ask the owner', `${plural(cash.lead_days, 'day')} before the due date`],
    ['Bills with no due date', `${plural(cash.terms_days, 'day')} after the bill’s date`],
    ['APA money', apaWords(answer, accounts)],
    ['Charter income', cash.charter_income === 'operating' ? `into ${operating}` : 'kept out of the operating account'],
  ];
}

/**
 * A use or source without words of its own is shown as it was stored, and an empty one as a dash.
 */
export function vatCard({ kind, reclaim_bp, source }: VatRule): RulesCard {
  return {
    title: 'VAT profile',
    facts: [
      ['Use', VAT_USES[kind] ?? (kind || '—')],
      ['VAT reclaimed', pct(reclaim_bp)],
      ['From', VAT_SOURCES[source] ?? (source || '—')],
    ],
    hint: 'Budget figures include VAT.',
  };
}

/**
 * An empty string gives the dash as well as null does.
 */
export function dayOrDash(day: string | null): string {
  return day ? dayLong(day) : '—';
}

/**
 * A company without a reserve gets a hint in place of facts, to which the screen adds the button
 * for setting one.
 */
export function reserveCard({ reserve, currency }: RulesAnswer): RulesCard {
  const title = 'Reserve';
  if (!reserve) {
    const hint = 'No reserve set yet: an amount a year moved into its own account, apart from the budget’s lines.';
    return { title, facts: [], hint };
  }
  const money = (minor: number) => screenMoney0(minor, currency);
  // Null means not known, and its row is left out; an amount of 0 is known and keeps its row.
  const { moved_minor: moved, balance_minor: balance } = reserve;
  return {
    title,
    facts: [
      ['Refit & survey reserve', `${money(reserve.target_annual_minor)} a year`],
      ['Into the reserve', `${money(reserve.monthly_minor)} a month`],
      ...(moved === null ? [] : [['Moved this year', money(moved)] satisfies Fact]),
      ...(balance === null ? [] : [['Balance', money(balance)] satisfies Fact]),
      ['Last transfer · next', `${dayOrDash(reserve.last_on)} · ${dayOrDash(reserve.next_on)}`],
    ],
  };
}

/** The accounts that the reserve can lie in. Its own stays one of them, even where its bank is not on this Mac. */
export function reserveChoices(
  reserve: RulesAnswer['reserve'],
  accounts: readonly AccountChoice[],
): { value: string; label: string }[] {
  // If the stored account were missing from the choices, the select could not show it, and a save
  // might move the reserve elsewhere unnoticed. For 'savings', which is listed, nothing is added;
  // an unlisted one goes first.
  const choices = accounts.filter(({ apa }) => !apa).map(({ qzid, label }) => ({ value: qzid, label }));
  if (!reserve?.account || choices.some(({ value }) => value === reserve.account)) return choices;
  return [{ value: reserve.account, label: reserve.account_label ?? 'The reserve’s account' }, ...choices];
}

/** Whether the company follows the default limits of who approves what. */
export function hasDefaultMatrix({ defaults }: RulesAnswer): boolean {
  // The answer lists by name the rules that are still at their defaults.
  return defaults.includes('matrix');
}
