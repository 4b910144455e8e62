/** One-off amounts on a contract's payslip of one month. Every change computes the month's run again. */
import { sql, transaction } from '#core/store/db';
import { ITEM_KINDS, isDeductionKind } from '#shared/payroll/pay-items';
import type { PayItem, PayItemInput, PayRun } from '#shared/payroll/records';
import { idOf, isOneOf, numberOr } from '#shared/values';
import { textOf } from '../fields';
import { deleteRow, formColumns, insertRow, updateRow } from '../rows';
import { computeRun, requirePeriod, runOfPeriod } from '.';
import { storedItems } from './stored-items';

const TABLE = 'payroll_pay_items';

/**
 * Filters the month's items by contract in memory, so they keep the order in which they were
 * entered.
 */
export function listPayItems(mcId: number, contractId: number, period: string): PayItem[] {
  return storedItems(mcId, period).filter((item) => item.contractId === contractId);
}

/** An approved run and an issued payslip take no more items. */
export function assertItemsOpen(mcId: number, contractId: number, period: string): void {
  // A month without a run passes this check, so items can be typed before anything was computed.
  if (runOfPeriod(mcId, period)?.status === 'approved') throw new Error('This run is approved — items are frozen');
  // Any status but 'computed' closes the payslip, while a contract that has no payslip yet stays
  // open.
  const issued = sql(
    `SELECT 1 FROM payroll_payslips WHERE managed_client_id = ? AND contract_id = ? AND period = ? AND status <> 'computed'`,
  );
  if (issued.get(mcId, contractId, period)) throw new Error('The payslip is already issued — items are frozen');
}

/**
 * A deduction is stored as untaxed whatever the form says: an advance with `taxable: true` gets 0.
 * A bonus that leaves `taxable` out gets 1, since only an explicit false turns it off.
 */
function columnsOf({ kind = null, label, amount, taxable, notes }: PayItemInput) {
  const isTaxed = !isOneOf(kind, ITEM_KINDS) || (!isDeductionKind(kind) && taxable !== false);
  return { kind, label: textOf(label), amount: numberOr(amount, 0), taxable: Number(isTaxed), notes: textOf(notes) };
}

export function savePayItem(mcId: number, input: PayItemInput): PayRun {
  const typed = columnsOf(input);
  if (!isOneOf(typed.kind, ITEM_KINDS)) throw new Error('Unknown pay item kind');
  if (!typed.label) throw new Error('Label is required');
  // An amount that fell back to 0 in `columnsOf` is refused here as well.
  if (typed.amount <= 0) throw new Error('Amount must be positive (the kind decides the sign)');
  const period = requirePeriod(input.period);
  const contractId = idOf(input.contractId);
  assertItemsOpen(mcId, contractId, period);

  transaction(() => {
    const stored = storedItems(mcId, period).find(({ id }) => id === idOf(input.id)) ?? null;
    const columns = formColumns(TABLE, mcId, { input, stored, columnsOf });
    // An id that isn't among this month's items is still updated, unless the input has `opened`.
    // Then its values go in as a new row.
    if (stored || (input.id && !input.opened)) updateRow(TABLE, mcId, idOf(input.id), columns);
    else insertRow(TABLE, mcId, { ...columns, contract_id: contractId, period });
  });
  return computeRun(mcId, period);
}

export function removePayItem(mcId: number, id: number): PayRun {
  // Only the id is given, so all months are searched. The item found tells which contract and
  // period to check and compute.
  const item = storedItems(mcId).find((stored) => stored.id === id);
  if (!item) throw new Error('Item not found');
  assertItemsOpen(mcId, item.contractId, item.period);
  deleteRow(TABLE, mcId, id);
  return computeRun(mcId, item.period);
}
