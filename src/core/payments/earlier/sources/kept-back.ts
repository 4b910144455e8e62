/** What the payee may have kept back from our invoice or a charter's fee, as a broker does with the commission, and now bills. */
import { apaOf, periodsOf } from '#core/budget/store';
import { advancePayments } from '#core/documents/compliance/advances';
import { documentRow } from '#core/documents/rows';
import { companyOf } from '#core/invoicing/kept';
import { lastRead } from '#core/invoicing/read';
import { receivedFor } from '#core/invoicing/receipts';
import { usualFee } from '#core/ledger/returned';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { ownSaleFinder } from '#core/vat/company-identity';
import { ratesOn } from '#core/vat/law/rates';
import { getVatProfile } from '#core/vat/profile';
import { bpOf } from '#shared/budget/engine/exact';
import { USUAL_COMMISSION_BP } from '#shared/budget/rules/advance-and-stock';
import { sumBy, unique } from '#shared/collections';
import type { SalesInvoice } from '#shared/invoicing/records';
import { toCents } from '#shared/money';
import { txnKey } from '#shared/txn-key';
import { isPresent } from '#shared/values';
import { type Owed, wholeOf } from '../owed';
import type { EarlierPayment } from '../payment';
import { isLikelyPayee } from '../same-invoice';
import { toldSince } from '../sent';

/** Of an invoice. Half of it may be an instalment, or go back to whoever has called the charter off. */
const MOST_KEPT = 0.5;

/** What is missing of an invoice that was paid in part. Somebody may have recorded it by hand, though it reached no bank. */
function missingOf({ total_minor, due_minor, payments = [] }: SalesInvoice, received: number): number[] {
  if (received >= total_minor) return [];
  const byHand = payments.filter(({ tolvik }) => !tolvik).map(({ amount_minor }) => amount_minor);
  const missing = [due_minor, ...(received > 0 ? [total_minor - received] : byHand)];
  return missing.filter((minor) => minor > 0 && minor < total_minor * MOST_KEPT);
}

interface Kept {
  /** Of the invoice, or of what a charter's payer has sent. */
  id: string | number;
  /** Such as "invoice 12/1/1". */
  paidFor: string;
  amount: number;
  day: string;
  payer: string;
}

/** Only what is the very sum of the bill counts, of an invoice that went to the payee or for which they have sent money. */
function keptOfIssued(owed: Owed, sums: readonly number[]): Kept[] {
  const company = companyOf(owed.mcId);
  if (!company) return [];
  const { amount, currency } = owed;
  const issued = lastRead(company).filter(
    (invoice) => invoice.sent && invoice.state !== 'canceled' && invoice.currency === currency,
  );
  return issued.flatMap((invoice) => {
    const { id, number, client, payments = [] } = invoice;
    const receipts = receivedFor(company, invoice);
    const received = sumBy(receipts, ({ minor }) => minor);
    const kept = missingOf(invoice, received).find((minor) => sums.includes(minor));
    const day = [...payments.map(({ paid_on }) => paid_on), ...receipts.map(({ date }) => date)].sort().at(-1);
    if (!kept || !day || day < toldSince()) return [];
    const names = [client?.name, ...receipts.map(({ payer }) => payer)].filter(isPresent);
    const payer = names.find((beneficiaryName) => isLikelyPayee(owed, { amount, currency, beneficiaryName }));
    return payer ? [{ id, paidFor: `invoice ${number}`, amount: kept / 100, day, payer }] : [];
  });
}

/**
 * Many states want invoices from a program of their own, so these are only filed here. Nothing ties one to the payee's money
 * but that this is short of it by the very sum of the bill. What another invoice came to is no such money.
 */
function keptOfFiled(owed: Owed, sums: readonly number[]): Kept[] {
  const { mcId, currency } = owed;
  const [scope, ledger] = [scopeSql(mcId, 'document.managed_client_id'), scopeSql(mcId, 'txn.managed_client_id')];
  const short = sql<Omit<Kept, 'id'> & { id: number; payment: number }>(
    `SELECT document.id, concat('invoice ', invoice_number) AS paidFor, kept.value / 100.0 AS amount, txn.date AS day,
       coalesce(txn.data ->> 'partnerName', '') AS payer, txn.rowid AS payment
     FROM json_each(?) AS kept CROSS JOIN parsed_invoices AS document CROSS JOIN bank_transactions AS txn
     WHERE ${scope.sql} AND document_type = 'invoice' AND source IS NOT 'network_invoice' AND document.currency = ?
       AND issue_date >= ? AND kept.value < document.total * 100 * ${MOST_KEPT}
       AND ${ledger.sql} AND round(txn.amount, 2) = round(document.total - kept.value / 100.0, 2)
       AND txn.currency = document.currency AND txn.direction = 'in' AND +txn.date >= date(issue_date, '-1 month')
       AND json_valid(txn.data) AND NOT EXISTS (
         SELECT 1 FROM parsed_invoices AS whole WHERE whole.total = txn.amount
           AND (linked_transfer_mc, linked_transfer_id) = (txn.managed_client_id, txn.transfer_id)
       )
     ORDER BY abs(julianday(txn.date) - julianday(issue_date))`,
  ).all(JSON.stringify(unique(sums)), ...scope.args, currency, toldSince(), ...ledger.args);
  const isOwnSale = ownSaleFinder();
  const isOurs = ({ id }: { id: number }) => {
    const document = documentRow(id);
    return document !== null && isOwnSale({ ...document, direction: null });
  };
  // Many weeks cost the same, so each payment goes with the nearest of their invoices.
  return [...Map.groupBy(short, ({ payment }) => payment).values()].flatMap((alike) => {
    const beneficiaryName = alike[0]?.payer;
    return isLikelyPayee(owed, { amount: owed.amount, currency, beneficiaryName }) ? (alike.find(isOurs) ?? []) : [];
  });
}

