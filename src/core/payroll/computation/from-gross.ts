/** From a base salary to every line of the payslip. */
import { sumBy } from '#shared/collections';
import { ONE_OFF_DETAIL } from '#shared/payroll/pay-items';
import type { LineSide } from '#shared/payroll/records';
import type { PackLine, RulePack } from '../rules/packs';
import { computeLine, type Month } from './pack-lines';
import { CONTRACT_DEDUCTIONS, type ComputationLine, type Figures } from './records';

export type Extra = Pick<ComputationLine, 'code' | 'label' | 'amountCents'>;

export interface GrossInput extends Month {
  /** The base salary. */
  grossCents: number;
  /**
   * Taxable allowances and extras raise the gross that the pack works on; the non-taxable ones
   * only raise what is earned.
   */
  taxableAllowanceCents: number;
  nonTaxableAllowanceCents: number;
  contractDeductionCents: number;
  taxableExtras: Extra[];
  nonTaxableExtras: Extra[];
  oneOffDeductions: Extra[];
}

function plainLine(code: string, label: string, side: LineSide, amountCents: number): ComputationLine {
  return { code, label, side, baseCents: null, ratePct: null, amountCents };
}

/**
 * Spares the payslip empty optional lines. The base salary and the totals do not pass through
 * here, so they show even at zero.
 */
function unlessZero(line: ComputationLine): ComputationLine[] {
  return line.amountCents === 0 ? [] : [line];
}

/**
 * The detail is more than a text for the reader: itemsIn compares it to tell whether an item was
 * taxable.
 */
function oneOffLines(extras: Extra[], side: LineSide, detail: string): ComputationLine[] {
  return extras.map(({ code, label, amountCents }) => ({ ...plainLine(code, label, side, amountCents), detail }));
}

function totalOf(lines: ComputationLine[], side: LineSide): number {
  return sumBy(lines, (line) => (line.side === side ? line.amountCents : 0));
}

/**
 * Runs the pack's lines in their written order, which matters: a line that reduces the taxable
 * base affects only those after it. With a gross of 3000, reductions of 450 and 150 leave 2400 for
 * the next line.
 */
function applyPack(pack: RulePack, earned: { gross: number; salary: number }, month: Month) {
  const { gross, salary } = earned;
  const named = new Map([
    ['GROSS', gross],
    ['BASE', salary],
  ]);
  const lines: ComputationLine[] = [];
  let taxable = gross;

  // A base is the gross, what is still taxable at this point, or the amount of a line already
  // computed. A reference to a later line throws, since its amount is not in the map yet.
  function baseOf({ base }: PackLine): number {
    if (typeof base === 'string') return base === 'gross' ? gross : taxable;
    const amount = named.get(base.code);
    if (amount === undefined) throw new Error(`Rule pack: base refers to unknown line ${base.code}`);
    return amount;
  }

  for (const rule of pack.lines) {
    const line = computeLine(rule, baseOf(rule), month);
    // Asks the rule and not the computed line for its side, because computeLine shows an allowance
    // under a side of its own and its reduction would be missed.
    if (rule.side === 'employee' && rule.reduces === 'taxable') taxable = Math.max(0, taxable - line.amountCents);
    named.set(line.code, line.amountCents);
    lines.push(line);
  }
  return { lines, taxable };
}

export function computeFromGross(pack: RulePack, input: GrossInput): Figures {
  const taxedEarnings = [
    plainLine('BASE', 'Base salary', 'earning', input.grossCents),
    ...unlessZero(plainLine('ALLOW_T', 'Taxable allowances', 'earning', input.taxableAllowanceCents)),
    ...oneOffLines(input.taxableExtras, 'earning', ONE_OFF_DETAIL.taxable),
  ];
  // Taken before the non-taxable earnings join, so no contribution or tax is counted on them.
  const grossCents = totalOf(taxedEarnings, 'earning');
  const statutory = applyPack(pack, { gross: grossCents, salary: input.grossCents }, input);
  const lines = [
    ...taxedEarnings,
    ...unlessZero(plainLine('ALLOW_NT', 'Non-taxable allowances', 'earning', input.nonTaxableAllowanceCents)),
    ...oneOffLines(input.nonTaxableExtras, 'earning', ONE_OFF_DETAIL.notTaxable),
    ...statutory.lines,
    ...unlessZero(plainLine(CONTRACT_DEDUCTIONS, 'Contractual deductions', 'employee', input.contractDeductionCents)),
    ...oneOffLines(input.oneOffDeductions, 'employee', ONE_OFF_DETAIL.deduction),
  ];
  const earned = totalOf(lines, 'earning');
  const employeeDeductionsCents = totalOf(lines, 'employee');
  const netCents = earned - employeeDeductionsCents;
  // The employer bears all that is earned plus its own contributions. What is withheld from the
  // employee is part of the earnings already: 3930 earned and 610.50 on top cost 4540.50.
  const employerCostCents = earned + totalOf(lines, 'employer');
  lines.push(
    plainLine('NET', 'Net pay', 'summary', netCents),
    plainLine('EMPLOYER_COST', 'Total employer cost', 'summary', employerCostCents),
  );
  return { grossCents, taxableCents: statutory.taxable, employeeDeductionsCents, employerCostCents, netCents, lines };
}
