/**
 * Papers that only repeat what another one of the same purchase says: an invoice and its till receipt, one slip that two people
 * photographed, or an invoice and its correction. Each stays as it is, but the purchase's VAT is claimed once.
 */
import { askedOfNewcomers } from './answers';
import { repeatedOfPayments } from './of-one-payment';
import { repeatedOfSupplier } from './of-one-supplier';
import type { Paper, Repeated } from './paper';

/** Those among these documents, and others like them, whose VAT another one already stands for. */
export function repeatedPapers(invoiceIds: readonly number[]): Map<number, Repeated> {
  const ids = JSON.stringify(invoiceIds);
  // What a payment's sum says of its papers is surer than what they say, and so comes last.
  return askedOfNewcomers(new Map([...repeatedOfSupplier(ids), ...repeatedOfPayments(ids)]));
}

/** The paper that a person has to compare this one with, as it may be of the same purchase. */
export function paperToCompare(invoiceId: number): Paper | null {
  const found = repeatedPapers([invoiceId]).get(invoiceId);
  return (found?.repetition !== 'sure' && found?.of) || null;
}
