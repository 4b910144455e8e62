/** What the taxes panel says of a tax pack. Amounts are shown per currency: the pack's plain sums mix them. */
import type { Accountant } from '#core/statements/accountant';
import type { IssueCode, TaxPack, TaxPackCountry, VatPosition } from '#core/statements/tax-pack/records';
import type { Tone } from '#pages/kit/tone';
import { countBy, sumBy } from '#shared/collections';
import { round2 } from '#shared/money';
import { compareText, joinPresent, plural } from '#shared/text';
import { DASH } from '../words';
import { packAmount } from './words';

/**
 * One amount or word of a figure, already written out; the tone and the hint are left to whoever
 * draws it.
 */
interface StatValue {
  text: string;
  /** Neutral is drawn muted. */
  tone?: Tone;
  hint?: string;
}

/**
 * A figure carries its values even when it does not apply, because the home country shows it all
 * the same. They must therefore make sense for an empty country too.
 */
export interface Stat {
  name: string;
  /** One for each currency. */
  values: StatValue[];
  /** Whether it has anything to say; the home country shows it regardless. */
  applies: boolean;
}

/**
 * An invoice or a transaction brought to one shape, so that both can stand in a single list.
 */
export interface GapRow {
  /**
   * Empty when unknown, which is what puts undated rows last in gapRows.
   */
  date: string;
  reference: string;
  party: string;
  amount: string;
  kinds: IssueCode[];
}

/**
 * The currency may be null here, for a country in which neither VAT nor payroll names one.
 */
type Position = Omit<VatPosition, 'currency'> & { currency: string | null };

/** A currency in which no VAT arose is left out. */
function positionsOf({ vat, payroll }: TaxPackCountry): Position[] {
  // Stands in when no VAT arose, so that the figures show a zero and not an empty space. It
  // borrows the first VAT currency or else that of payroll; with neither, the zero is written
  // without a currency.
  const nothing = {
    currency: vat.currencies[0] ?? payroll.currency,
    output: 0,
    input: 0,
    claimable: 0,
    claimablePending: 0,
  };
  const withVat = vat.positions.filter(
    ({ output, input, claimable, claimablePending }) => output || input || claimable || claimablePending,
  );
  return withVat.length > 0 ? withVat : [nothing];
}

/**
 * Output VAT less what may be claimed, not less all input VAT. Output 100 and claimable 40 give
 * 60, payable; output 10 and claimable 22.5 give −12.5, written as −€12.50 with the hint to
 * reclaim.
 */
function netPosition({ output, claimable, currency }: Position): StatValue {
  // Rounded before it is compared with zero, so that a remainder of floating-point arithmetic does
  // not show as 0.00 payable.
  const net = round2(output - claimable);
  const text = packAmount(Math.abs(net), currency);
  if (net === 0) return { text };
  // The amount was written from its absolute value, so the minus is put in front here, before the
  // currency sign.
  return net > 0 ? { text, hint: 'Payable' } : { text: `−${text}`, tone: 'ok', hint: 'Reclaim' };
}

function shown({ isHome }: TaxPackCountry, stats: Stat[]): Stat[] {
  return stats.filter(({ applies }) => applies || isHome);
}

/**
 * The figures a card leads with. All of them draw on the same positionsOf list, so their values
 * stand in the same order of currencies.
 */
export function leadStats(entry: TaxPackCountry): Stat[] {
  const positions = positionsOf(entry);
  // The colour is decided for each currency: with 22.5 claimable in EUR and 0 in GBP, the first
  // gets the tone and the second stays neutral.
  const marked = (key: 'claimable' | 'claimablePending', tone: Tone, hint: string): StatValue[] =>
    positions.map((position) => ({
      text: packAmount(position[key], position.currency),
      tone: position[key] === 0 ? 'neutral' : tone,
      hint,
    }));
  return shown(entry, [
    { name: 'Net VAT position', applies: true, values: positions.map(netPosition) },
    { name: 'Reclaimable', applies: true, values: marked('claimable', 'ok', 'Fiscally verified input VAT only') },
    {
      name: 'Pending check',
      applies: hasVatToCheck(entry),
      values: marked('claimablePending', 'warn', 'Input VAT waiting for the fiscal check'),
    },
  ]);
}

/**
 * The remaining figures. VAT amounts come from the positions, while counts from the pack decide
 * whether most of them apply.
 */
