/** What the company's banks paid out in a span of days, as both budgets read it. */
import { eachInSteps, type Steps } from '#core/base/steps';
import { isOwnAccountMove } from '#core/ledger/categorize/rules';
import { scopeIds } from '#core/store/companies';
import { sql } from '#core/store/db';
import { ownTransferSteps } from '#core/store/own-transfers';
import type { BankTransaction } from '#shared/bank-records';
import type { SplitPart } from '#shared/chart-series/spending';
import { getOrCreate } from '#shared/collections';
import { txnKey } from '#shared/txn-key';
import { parseJson, record } from '#shared/values';

const ROWS_PER_STEP = 1000;

interface PaymentRow {
  transfer_id: string;
  qzid: string | null;
  date: string;
  amount: number | null;
  currency: string | null;
  category: string | null;
  category_source: string | null;
  wallet_kind: string | null;
  data: string;
}

export interface PaymentOut {
  mcId: number;
  row: PaymentRow;
  txn: Partial<BankTransaction>;
  /** It went to another account of the company, at this bank or another. */
  stayedInCompany: boolean;
  /** What its documents say it bought, the largest part first. Empty where a person's category overrules them. */
  split: SplitPart[];
}

/** By transfer id. */
function* splitsOf(mcId: number, from: string, to: string): Steps<Map<string, SplitPart[]>> {
  const parts = sql<SplitPart & { transfer_id: string }>(`
    SELECT transfer_id, part.category, part.amount_cents AS cents
    FROM category_allocations AS part CROSS JOIN bank_transactions AS txn USING (managed_client_id, transfer_id)
    WHERE part.managed_client_id = ? AND txn.date BETWEEN ? AND ?
    ORDER BY part.transfer_id, part.amount_cents DESC, part.category
  `);
  const splits = new Map<string, SplitPart[]>();
  yield* eachInSteps(parts.iterate(mcId, from, to), ROWS_PER_STEP, ({ transfer_id, category, cents }) => {
    getOrCreate(splits, transfer_id, () => []).push({ category, cents });
  });
  return splits;
}

/** Bank by bank, the oldest first. Run it `fromSnapshot`. */
export function* eachPaymentOut(
  companyId: number,
  { from, to }: { from: string; to: string },
  take: (payment: PaymentOut) => void,
): Steps {
  const betweenBanks = yield* ownTransferSteps(companyId, from, to);
  for (const mcId of scopeIds(companyId)) {
    const splits = yield* splitsOf(mcId, from, to);
    const rows = sql<PaymentRow>(`
      SELECT transfer_id, qzid, date, amount, currency, category, category_source, wallet_kind, data
      FROM bank_transactions WHERE managed_client_id = ? AND direction = 'out' AND date BETWEEN ? AND ?
      ORDER BY date, time
    `);
    yield* eachInSteps(rows.iterate(mcId, from, to), ROWS_PER_STEP, (row) => {
      const txn: Partial<BankTransaction> = record(parseJson(row.data));
      const split = splits.get(row.transfer_id) ?? [];
      const overruled = row.category_source === 'manual' && split[0]?.category !== row.category;
      const stayedInCompany = isOwnAccountMove(txn) || betweenBanks.has(txnKey(mcId, row.transfer_id));
      take({ mcId, row, txn, stayedInCompany, split: overruled ? [] : split });
    });
  }
}
