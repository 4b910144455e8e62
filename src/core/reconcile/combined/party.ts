/** The documents and payments of one supplier, and the ways in which they can belong together. */
import type { CompanyTransaction } from '#shared/bank-records';
import type { DocumentToMatch } from '../documents';
import type { Dealings } from '../near-sums';

export type Payment = CompanyTransaction;

/** What limits the links of a run. */
export interface Bounds {
  isWanted(document: Pick<DocumentToMatch, 'id'>): boolean;
  /** Whether the payment may be the document's, as far as is known beside the two. */
  mayBePaidBy(document: Pick<DocumentToMatch, 'id'>, txn: Payment): boolean;
  /** Whether somebody has marked the document as paid. */
  wasPaid(document: Pick<DocumentToMatch, 'id'>): boolean;
}

/** One way in which documents and payments can belong together. Either there is one document, or there is one payment. */
export interface Reading {
  documents: DocumentToMatch[];
  payments: Payment[];
  /** Whether it may be linked. If not, it still speaks against other readings of the same documents and payments. */
  isCertain: boolean;
  /** Whether something else may have paid the rest. */
  isPart?: boolean;
  /** In hundredths, by how much less was paid, since the supplier had credited that. */
  credited?: number;
}

/** They tell which payments a document may have. */
export interface PaymentTests extends Pick<Bounds, 'wasPaid'> {
  /** Whether the money went the document's way, and no person has kept them apart. */
  mayBelong(document: DocumentToMatch, txn: Payment): boolean;
  /** Whether the payment's day and currency suit the document, too. */
  mayPay(document: DocumentToMatch, txn: Payment): boolean;
  /** Whether the payment may be a deposit for the document: it was made earlier, on a pro forma. */
  mayBeDeposit(document: DocumentToMatch, txn: Payment): boolean;
  /** In hundredths, the amounts by which the payment may be lower, since the supplier has credited them. */
  creditsFor(document: DocumentToMatch): number[];
}

export interface Party extends Dealings, PaymentTests {
  /** The last day that the bank has shown. */
  shownTo: string;
}

/** The readings that share no document and no payment with any of the others. */
export function undisputed(readings: readonly Reading[], others = readings): Reading[] {
  const isShared = (one: Reading, other: Reading) =>
    one.documents.some((document) => other.documents.includes(document)) ||
    one.payments.some((txn) => other.payments.includes(txn));
  return readings.filter((reading) => others.every((other) => other === reading || !isShared(reading, other)));
}
