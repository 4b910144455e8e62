/** The commission that a charter's broker may have kept of what came for it. */
import { advancePayments } from '#core/documents/compliance/advances';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { toCents } from '#shared/money';
import { txnKey } from '#shared/txn-key';
import { text } from '#shared/values';
import type { Owed } from '../../owed';
import { isLikelyPayee } from '../../same-invoice';
import { toldSince } from '../../sent';
import { chartersPlanned, withVat } from './charters';
import { paidLess, type Received } from './paid-less';

const COMMISSION = /commission|brokerage|courtage|provvigion|provi[sz]i(?:on|j)|comisi[oó]n|comiss[aã]o/i;
/** The parts of a commission that a broker may bill: all of it or, where two share it, such as 5 of 20 % of the fee. */
const SHARES = [1, 1 / 4, 1 / 3, 1 / 2, 2 / 3, 3 / 4];

/**
 * Money that may have come for charters, which leaves out refunds and funding. It also leaves out what came as an advance alone: a third of
 * the fee looks like half of it less a commission.
 */
function moneyIn({ mcId, currency }: Owed): Received[] {
  const scope = scopeSql(mcId);
  const received = sql<Received & { mc: number; id: string }>(`
    SELECT round(amount * 100) AS cents, date AS day, coalesce(data ->> 'partnerName', '') AS payer,
      managed_client_id AS mc, transfer_id AS id
    FROM bank_transactions
    WHERE ${scope.sql} AND direction = 'in' AND currency = ? AND date >= ? AND json_valid(data)
      AND coalesce(category, 'Other') IN ('Charter & revenue', 'Other')
  `).all(...scope.args, currency, toldSince());
  const advances = advancePayments(mcId, new Set());
  return received.filter(({ mc, id }) => !advances.has(txnKey(mc, id)));
}

function isPayee(owed: Owed, beneficiaryName: string): boolean {
  const { amount, currency } = owed;
  return isLikelyPayee(owed, { amount, currency, beneficiaryName });
}

/** A bill in To Pay seldom says what it is for, so there the calendar has to name them. */
function isBroker(owed: Owed): boolean {
  const isNamed = () => chartersPlanned(owed).some(({ broker }) => broker && isPayee(owed, broker));
  return COMMISSION.test(text(owed.reference)) || isNamed();
}

/** The commissions of which one of the `sums` may be a share. */
function commissionsOf(owed: Owed, sums: readonly number[]): number[] {
  return chartersPlanned(owed)
    .flatMap(({ commission, vatRates }) => vatRates.map((rate) => withVat(commission, rate)))
    .filter((whole) => SHARES.some((share) => sums.includes(Math.round(whole * share))));
}

/**
 * A charter may have two brokers. The one who gets its money keeps the whole commission, and each bills a share. The share of the one who
 * has paid us is mostly the smaller.
 */
function keptForTwo(owed: Owed, sums: readonly number[], received: readonly Received[], own: readonly Received[]) {
  const least = own.length > 0 ? 2 * Math.max(...sums) : 0;
  const commissions = commissionsOf(owed, sums).filter((commission) => commission >= least);
  const less = paidLess(owed, commissions, isBroker(owed) ? received : own);
  return less && { ...less, kept: toCents(owed.amount) };
}

/** The payment for a charter that may have come without one of the `sums`, which the payee bills now. */
export function keptOfCharters(owed: Owed, sums: readonly number[]): { payment: Received; kept: number } | null {
  const received = moneyIn(owed);
  const own = received.filter(({ payer }) => isPayee(owed, payer));
  return paidLess(owed, sums, own) ?? keptForTwo(owed, sums, received, own);
}

/** Whether one of the `sums` is a commission in the calendar, and the payee has sent money. */
export function isCommissionOfPayer(owed: Owed, sums: readonly number[]): boolean {
  return (
    chartersPlanned(owed).some(({ commission }) => sums.includes(commission)) &&
    moneyIn(owed).some(({ payer }) => isPayee(owed, payer))
  );
}
