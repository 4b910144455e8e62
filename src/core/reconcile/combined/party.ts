/** What there is of one supplier, and the ways to read it. */
import type { CompanyTransaction } from '#shared/bank-records';
import type { DocumentToMatch } from '../documents';
import type { Dealings } from '../near-sums';

export type Payment = CompanyTransaction;

/** What a run may link. */
export interface Bounds {
  isWanted(document: Pick<DocumentToMatch, 'id'>): boolean;
  /** Whether nothing else is known that keeps the payment from the document. */
  mayBePaidBy(document: Pick<DocumentToMatch, 'id'>, txn: Payment): boolean;
  /** Whether somebody has said that it was paid. */
  wasPaid(document: Pick<DocumentToMatch, 'id'>): boolean;
}

/** Which documents which payments would settle. One of the two lists has a single member. */
export interface Reading {
  documents: DocumentToMatch[];
  payments: Payment[];
  /** Otherwise it only speaks against other readings. */
  isCertain: boolean;
  /** Whether something else may have paid the rest. */
  isPart?: boolean;
  /** In hundredths, what the supplier has credited, by which less was paid. */
  credited?: number;
}

/** They tell which payments a document may have. */
export interface PaymentTests extends Pick<Bounds, 'wasPaid'> {
  /** Whether the money went the document's way, and no person has kept them apart. */
  mayBelong(document: DocumentToMatch, txn: Payment): boolean;
  /** Whether the payment's day and currency suit the document, too. */
  mayPay(document: DocumentToMatch, txn: Payment): boolean;
  /** Whether it was made before the document came, on a pro forma. */
  mayBeDeposit(document: DocumentToMatch, txn: Payment): boolean;
  /** In hundredths, by how much less may have been paid, since the supplier has credited that. */
  creditsFor(document: DocumentToMatch): number[];
}

export interface Party extends Dealings, PaymentTests {
  /** The last day that the bank has shown. */
  shownTo: string;
}

/** Those that share no document and no payment with another. */
export function undisputed(readings: readonly Reading[], others = readings): Reading[] {
  const isShared = (one: Reading, other: Reading) =>
    one.documents.some((document) => other.documents.includes(document)) ||
    one.payments.some((txn) => other.payments.includes(txn));
  return readings.filter((reading) => others.every((other) => other === reading || !isShared(reading, other)));
}