export function secondStats(entry: TaxPackCountry): Stat[] {
  const { vat, register, missing, payroll, otherTaxes } = entry;
  const amounts = (key: 'output' | 'input') =>
    positionsOf(entry).map((position) => ({ text: packAmount(position[key], position.currency) }));
  // Self-assessed VAT follows the output amounts as further values, and a currency without any
  // adds none. Having some is enough to show Output VAT even when no output invoice was counted.
  const owed = positionsOf(entry).flatMap(({ selfAssessed, currency }): StatValue[] =>
    selfAssessed ? [{ text: `${packAmount(selfAssessed, currency)} self-assessed`, tone: 'neutral' }] : [],
  );
  const none: StatValue[] = [{ text: DASH, tone: 'neutral' }];
  const gross = payroll.byCurrency.map((totals) => ({ text: packAmount(totals.gross, totals.currency) }));
  const notSeen: StatValue[] = [{ text: 'not shown', tone: 'neutral', hint: 'Your role does not include payroll.' }];
  // Used only when there are no payslips. Withheld pay then reads as not shown, since a dash would
  // say that nobody was paid.
  const noGross = payroll.withheld ? notSeen : none;
  return shown(entry, [
    { name: 'Output VAT', applies: vat.output.count > 0 || owed.length > 0, values: [...amounts('output'), ...owed] },
    { name: 'Input VAT', applies: vat.input.count > 0, values: amounts('input') },
    { name: 'Invoices', applies: register.length > 0, values: [{ text: String(register.length) }] },
    {
      name: 'Undocumented',
      applies: missing.length > 0,
      values: [
        {
          text: String(missing.length),
          tone: missing.length > 0 ? 'warn' : 'neutral',
          hint: 'Transactions in this country without a document',
        },
      ],
    },
    { name: 'Payroll gross', applies: payroll.payslips > 0, values: payroll.payslips > 0 ? gross : noGross },
    {
      name: 'Other taxes & duties',
      applies: otherTaxes.length > 0,
      values: otherTaxes.length > 0 ? [{ text: plural(otherTaxes.length, 'payment') }] : none,
    },
  ]);
}

/** Nobody claims this VAT until somebody has decided or confirmed something, which is no gap of a document. */
export function hasVatToCheck({ vat }: TaxPackCountry): boolean {
  return vat.positions.some(({ claimablePending }) => claimablePending !== 0);
}

/**
 * An invoice or a transaction counts once, however many issues it has: 2 invoices with issues and
 * 3 undocumented transactions make 5.
 */
export function gapCount({ quality, missing }: TaxPackCountry): number {
  return quality.withIssues + missing.length;
}

/** Newest first, those without a date last. */
export function gapRows({ register, missing }: Pick<TaxPackCountry, 'register' | 'missing'>): GapRow[] {
  // Invoices without issues drop out here, while every row of missing is a gap by being there.
  const invoices = register
    .filter(({ issues }) => issues.length > 0)
    .map(({ issueDate, invoiceNumber, invoiceId, vendorName, total, currency, issues }) => ({
      date: issueDate ?? '',
      reference: invoiceNumber || `Invoice #${invoiceId}`,
      party: vendorName || DASH,
      amount: total === null ? '' : packAmount(total, currency),
      kinds: issues,
    }));
  // Money going out has a negative amount; the list shows its size only. A payment has no number
  // of its own, so its date serves as the reference.
  const payments = missing.map(({ date, counterparty, narrative, amount, currency, issues }) => ({
    date: date ?? '',
    reference: date ?? DASH,
    party: counterparty || narrative || DASH,
    amount: packAmount(Math.abs(amount), currency),
    kinds: issues,
  }));
  // Comparing second with first turns the order round, and an empty date, the smallest text, ends
  // up last. The sort works on a new array and leaves the pack's own lists alone.
  return [...invoices, ...payments].sort((first, second) => compareText(second.date, first.date));
}

/** The most frequent first. */
export function gapKinds(rows: readonly GapRow[]): [kind: IssueCode, count: number][] {
  // A row counts under each of its kinds, so the counts may add up to more than the number of
  // rows.
  return [...countBy(rows.flatMap(({ kinds }) => kinds))].sort(([, first], [, second]) => second - first);
}

/**
 * Gaps take precedence over VAT to check: with 3 gaps and 1 country to check, only the gaps are
 * named. Accountant-ready is reached only when both are zero, and a pack without countries gets no
 * line.
 */
export function statusLine({ rangeLabel, countries }: Pick<TaxPack, 'rangeLabel' | 'countries'>): string {
  if (countries.length === 0) return '';
  const gaps = sumBy(countries, gapCount);
  const toCheck = countries.filter(hasVatToCheck).length;
  if (gaps === 0 && toCheck > 0) return `${rangeLabel} · VAT to check in ${plural(toCheck, 'jurisdiction')}`;
  return `${rangeLabel} · ${gaps > 0 ? plural(gaps, 'data gap') : 'accountant-ready'} across ${plural(countries.length, 'jurisdiction')}`;
}

/**
 * Three cases: nobody on file, somebody without an email, and somebody the covering email can be
 * drafted to. Preparing is possible in each.
 */
export function recipientNote(accountant: Accountant | null): string {
  if (!accountant)
    return 'No accountant on file — the documents are still prepared; add one to draft the covering email.';
  const { firm, contact, email } = accountant;
  const mail = email
    ? `the covering email is drafted to ${email}.`
    : 'add an email to the accountant to draft the covering message.';
  return `For ${joinPresent([firm, contact])} — ${mail}`;
}
