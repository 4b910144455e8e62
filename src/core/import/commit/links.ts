/** Links what a commit wrote to the payments that the person chose. */
import { standingDocument } from '#core/documents/consolidate/identity';
import { linkDocument, linksOf } from '#core/documents/links';
import { otherPrimaryOn } from '#core/documents/links/lists';
import { documentRow } from '#core/documents/rows';
import type { ImportLine } from '#shared/import/lines';
import { areOneInvoice } from '#shared/papers/kinship';
import { parseTxnKey } from '#shared/txn-key';
import { type CommitRun, problem } from './run';

export interface ChosenPayment {
  mcId: number;
  transferId: string;
}

/**
 * Whether another document is the payment's invoice or receipt. Another paper of the same invoice, such as a colleague's scan,
 * is none: the two are soon folded into one.
 */
export function isTaken({ mcId, transferId }: ChosenPayment, documentId: number): boolean {
  const other = documentRow(otherPrimaryOn(mcId, transferId, documentId) ?? 0);
  const document = documentRow(documentId);
  return other !== null && !(document && areOneInvoice(document, other));
}

/** The payment to which a person has linked the document, by the import or in Records since. */
export function linkedPayment(documentId: number): ChosenPayment | null {
  const link = linksOf(documentId).findLast(({ status, created_by }) => status === 'active' && created_by === 'manual');
  return link ? { mcId: link.managed_client_id, transferId: link.transfer_id } : null;
}

/** Answers the payment when the document is linked to it. Why it is not becomes a problem of the line. */
export function linkOne(
  run: CommitRun,
  line: ImportLine,
  writtenId: number,
  extraIds: readonly number[],
  transferKey: string | undefined,
): ChosenPayment | null {
  const whole = { mcId: run.session.managed_client_id, transferId: transferKey ?? '' };
  const payment = parseTxnKey(whole.transferId) ?? whole;
  const { mcId: txnMc, transferId } = payment;
  if (!transferId) return null;
  // A pass may have folded it into another paper since it was written.
  const documentId = standingDocument(writtenId);
  if (isTaken(payment, documentId)) {
    problem(run, line, 'that payment gained a document meanwhile — kept without the link');
    return null;
  }
  const linked = linkDocument(documentId, transferId, { by: 'manual', txnMc });
  if (!linked.ok) {
    problem(run, line, linked.error ?? 'that payment already has a document');
    return null;
  }
  for (const extraId of extraIds) linkDocument(extraId, transferId, { by: 'manual', txnMc, role: 'other' });
  return payment;
}
