/**
 * What is known of a payee before money goes to them. Each question would read every payment out, so a home asks all of
 * its questions at once and the ledger is read through a single time.
 */
import { eachInSteps, type Steps } from '#core/base/steps';
import { placeholders, sql } from '#core/store/db';
import { guarded, guardedSteps } from '#core/store/guarded';
import { hasLeftSql } from '#core/store/has-left';
import { list as managedClients } from '#core/store/managed-clients';
import { getOrCreate, maxBy } from '#shared/collections';
import { compactIban } from '#shared/iban';
import { mayBeOneSupplier, supplierKey } from '#shared/supplier-names';
import { list, parseJson, textOrNull } from '#shared/values';
import type { FirstTime } from '../records';
import { ROWS_PER_STEP } from './transactions';

interface PaidRow {
  mcId: number;
  /** What the caller asked to know of the payee. A ledger repeats few payees many times. */
  payee: string | null;
  category: string | null;
  amount: number;
}

type NamedAmount = Pick<PaidRow, 'payee' | 'amount'>;

export interface Payee {
  /** The payment at hand, which says nothing about the payee. */
  paymentId: number;
  /** The banks of the company that pays. */
  ids: readonly number[];
  iban: string | null;
  name: string | null;
}

export interface PayeeHistory {
  /** How often this Mac has seen the IBAN paid, by any company. */
  ibanSeen: number;
  /** What the company's payments to them are mostly for. */
  payeeCategory: string | null;
}

const SENT = `status IN ('executed', 'posted')`;

const NAME = `data ->> 'partnerName'`;
const NAME_AND_IBAN = `json_extract(data, '$.partnerName', '$.partnerAccount')`;

/** Each payment out of those banks or, without any given, of all. */
function* eachPaid(mcIds: readonly number[] | null, payee: string, take: (paid: PaidRow) => void): Steps {
  const scope = mcIds ? `managed_client_id IN (${placeholders(mcIds)}) AND` : '';
  const rows = sql<PaidRow>(`
    SELECT managed_client_id AS mcId, iif(json_valid(data), ${payee}, NULL) AS payee, category,
      abs(coalesce(amount, 0)) AS amount
    FROM bank_transactions WHERE ${scope} direction = 'out'${hasLeftSql(mcIds ?? managedClients().map(({ id }) => id))}
  `);
  yield* eachInSteps(rows.iterate(...(mcIds ?? [])), ROWS_PER_STEP, take);
}

function paymentsTo(iban: string, exceptId: number): number {
  const query = `
    SELECT count(*) FROM outgoing_payments
    WHERE ${SENT} AND id <> ? AND upper(replace(beneficiary_iban, ' ', '')) = ?`;
  return guarded('the payments to an IBAN', () => sql<number>(query).pluck().get(exceptId, iban)) ?? 0;
}

export function* payeeHistories(payees: readonly Payee[]): Steps<Map<Payee, PayeeHistory>> {
  const byIban = Map.groupBy(payees, ({ iban }) => compactIban(iban));
  const byName = Map.groupBy(payees, ({ name }) => supplierKey(name));
  byIban.delete('');
  byName.delete('');
  const seen = new Map<string, number>();
  const categories = new Map<Payee, Map<string, number>>();

  /** By the payee as the ledger writes it. */
  const matches = new Map<string | null, { iban: string | null; same: Payee[] }>();

  const matchOf = (written: string | null) => {
    const [name, account] = list(parseJson(written)).map(textOrNull);
    const iban = compactIban(account);
    const sameIban = byIban.get(iban);
    const same = new Set([...(sameIban ?? []), ...(byName.get(supplierKey(name)) ?? [])]);
    return { iban: sameIban ? iban : null, same: [...same] };
  };
  const count = ({ mcId, payee: written, category }: PaidRow) => {
    const { iban, same } = getOrCreate(matches, written, () => matchOf(written));
    if (iban) seen.set(iban, (seen.get(iban) ?? 0) + 1);
    for (const payee of category ? same : []) {
      if (!category || !payee.ids.includes(mcId)) continue;
      const counts = getOrCreate(categories, payee, () => new Map<string, number>());
      counts.set(category, (counts.get(category) ?? 0) + 1);
    }
  };
  if (byIban.size + byName.size > 0)
    yield* guardedSteps('the payments to the payees', () => eachPaid(null, NAME_AND_IBAN, count));

  return new Map(
    payees.map((payee) => {
      const iban = compactIban(payee.iban);
      const [payeeCategory = null] = maxBy(categories.get(payee) ?? [], ([, times]) => times) ?? [];
      return [
        payee,
        { ibanSeen: iban ? Math.max(paymentsTo(iban, payee.paymentId), seen.get(iban) ?? 0) : 0, payeeCategory },
      ];
    }),
  );
}

export interface Bill {
  supplier: string | null;
  amount: number;
}

/** One is enough for an invoice to hold no news. Currencies are not compared. */
function isAmountOf({ amount }: Bill, paid: number): boolean {
  return Math.abs(paid - amount) <= Math.max(1, Math.abs(amount) / 100);
}

/** Whether each bill's supplier, or their amount, is new to the company. */
export function* firstTimesOf(ids: readonly number[], bills: readonly Bill[]): Steps<FirstTime[]> {
  const asked = bills.filter(({ supplier }) => supplierKey(supplier));
  const known = new Set<Bill>();
  const sameAmount = new Set<Bill>();
  /** The bills that a written name may belong to. */
  const billsOfName = new Map<string, Bill[]>();

  const compare = ({ payee: name, amount }: NamedAmount) => {
    if (!name) return;
    const matching = getOrCreate(billsOfName, name, () =>
      asked.filter(({ supplier }) => mayBeOneSupplier(supplier, name)),
    );
    for (const bill of matching) {
      known.add(bill);
      if (isAmountOf(bill, amount)) sameAmount.add(bill);
    }
  };
  if (asked.length > 0) {
    yield* guardedSteps('the payments to the suppliers', () => eachPaid(ids, NAME, compare));
    const payments = `
      SELECT beneficiary_name AS payee, abs(amount) AS amount FROM outgoing_payments
      WHERE managed_client_id IN (${placeholders(ids)}) AND ${SENT}`;
    for (const payment of guarded('the sent payments', () => sql<NamedAmount>(payments).all(...ids)) ?? [])
      compare(payment);
  }
  return bills.map((bill) => {
    if (!supplierKey(bill.supplier) || sameAmount.has(bill)) return null;
    return known.has(bill) ? 'amount' : 'payee';
  });
}
