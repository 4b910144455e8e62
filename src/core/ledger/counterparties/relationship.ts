/** What the companies on this device have paid a counterparty, or have been paid by it. */
import { mayStillRead } from '#core/identity/access';
import { primaryOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import { unique } from '#shared/collections';
import { roundMoney } from '#shared/money';
import { numberOr, parseJson, record, text } from '#shared/values';
import type { TransactionRow } from '../transactions';
import type { Counterparty, PaymentStats } from './records';

export type Relationship = PaymentStats & { outgoing: number; incoming: number };

type PaymentRow = Pick<TransactionRow, 'managed_client_id' | 'date' | 'category' | 'category_source' | 'data'>;

const MAX_PAYMENTS = 400;

/** Naming every managed client lets the index on (client, counterparty) serve the search. */
export const PAYMENTS = `
  FROM bank_transactions WHERE managed_client_id IN (SELECT id FROM managed_clients) AND counterparty_uid = ?
  ORDER BY date DESC LIMIT ${MAX_PAYMENTS}`;

export function paymentsOf(uid: string) {
  return sql<PaymentRow>(`SELECT managed_client_id, date, category, category_source, data ${PAYMENTS}`)
    .all(uid)
    .map((payment) => ({ ...payment, txn: record(parseJson(payment.data)) }));
}

export type Payment = ReturnType<typeof paymentsOf>[number];

export function relationshipIn(payments: Payment[]): Relationship {
  const totals: Record<string, number> = {};
  for (const { txn } of payments) {
    const currency = text(txn.currency) || 'EUR';
    totals[currency] = roundMoney((totals[currency] ?? 0) + Math.abs(numberOr(txn.amount, 0)), currency);
  }
  const days = payments.flatMap(({ date }) => date || []).sort();
  const incoming = payments.filter(({ txn }) => txn.direction === 'in').length;
  return {
    payments: payments.length,
    totals,
    first: days[0] ?? null,
    last: days.at(-1) ?? null,
    outgoing: payments.length - incoming,
    incoming,
    companies: unique(unique(payments.map((payment) => payment.managed_client_id)).map(primaryOf)).length,
  };
}

/**
 * Adds the figures of the companies whose payments the person may see. They are never part of a stored profile, because
 * that travels to other people, and to other companies.
 */
export function withRelationship(party: Counterparty): Counterparty {
  if (!party.enrichment) return party;
  const payments = [...Map.groupBy(paymentsOf(party.tolvikUid), (payment) => payment.managed_client_id)];
  const shown = payments.flatMap(([mcId, ofBank]) => (mayStillRead(mcId, 'txn.read') ? ofBank : []));
  const { outgoing: _outgoing, incoming: _incoming, ...stats } = relationshipIn(shown);
  return { ...party, enrichment: { ...party.enrichment, stats } };
}
