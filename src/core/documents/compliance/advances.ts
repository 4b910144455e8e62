/** The charterers' advances among what the banks received: money that is held for them, and pays for no supply. */
import { apaOf } from '#core/budget/store';
import type { TransactionRow } from '#core/ledger/transactions';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { addDays } from '#shared/days';
import { isOwnMove } from '#shared/spending';
import { txnKey } from '#shared/txn-key';
import { text } from '#shared/values';
import { totalAsPaid } from '../as-paid';

/** Between the bank's day and the one that was noted for the charter: a weekend. */
const MOST_DAYS_APART = 3;

type Received = Pick<
  TransactionRow,
  'managed_client_id' | 'transfer_id' | 'date' | 'amount' | 'currency' | 'category'
> & { minor: number };

interface Advance {
  minor: number;
  on: string;
  currency: string;
}

function nearTo({ on }: Advance): (payment: Received) => boolean {
  const [from, to] = [addDays(on, -MOST_DAYS_APART), addDays(on, MOST_DAYS_APART)];
  return ({ date }) => from <= text(date) && text(date) <= to;
}

/** Whether it came into an account of another currency, less what the bank took for the exchange. */
function isExchanged({ amount: paid, currency: paid_in, date: paid_on }: Received, { minor, currency }: Advance) {
  return totalAsPaid({ total: minor / 100, currency, paid, paid_in, paid_on }) === paid;
}

/**
 * The payments that brought them, by `txnKey`. An instalment of a fee can come to the same sum, so where two payments could be
 * the advance, neither is taken for it. A fee that came together with its advance makes another sum.
 */
export function advancePayments(mcId: number, ownTransfers: ReadonlySet<string>): Set<string> {
  const advances = apaOf(mcId).flatMap(({ body: { currency, received, topups } }) =>
    [...(received ?? []), ...(topups ?? [])].flatMap(({ minor, on }) =>
      on ? { minor, on, currency: currency || 'EUR' } : [],
    ),
  );
  const scope = scopeSql(mcId);
  // All sums at once, as a query for each may read the whole ledger every time.
  const received = sql<Received>(`
    SELECT managed_client_id, transfer_id, date, amount, currency, category,
      CAST(round(abs(amount) * 100) AS INTEGER) AS minor
    FROM bank_transactions
    WHERE ${scope.sql} AND direction = 'in' AND (category = 'Charter & revenue'
      OR CAST(round(abs(amount) * 100) AS INTEGER) IN (SELECT value FROM json_each(?)))
  `).all(...scope.args, JSON.stringify(advances.map(({ minor }) => minor)));
  const keyOf = (payment: Received) => txnKey(payment.managed_client_id, payment.transfer_id);
  const fromOthers = received.filter(
    (payment) => !isOwnMove({ category: payment.category, crossBank: ownTransfers.has(keyOf(payment)) }),
  );

  const brought = advances.flatMap((advance) => {
    const near = fromOthers.filter(nearTo(advance));
    const inItsMoney = near.filter(({ currency }) => currency === advance.currency);
    // Where the company is paid in that money, nothing was exchanged: what else is worth as much is a sale.
    const like =
      inItsMoney.length > 0
        ? inItsMoney.filter(({ minor }) => minor === advance.minor)
        : near.filter((payment) => isExchanged(payment, advance));
    return like.length === 1 ? like : [];
  });
  return new Set(brought.filter(({ category }) => category === 'Charter & revenue').map(keyOf));
}
