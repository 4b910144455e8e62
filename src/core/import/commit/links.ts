/** Links what a commit wrote to the payments that the person chose. */
import { linkDocument } from '#core/documents/links';
import { otherPrimaryOn } from '#core/documents/links/lists';
import type { ImportLine } from '#shared/import/lines';
import { parseTxnKey } from '#shared/txn-key';
import { type CommitRun, problem } from './run';

export interface ChosenPayment {
  mcId: number;
  transferId: string;
}

/** Answers the payment when the document is linked to it. Why it is not becomes a problem of the line. */
export function linkOne(
  run: CommitRun,
  line: ImportLine,
  documentId: number,
  extraIds: readonly number[],
  transferKey: string | undefined,
): ChosenPayment | null {
  const whole = { mcId: run.session.managed_client_id, transferId: transferKey ?? '' };
  const payment = parseTxnKey(whole.transferId) ?? whole;
  const { mcId: txnMc, transferId } = payment;
  if (!transferId) return null;
  if (otherPrimaryOn(txnMc, transferId, documentId) !== null) {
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
