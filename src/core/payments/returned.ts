/** What of a company's payments came back, for all that adds up money. */
import { eachInSteps, type Steps } from '#core/base/steps';
import { type Return, returnOf, type Sent } from '#core/ledger/returned';
import { primaryOf, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { guardedSteps } from '#core/store/guarded';
import { untilWrittenInSteps } from '#core/store/until-written';
import { uniqueBy } from '#shared/collections';
import { txnKey } from '#shared/txn-key';
import { billsPaidOutside } from './bills/told';
import { asPayment, COLUMNS, type LedgerRow } from './earlier/ledger';
import { type PaymentRow, wasReturned } from './records';

const ROWS_PER_STEP = 250;

/**
 * Of the company's payments that are wages, have a paper, paid a bill or were sent from here, those that came back. Any other
 * settles nothing, and costs nothing beside its refund.
 */
function* returnsOf(mcId: number): Steps<Return[]> {
  const banks = scopeSql(mcId);
  const returns: Return[] = [];
  const take = (payment: Sent) => {
    const cameBack = returnOf(payment);
    if (cameBack) returns.push(cameBack);
  };
  const tied = JSON.stringify(billsPaidOutside(primaryOf(mcId)).map(({ tiedTo }) => tiedTo));
  // In the order in which the rows lie, as each is long.
  const matched = sql<LedgerRow>(
    `SELECT ${COLUMNS} FROM bank_transactions AS txn WHERE direction = 'out' AND rowid IN (
       SELECT linked.rowid FROM document_links
       JOIN bank_transactions AS linked USING (managed_client_id, transfer_id)
       WHERE ${banks.sql} AND status = 'active' AND role <> 'payment_proof'
       UNION ALL SELECT rowid FROM bank_transactions
       WHERE ${banks.sql} AND category = 'Payroll & crew'
       UNION ALL SELECT rowid FROM bank_transactions
       WHERE qzid IN (SELECT value FROM json_each(?))
     )`,
  );
  yield* eachInSteps(matched.iterate(...banks.args, ...banks.args, tied), ROWS_PER_STEP, (row) => take(asPayment(row)));
  const own = sql<PaymentRow>(`SELECT * FROM outgoing_payments WHERE status = 'failed' AND ${banks.sql}`);
  for (const row of own.all(...banks.args).filter(wasReturned)) {
    const { managed_client_id, amount, currency, created_at, beneficiary_name, beneficiary_iban } = row;
    const txn = { partnerName: beneficiary_name, partnerAccount: beneficiary_iban, state: 'returned' };
    const key = row.bank_transfer_id ?? row.bank_ref;
    if (key) take({ mcId: managed_client_id, key, amount, currency, day: created_at.slice(0, 10), txn });
  }
  return uniqueBy(returns, ({ payment }) => payment);
}

/** The payments that came back. They are of all years, and all that adds up money asks for them. */
export const allReturns = untilWrittenInSteps(returnsOf);

interface Move {
  managed_client_id: number;
  transfer_id: string;
  /** Without its sign. */
  amount: number;
}

type FlowSize = (move: Move) => number;

/**
 * What counts as money in or out of the company's payments that came back, and of the lines by which they did, by `txnKey`: what
 * the banks kept, and else nothing. Balances need all of them. Run it `fromSnapshot`.
 */
export function* keptOfReturned(mcId: number): Steps<ReadonlyMap<string, number>> {
  const returns = (yield* guardedSteps('what came back', () => allReturns(primaryOf(mcId)))) ?? [];
  return new Map(returns.flatMap(({ payment, back, fee }) => [[payment, fee] as const, [back, 0] as const]));
}

/** How much of each of the company's moves is money in or out. */
export function* flowSizes(mcId: number): Steps<FlowSize> {
  const kept = yield* keptOfReturned(mcId);
  if (kept.size === 0) return ({ amount }) => amount;
  return ({ managed_client_id, transfer_id, amount }) => kept.get(txnKey(managed_client_id, transfer_id)) ?? amount;
}
