/** What has been paid, or is being paid, for one thing. "Paying once" in docs/payments.md lists the same rules. */
import type { DocumentRow } from '#core/documents/rows';
import { matchedPayments } from '#core/payroll/sent';
import { sql } from '#core/store/db';
import { uniqueBy } from '#shared/collections';
import { isOneOf, text } from '#shared/values';
import { declinedAt, lastApprovedAt } from '../approval/decisions';
import { isUnfounded } from '../payers';
import { type PaymentRow, wasReturned } from '../records';
import { creditedBy, creditsWith, creditTakenOff, ofCredit } from './credits';
import { returnedFor, withoutOwn } from './ledger';
import { alikeLines, matchedLines } from './lines';
import { loggedFor } from './logged';
import { type Owed, type Wanted, wantedBy } from './owed';
import { isCancelled, isDeclined, isLive, isUndone, type Recorded, recordedFor } from './own-payments';
import { type EarlierPayment, ofLedger, ofRow } from './payment';
import { isSameSum } from './same-invoice';
import { sentTo } from './to-payee';
import { toldSince, unexplained } from './unexplained';
import { otherwisePaid, paidInCash, spentInCash } from './without-transfer';

type Own = Recorded & Pick<EarlierPayment, 'isMerelyAlike'>;

interface Found {
  earlier: EarlierPayment[];
  /** Those of which only their banks can say what became of them. */
  cancelled: Own[];
  /** Those to which the owner said no, and has not said yes since. They pay nothing. */
  declined: Own[];
}

export function earlierPayments(given: Owed): Found {
  const owed = wantedBy(given);
  const { mcId, document } = owed;
  const documents = document ? [document] : [];
  const lines = owed.isPay ? [] : sentTo(mcId, owed, toldSince());
  const own = recordedFor(owed, lines);
  const logged = loggedFor(owed);

  const certain = [
    ...own.filter((row) => row.isForIt && isLive(row)).map(ofRow),
    ...matchedLines(owed, own, logged).map(ofLedger),
    ...creditsWith(documents.map(({ id }) => id)).map(ofCredit),
    ...[...paidInCash(documents).values()].flat(),
  ];
  const alike = [
    ...own.filter(({ isForIt, status }) => !isForIt && status !== 'failed').map(({ sent }) => sent),
    ...logged,
    ...alikeLines(owed, lines, own, logged),
    ...spentInCash(owed),
    ...creditedBy(owed, own),
  ];
  const known = new Set(certain.map(({ id }) => id));
  const others = uniqueBy(alike, ({ id }) => id).filter(({ id }) => !known.has(id));
  const likely = unexplained(owed, others);
  const sure = [
    ...certain,
    ...likely.filter((each) => !isOneOf(each.standing, ['unsure', 'declined']) && !each.isMerelyAlike),
  ];
  const credit = creditTakenOff(mcId, { ...owed, id: document?.id ?? null, amount: owed.whole }, sure);

  const forIt = (row: Recorded): Own[] => {
    const found = likely.find(({ id }) => id === row.sent.id);
    return row.isForIt || found ? [{ ...row, isMerelyAlike: found?.isMerelyAlike }] : [];
  };
  const declined = own.filter(isDeclined).flatMap(forIt);
  const cancelled = own.filter((row) => isCancelled(row) && !isDeclined(row)).flatMap(forIt);
  const apart = new Set([...cancelled, ...declined].map(({ sent }) => sent.id));
  const earlier = [...certain, ...credit, ...likely.filter(({ id }) => !apart.has(id))];
  // Of what may be for something else, cancelling the request ends the question.
  const stands = (no: Own) =>
    !(isCancelled(no) && no.isMerelyAlike) &&
    !own.some((other) => other.isSure && isSameSum(other, no) && lastApprovedAt(other) > text(declinedAt(no)));
  const isSilent = !earlier.some(({ standing, isMerelyAlike }) => standing === 'paid' && !isMerelyAlike);
  const said = isSilent && !cameBack(owed, own) ? documents.flatMap(otherwisePaid) : [];
  return { earlier: uniqueBy([...earlier, ...said], ({ id }) => id), cancelled, declined: declined.filter(stands) };
}

function cameBack({ document }: Wanted, own: readonly Recorded[]): boolean {
  return own.some((row) => row.isSure && wasReturned(row)) || returnedFor(document ? [document.id] : []).length > 0;
}

/** What is certain of that, for each of many documents. */
export function paidForDocuments(documentIds: readonly number[]): Map<number, readonly EarlierPayment[]> {
  const wanted = JSON.stringify(documentIds);
  const rows = sql<PaymentRow & { source_invoice_id: number }>(
    'SELECT * FROM outgoing_payments WHERE source_invoice_id IN (SELECT value FROM json_each(?))',
  ).all(wanted);
  const founded = rows.filter((row) => !isUnfounded(row));
  const ownOf = Map.groupBy(founded, ({ source_invoice_id: documentId }) => documentId);
  const matchedOf = Map.groupBy(matchedPayments(documentIds), ({ documentId }) => documentId);
  const creditsOf = Map.groupBy(creditsWith(documentIds), ({ documentId }) => documentId);
  const documents = sql<Pick<DocumentRow, 'id' | 'managed_client_id' | 'total' | 'currency' | 'vendor_name'>>(
    'SELECT id, managed_client_id, total, currency, vendor_name FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(?))',
  ).all(wanted);
  const cashOf = paidInCash(documents);
  return new Map(
    documents.map(({ id, managed_client_id: mcId, total, currency, vendor_name: beneficiaryName }) => {
      const own = ownOf.get(id) ?? [];
      const live = own.filter(isLive);
      const known = [
        ...live.map(ofRow),
        ...withoutOwn(matchedOf.get(id) ?? [], live, own.filter(isUndone)).map(ofLedger),
        ...(creditsOf.get(id) ?? []).map(ofCredit),
        ...(cashOf.get(id) ?? []),
      ];
      const paid = known.filter(({ standing }) => standing !== 'unheard');
      const document = { id, amount: total ?? 0, currency: text(currency), beneficiaryName };
      return [id, [...paid, ...creditTakenOff(mcId, document, paid)]];
    }),
  );
}