/** What comes of a charter's price. Most are paid in two halves: the commission goes off the first of them, or off both. */
function lessCommission(price: number, kept: number): number[] {
  return kept < price * MOST_KEPT ? [price - kept, price / 2 - kept, (price - kept) / 2] : [];
}

interface Charter {
  fee: number;
  /** The broker's part of the fee. */
  commission: number;
  /** What the charterer paid in for the yacht to spend. */
  advances: number[];
}

/** The calendar’s charters, in hundredths. */
function chartersIn({ mcId, currency }: Owed): Charter[] {
  const advances = apaOf(mcId).filter(({ body }) => (body.currency || 'EUR') === currency);
  return periodsOf(mcId).flatMap(({ qzid, body: { kind, status, charter, ...period } }) => {
    const agreedIn = charter?.currency ?? period.currency ?? currency;
    const fee = charter?.fee_minor ?? period.fee_minor;
    if (kind !== 'charter' || status === 'cancelled' || agreedIn !== currency || !fee) return [];
    const received = advances.flatMap(({ body }) => (body.period === qzid && body.received) || []);
    const commission = bpOf(fee, charter?.commission_bp || USUAL_COMMISSION_BP);
    return { fee, commission, advances: received.map(({ minor }) => minor) };
  });
}

/** The calendar has the fee and the commission without VAT. */
function withVat(minor: number, rates: readonly number[]): number[] {
  return unique([0, ...rates]).map((rate) => Math.round(minor * (1 + rate / 100)));
}

/** What may have come for a charter, alone or with its advance, and which of the `sums` its broker may have kept of that. */
function pricesOf({ fee, commission, advances }: Charter, sums: readonly number[], rates: readonly number[]) {
  const commissions = withVat(commission, rates);
  const commissionAmong = sums.filter((sum) => commissions.includes(sum));
  return withVat(fee, rates).flatMap((price) =>
    [0, ...advances].map((advance) => {
      // Of so many sums some are alike by chance, so only of the mere fee may anything else be missing.
      const kept = price + advance === fee ? sums : commissionAmong;
      return { price, advance, kept };
    }),
  );
}

/** Without what came for an advance alone, as a third of the fee may be what a commission leaves of its half. */
function receivedFrom(owed: Owed): { cents: number; day: string; payer: string }[] {
  const { mcId, amount, currency } = owed;
  const scope = scopeSql(mcId);
  const received = sql<{ cents: number; day: string; payer: string; mc: number; id: string }>(`
    SELECT round(amount * 100) AS cents, date AS day, coalesce(data ->> 'partnerName', '') AS payer,
      managed_client_id AS mc, transfer_id AS id
    FROM bank_transactions
    WHERE ${scope.sql} AND direction = 'in' AND currency = ? AND date >= ? AND json_valid(data)
  `).all(...scope.args, currency, toldSince());
  const advances = advancePayments(mcId, new Set());
  return received.filter(
    ({ payer, mc, id }) =>
      !advances.has(txnKey(mc, id)) && isLikelyPayee(owed, { amount, currency, beneficiaryName: payer }),
  );
}

/** The broker may have written the charterer’s invoice, but the calendar has the fee. Many weeks cost the same, so none is named. */
function keptOfCharters(owed: Owed, sums: readonly number[]): Kept | null {
  const rates = getVatProfile(owed.mcId).registrations.flatMap(({ country }) => ratesOn(country)?.all ?? []);
  const prices = chartersIn(owed).flatMap((charter) => pricesOf(charter, sums, rates));
  const less = prices.flatMap(({ price, advance, kept }) =>
    kept.flatMap((sum) => lessCommission(price, sum).map((due) => ({ due: due + advance, kept: sum }))),
  );
  if (less.length === 0) return null;
  // Fees are round, so one less a commission may be just what another week costs.
  const whole = prices.flatMap(({ price, advance }) =>
    [price, price / 2].map((due) => ({ due: due + advance, kept: 0 })),
  );
  const payable = [...whole, ...less];
  const bankFee = toCents(usualFee(owed.currency));
  for (const { cents, day, payer } of receivedFrom(owed)) {
    const kept = payable.find(({ due }) => cents <= due && due <= cents + bankFee)?.kept;
    if (kept) return { id: `charter ${day}`, paidFor: 'a charter', amount: kept / 100, day, payer };
  }
  return null;
}

const sumsOf = (owed: Owed) => [owed.amount, wholeOf(owed)].map(toCents);

/**
 * Whether it is a charter's commission, which its payee has kept. The fee may have come with VAT or an advance, so what the calendar
 * tells of the commission counts as well, also where `vat` is charged on it.
 */
export function isKeptCommission(owed: Owed, vat: number): boolean {
  const sums = sumsOf(owed);
  if (keptOfCharters(owed, sums)) return true;
  const billed = [...sums, toCents(owed.amount - vat)];
  return chartersIn(owed).some(({ commission }) => billed.includes(commission)) && receivedFrom(owed).length > 0;
}

export function keptBackBy(owed: Owed): EarlierPayment[] {
  const sums = sumsOf(owed);
  const ofInvoices = [...keptOfIssued(owed, sums), ...keptOfFiled(owed, sums)];
  const kept = ofInvoices.length > 0 ? ofInvoices : [keptOfCharters(owed, sums)].filter(isPresent);
  return kept.map(({ id, paidFor, amount, day, payer }) => ({
    id: `kept ${id} ${toCents(amount)}`,
    standing: 'kept',
    amount,
    currency: owed.currency,
    day,
    how: `from what ${payer} paid for ${paidFor}`,
    isMerelyAlike: true,
  }));
}
