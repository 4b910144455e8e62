/**
 * An issued payslip never changes, nor does a settlement. One that was too high, as for somebody who has left, would be owed for
 * ever. So whoever knows what is left of it may say that this is not owed.
 */
import { markOwed, markRestDropped, type Table } from './paid';
import { payslipPayDraft } from './payslips';
import { sentPay } from './sent';
import { payOf } from './sent/pay';
import { settlementPayDraft } from './settlements';

export const PAY_DRAFTS = { payroll_payslips: payslipPayDraft, payroll_settlements: settlementPayDraft };

/** Answers what is left to pay unless it is the sum that they were told, and else null. It is 0 where it merely looks paid. */
export function dropRest(mcId: number, table: Table, id: number, told: number | null): number | null {
  const { amount, sourceInvoiceId = null } = PAY_DRAFTS[table](mcId, id).draft;
  const pay = sentPay(mcId).find((each) => each.table === table && each.id === id);
  const rest = pay ? Math.min(amount, pay.owed / 100) : amount;
  if (rest !== told) return rest;
  markRestDropped(table, mcId, id, sourceInvoiceId);
  return null;
}

/** Takes that back. What was paid whole shows as paid again at once. */
export function oweRest(mcId: number, table: Table, id: number): void {
  const pay = payOf(mcId).find((each) => each.table === table && each.id === id);
  if (pay?.isRestDropped) markOwed(table, mcId, id);
}
