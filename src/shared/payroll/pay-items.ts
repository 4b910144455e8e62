/** The kinds of one-off amounts on a payslip. An amount is always positive: its kind decides the sign. */
import { isOneOf } from '../values';

export const ITEM_KINDS = [
  'bonus',
  'overtime',
  'commission',
  'leave_payout',
  'notice_pay',
  'severance',
  'reimbursement',
  'advance',
  'recovery',
  'adjustment',
] as const;

export type PayItemKind = (typeof ITEM_KINDS)[number];

const DEDUCTION_KINDS: readonly PayItemKind[] = ['advance', 'recovery'];

/** Taken off net pay, and never taxable. */
export function isDeductionKind(kind: string): boolean {
  return isOneOf(kind, DEDUCTION_KINDS);
}

/** The `detail` of a one-off item's line, by which the readers of a stored payslip know it. */
export const ONE_OFF_DETAIL = {
  taxable: 'one-off · taxable',
  notTaxable: 'one-off · not taxable',
  deduction: 'one-off',
} as const;
