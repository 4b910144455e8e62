/** A computation is stored whole with its payslip and read back by the tax documents: its fields and codes are fixed. */
import type { Contract, LineSide, NamedAmount, PayBasis, PayslipLine } from '#shared/payroll/records';
import { fromCents } from './cents';

/** A refusal to compute, as a sentence for the person. A defect of a pack is a plain error. */
export class PayrollRulesError extends Error {
  override readonly name = 'PayrollRulesError';
}

/** The line of what the contract takes off the pay every month. */
export const CONTRACT_DEDUCTIONS = 'CONTRACT_DED';

export type Params = Record<string, number>;

export interface OneOffItem extends NamedAmount {
  code?: string;
}

export type OneOff = Record<'taxableExtras' | 'nonTaxableExtras' | 'deductions', OneOffItem[]>;

/** What a computation reads of a contract. */
export type Terms = Pick<
  Contract,
  'basis' | 'monthlyAmount' | 'currency' | 'startDate' | 'endDate' | 'allowances' | 'deductions' | 'ruleParams'
> & { oneOff?: OneOff };

export interface CoveredDays {
  daysWorked: number;
  daysInPeriod: number;
}

export interface ComputationLine {
  code: string;
  label: string;
  side: LineSide;
  /** Only a pack's lines have a base. */
  baseCents: number | null;
  ratePct: number | null;
  amountCents: number;
  ref?: string;
  detail?: string;
}

export interface Figures {
  /** The base salary with the taxable allowances and extras. */
  grossCents: number;
  taxableCents: number;
  employeeDeductionsCents: number;
  employerCostCents: number;
  netCents: number;
  lines: ComputationLine[];
}

export interface Computation extends CoveredDays, Figures {
  packId: string;
  packVersion: string;
  jurisdiction: string;
  currency: string;
  period: string;
  periodStart: string;
  periodEnd: string;
  proRataFactor: number;
  basis: PayBasis;
  notes: string[];
  params: Params;
}

export function toLines({ lines }: Pick<Computation, 'lines'>): PayslipLine[] {
  return lines.map(({ code, label, side, baseCents, ratePct, amountCents, ref, detail }) => ({
    code,
    label,
    side,
    base: baseCents === null ? null : fromCents(baseCents),
    ratePct,
    amount: fromCents(amountCents),
    ref,
    detail,
  }));
}
