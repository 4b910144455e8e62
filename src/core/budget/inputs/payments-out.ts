/** What the company's banks paid out in a span of days, as both budgets read it, and what suppliers gave back. */
import { eachInSteps, type Steps } from '#core/base/steps';
import { STORED_SPLIT, splitOf } from '#core/ledger/allocations/stored';
import { ledgerIdsOf } from '#core/payments/booked';
import { scopeIds } from '#core/store/companies';
import { sql } from '#core/store/db';
import { hasLeftSql } from '#core/store/has-left';
import { ownTransferSteps } from '#core/store/own-transfers';
import type { BankTransaction } from '#shared/bank-records';
import { splitNetworkId } from '#shared/connection-uid';
import { MARKED_OWN, type SplitPart } from '#shared/spending';
import { txnKey } from '#shared/txn-key';

const ROWS_PER_STEP = 1000;

/** The database picks them out of the payment's record, as a JSON list in this order. Parsing it whole costs far more. */
const FACTS = ['partnerName', 'merchant', 'partnerAccount', 'reference', 'narrative', 'cardLast4'];

interface PaymentRow {
  transfer_id: string;
  qzid: string | null;
  date: string;
  amount: number | null;
  currency: string | null;
  category: string | null;
  category_source: string | null;
  wallet_kind: string | null;
}

interface StoredPayment extends PaymentRow {
  facts: string | null;
  isMarkedOwn: number | null;
  split: string;
}

export interface PaymentOut {
  mcId: number;
  /** Its `txnKey`. */
  key: string;
  row: PaymentRow;
  txn: Partial<BankTransaction>;
  /** It went to another account of the company, at this bank or another. Its category may say so too. */
  stayedInCompany: boolean;
  /** What its documents say it bought, the largest part first. Empty where a person's category overrules them. */
  split: SplitPart[];
}

function factsOf(json: string | null): Partial<BankTransaction> {
  if (json === null) return {};
  const [partnerName, merchant, partnerAccount, reference, narrative, cardLast4] = JSON.parse(json);
  return { partnerName, merchant, partnerAccount, reference, narrative, cardLast4 };
}

interface Span {
  from: string;
  to: string;
  /** Only the payments with one of these transfer ids. */
  only?: readonly string[];
  /** What came back, in place of what was paid. */
  refunds?: boolean;
}

/** Bank by bank, the oldest first. Run it `fromSnapshot`. */
export function* eachPaymentOut(
  companyId: number,
  { from, to, only, refunds }: Span,
  take: (payment: PaymentOut) => void,
): Steps {
  const betweenBanks = yield* ownTransferSteps(companyId, from, to);
  const paths = FACTS.map((name) => `'$.${name}'`).join(', ');
  for (const mcId of scopeIds(companyId)) {
    const rows = sql<StoredPayment>(`
      SELECT transfer_id, qzid, date, amount, currency, category, category_source, wallet_kind,
        CASE WHEN json_valid(data) THEN json_extract(data, ${paths}) END AS facts,
        ${MARKED_OWN} AS isMarkedOwn, ${STORED_SPLIT} AS split
      FROM bank_transactions AS txn WHERE managed_client_id = ? AND ${refunds ? "direction = 'in' AND category = 'Refunds'" : "direction = 'out'"}
        AND date BETWEEN ? AND ?${hasLeftSql([mcId])}
        ${only ? 'AND transfer_id IN (SELECT value FROM json_each(?))' : ''}
      ORDER BY date, time
    `);
    yield* eachInSteps(rows.iterate(mcId, from, to, ...(only ? [JSON.stringify(only)] : [])), ROWS_PER_STEP, (row) => {
      const key = txnKey(mcId, row.transfer_id);
      const txn = factsOf(row.facts);
      const split = splitOf(row.split);
      const overruled = row.category_source === 'manual' && split[0]?.category !== row.category;
      const stayedInCompany = row.isMarkedOwn === 1 || betweenBanks.has(key);
      take({ mcId, key, row, txn, stayedInCompany, split: overruled ? [] : split });
    });
  }
}

/** The spans before and after the given one in which payments lie that are named by these program or transfer ids. */
export function spansBeside(companyId: number, { from, to }: Span, names: readonly string[]): Span[] {
  if (names.length === 0) return [];
  const ids = JSON.stringify(names.flatMap((name) => [splitNetworkId(name).id, ...ledgerIdsOf(name)]));
  // The plus keeps SQLite from walking through the whole bank for an id that has its own index.
  const find = sql<{ transfer_id: string; date: string }>(`
    SELECT transfer_id, date FROM bank_transactions
    WHERE managed_client_id = @mcId AND transfer_id IN (SELECT value FROM json_each(@ids))
    UNION
    SELECT transfer_id, date FROM bank_transactions
    WHERE +managed_client_id = @mcId AND qzid IN (SELECT value FROM json_each(@ids))
    UNION
    SELECT transfer_id, date FROM bank_transactions
    WHERE managed_client_id = @mcId
      AND substr(transfer_id, instr(transfer_id, ':') + 1) IN (SELECT value FROM json_each(@ids))
  `);
  const found = scopeIds(companyId).flatMap((mcId) => find.all({ mcId, ids }));
  const beside = [found.filter(({ date }) => date < from), found.filter(({ date }) => date > to)];
  return beside
    .filter((payments) => payments.length > 0)
    .map((payments) => {
      const days = payments.map(({ date }) => date).sort();
      const only = payments.map(({ transfer_id }) => transfer_id);
      return { from: days[0] ?? from, to: days.at(-1) ?? to, only };
    });
}
