/** What was paid in cash elsewhere in the service lands in the cash book by itself. */
import { isDay } from '#shared/days';
import { docQzid } from '#shared/doc-qzid';
import { joinPresent } from '#shared/text';
import { type JsonRecord, numberOr, record, text } from '#shared/values';
import type { Bill } from '../bills/bills';
import type { Network } from '../network';
import { CashBooks, minorFrom, type NewMove } from './books';

function spend(
  network: Network,
  companyUid: string,
  { units, currency }: { units: number; currency: string },
  entry: Omit<NewMove, 'kind' | 'amount_minor'>,
): string {
  // A new `CashBooks` is enough here, as the boxes belong to the network. If the company has no
  // open box in this currency, one is opened without a keeper.
  const books = new CashBooks(network);
  const amount_minor = minorFrom(units, currency);
  return books.book(books.boxFor(companyUid, currency), { ...entry, kind: 'expense', amount_minor }).id;
}

/** Answers the id of the move. */
export function bookCashBill(network: Network, { id, companyUid, body, docs }: Bill, by: string): string {
  const { money, payee, budget } = body;
  // The bill's amount is in hundredths, so 12345 becomes 123.45 units, and `minorFrom` then scales
  // that to the currency's own decimals.
  const paid = { units: Number(money.amount) / 100, currency: money.currency ?? 'EUR' };
  return spend(network, companyUid, paid, {
    by,
    what: joinPresent([payee.name, money.invoice_number]) || undefined,
    category: text(budget?.category) || undefined,
    bill: `qz:bill:${id}`,
    doc: docs[0] && docQzid(docs[0].sha256),
  });
}

/** A receipt that was paid otherwise, has no total or was sent before books nothing. */
export function bookCashReceipt(network: Network, companyUid: string, receipt: JsonRecord, by: string | null): void {
  const units = numberOr(receipt.total, 0);
  if (!network.features.has('cash_book') || record(receipt.paid).method !== 'cash' || units <= 0) return;
  const doc = docQzid(text(record(receipt.file).sha256));
  // Closed boxes are searched too, so a receipt booked before its box was closed isn't booked
  // again. Only a voided move lets the same file be booked once more.
  const booked = new CashBooks(network).boxesOf(companyUid).flatMap(({ moves }) => moves);
  if (booked.some((move) => move.doc === doc && move.state !== 'void')) return;
  const paid = { units, currency: text(receipt.currency) || 'EUR' };
  spend(network, companyUid, paid, {
    by,
    date: isDay(receipt.issue_date) ? receipt.issue_date : undefined,
    what: text(receipt.supplier_name) || undefined,
    doc,
  });
}
