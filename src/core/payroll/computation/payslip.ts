/** One month's pay from a contract's terms and its rule pack. Nothing is read or kept. */
import { sumBy } from '#shared/collections';
import { toCents } from '#shared/money';
import { isPeriod, periodBounds } from '#shared/payroll/periods';
import type { NamedAmount } from '#shared/payroll/records';
import { clip } from '#shared/text';
import type { RulePack } from '../rules/packs';
import { centsText, leastCents, payable, proRate } from './cents';
import { coveredDays } from './days';
import { computeFromGross, type Extra, type GrossInput } from './from-gross';
import type { Month } from './pack-lines';
import { derivedParams, resolveParams } from './params';
import { type Computation, type OneOffItem, PayrollRulesError, type Terms } from './records';

/**
 * Bounds the count in smallestGross, which is in whole units and not cents for a currency without
 * decimals.
 */
const HIGHEST_GROSS_CENTS = 1e13;

/**
 * Returns the sentence of the first objection, or null. The period's form is checked first,
 * because its bounds are needed further down.
 */
function refusalOf(pack: RulePack, { currency }: Terms, period: string, verified: boolean): string | null {
  if (!isPeriod(period)) return `Bad period ${clip(period, 40)}`;
  if (pack.year && pack.requiresVerification && !verified) {
    return `Payslips of ${pack.year} wait until a named person has verified that year’s figures of “${pack.title}”.`;
  }
  if (pack.requiresVerification && !verified) {
    return `Rule pack "${pack.title}" (${pack.id} ${pack.version}) has not been verified — record who verified its rates before running payroll.`;
  }
  const { start, end } = periodBounds(period);
  // One day in common with the month is enough for the pack to hold. Without an effectiveTo it has
  // no end.
  if (pack.effectiveFrom > end || (pack.effectiveTo && pack.effectiveTo < start)) {
    return `Rule pack ${pack.id} ${pack.version} is not effective for ${period}.`;
  }
  if (pack.currency && pack.currency !== currency) {
    return `Rule pack ${pack.id} is defined in ${pack.currency}; the contract is in ${currency}.`;
  }
  return null;
}

/** What the contract pays in any month, for the days of this one. */
function recurringPay({ monthlyAmount, allowances, deductions }: Terms, month: Month): GrossInput {
  // Days first, rounding to a payable amount second. Entries are summed before either, so a list
  // of allowances is rounded once and not entry by entry.
  const share = (cents: number) => payable(proRate(cents, month.daysWorked, month.daysInPeriod), month.currency);
  const shareOf = (entries: NamedAmount[]) => share(sumBy(entries, ({ amount }) => toCents(amount)));
  return {
    ...month,
    grossCents: share(toCents(monthlyAmount)),
    taxableAllowanceCents: shareOf(allowances.filter(({ taxable }) => taxable)),
    nonTaxableAllowanceCents: shareOf(allowances.filter(({ taxable }) => !taxable)),
    contractDeductionCents: shareOf(deductions),
    taxableExtras: [],
    nonTaxableExtras: [],
    oneOffDeductions: [],
  };
}

/**
 * One-off items are paid in full, whatever days were worked. Amounts that are zero, negative or
 * not a number are left out before numbering, so the codes made here have no gaps.
 */
function extrasOf(prefix: string, currency: string, items: OneOffItem[] = []): Extra[] {
  return items
    .filter(({ amount }) => Number.isFinite(amount) && amount > 0)
    .map(({ code, label, amount }, index) => ({
      code: code || `${prefix}_${index + 1}`,
      label,
      amountCents: payable(toCents(amount), currency),
    }));
}

/** The smallest base salary whose net reaches the target, counted in whatever `netOf` takes. */
function smallestGross(netOf: (gross: number) => number, target: number): number {
  let low = 0;
  // At least 100, because a target of zero would otherwise start at zero, and doubling that gets
  // nowhere.
  let high = Math.max(4 * target, 100);
  // Doubles until the net is enough, which gives the halving below an upper end known to reach the
  // target.
  while (high <= HIGHEST_GROSS_CENTS && netOf(high) < target) high *= 2;
  if (high > HIGHEST_GROSS_CENTS) {
    throw new PayrollRulesError('Gross-up did not converge — check the rule pack (net must increase with gross).');
  }
  // The answer stays between low and high: high reaches the target, and everything below low falls
  // short. This holds only while a higher gross never yields a lower net.
  while (low < high) {
    const middle = Math.floor((low + high) / 2);
    if (netOf(middle) >= target) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** The agreed net is that of the recurring pay. Counting one-off items in would swallow a bonus and forgive an advance. */
function grossUp(pack: RulePack, recurring: GrossInput): { grossCents: number; notes: string[] } {
  // On a net basis the contract's amount arrives in the field for the gross, already shared by
  // days. The contract's allowances and deductions count towards this net, so an allowance lowers
  // the base that is found.
  const { grossCents: target, currency } = recurring;
  const netOf = (grossCents: number) => computeFromGross(pack, { ...recurring, grossCents }).netCents;
  const least = leastCents(currency);
  // Counts in the least payable unit, so that a base in yen comes out whole.
  const grossCents = least * smallestGross((count) => netOf(count * least), target);
  const achieved = netOf(grossCents);
  const note = `Net agreed ${centsText(target)} ${currency}: the smallest gross meeting it yields ${centsText(achieved)} (rounding, +${centsText(achieved - target)}).`;
  // Rounding can step over the exact net; the note appears only then, and the difference is in the
  // employee's favour.
  return { grossCents, notes: achieved === target ? [] : [note] };
}

export function computePayslip(
  pack: RulePack,
  terms: Terms,
  period: string,
  options: { verified: boolean },
): Computation {
  // Must come before the days are counted, which needs a well-formed period.
  const refusal = refusalOf(pack, terms, period, options.verified);
  if (refusal) throw new PayrollRulesError(refusal);
  const days = coveredDays(terms, period, pack.proRata);
  if (days.daysWorked <= 0) throw new PayrollRulesError(`Contract is not active in ${period}.`);

  const { basis, currency, oneOff } = terms;
  // The contract's own values go in before the derived ones are worked out, so a changed yearly
  // figure or rate also changes the monthly ones.
  const params = derivedParams(pack, resolveParams(pack, terms.ruleParams));
  const recurring = recurringPay(terms, { ...days, currency, params });
  const salary = basis === 'gross' ? { ...recurring, notes: [] } : grossUp(pack, recurring);
  // One-off items join only now, with the base settled. A net of 4500 with a bonus of 500 pays
  // 5000, and with an advance of 100 it pays 4400, while the base stays the same.
  const figures = computeFromGross(pack, {
    ...recurring,
    grossCents: salary.grossCents,
    taxableExtras: extrasOf('EXTRA', currency, oneOff?.taxableExtras),
    nonTaxableExtras: extrasOf('REIMB', currency, oneOff?.nonTaxableExtras),
    oneOffDeductions: extrasOf('DED', currency, oneOff?.deductions),
  });
  const { start, end } = periodBounds(period);
  return {
    packId: pack.id,
    packVersion: pack.version,
    jurisdiction: pack.jurisdiction,
    currency,
    period,
    periodStart: start,
    periodEnd: end,
    ...days,
    proRataFactor: days.daysWorked / days.daysInPeriod,
    basis,
    ...figures,
    notes: [...pack.notes, ...salary.notes],
    params,
  };
}
