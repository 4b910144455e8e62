/** What has been paid, or is being paid, for one thing. docs/one-purchase.md lists the same rules. */
import type { DocumentRow } from '#core/documents/rows';
import { matchedPayments } from '#core/payroll/sent';
import { primaryOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import { unique, uniqueBy } from '#shared/collections';
import { isOneOf, isPresent, text } from '#shared/values';
import { declinedAt, lastApprovedAt } from '../approval/decisions';
import { billsOfDocuments } from '../bills/filing/papers';
import { isUnfounded } from '../payers';
import { type PaymentRow, wasReturned } from '../records';
import { type LedgerPayment, returnedFor, withoutOwn } from './ledger';
import { likelyFor } from './likelihood';
import { type Owed, type Wanted, wantedBy } from './owed';
import { type EarlierPayment, ofLedger, ofRow } from './payment';
import { isSameSum } from './same-invoice';
import { type Sent, toldSince } from './sent';
import { paidByAgents } from './sources/agents';
import { type Credit, creditedBy, creditsWith, creditTakenOff, ofCredit } from './sources/credits';
import { alikeLines, matchedLines } from './sources/lines';
import { loggedFor, unmadeTransfers } from './sources/logged';
import { isCancelled, isDeclined, isLive, isUndone, type Recorded, recordedFor } from './sources/own-payments';
import { sentTo } from './sources/to-payee';
import { otherPapersPaid, otherwisePaid, paidInCash, spentInCash } from './sources/without-transfer';

type Own = Recorded & Pick<EarlierPayment, 'isMerelyAlike'>;

interface Found {
  earlier: EarlierPayment[];
  /** Those of which only their banks can say what became of them. */
  cancelled: Own[];
  /** Those to which the owner said no, and has not said yes since. They pay nothing. */
  declined: Own[];
}

/** What a paper, a bill or a person ties to one document. */
interface Tied {
  own: readonly PaymentRow[];
  lines: readonly LedgerPayment[];
  credits: readonly Credit[];
  cash: readonly EarlierPayment[];
}

function certainOf({ own, lines, credits, cash }: Tied): EarlierPayment[] {
  return uniqueBy([...own.map(ofRow), ...lines.map(ofLedger), ...credits.map(ofCredit), ...cash], ({ id }) => id);
}

/** What nothing ties to it, and may have been for it all the same. */
function likelyBeside(owed: Wanted, certain: readonly EarlierPayment[], sources: readonly Sent[]): Sent[] {
  const known = new Set(certain.map(({ id }) => id));
  return likelyFor(
    owed,
    uniqueBy(sources, ({ id }) => id).filter(({ id }) => !known.has(id)),
  );
}

/** It is told apart, since it pays nothing, as far as its bank or the owner says. */
function calledOffAmong(own: readonly Recorded[], likely: readonly Sent[]): Own[] {
  const calledOff = own.filter((row) => isCancelled(row) || isDeclined(row));
  return calledOff.flatMap((row) => {
    const found = likely.find(({ id }) => id === row.sent.id);
    return row.isForIt || found ? [{ ...row, isMerelyAlike: found?.isMerelyAlike }] : [];
  });
}

/** The owner's no, unless they have said yes to the same since. Of what may be for something else, cancelling ends the question. */
function isStillDeclined(declined: Own, own: readonly Recorded[]): boolean {
  if (isCancelled(declined) && declined.isMerelyAlike) return false;
  return !own.some(
    (other) => other.isSure && isSameSum(other, declined) && lastApprovedAt(other) > text(declinedAt(declined)),
  );
}

function cameBack({ documents }: Wanted, own: readonly Recorded[]): boolean {
  return own.some((row) => row.isSure && wasReturned(row)) || returnedFor(documents.map(({ id }) => id)).length > 0;
}

/** What an export or To Pay says. Another paper tells nothing new of a payment that is listed. */
function merelySaid(owed: Wanted, listed: readonly EarlierPayment[]): EarlierPayment[] {
  const others = otherPapersPaid(owed).filter((other) => !listed.some((payment) => isSameSum(payment, other)));
  return [...(owed.document ? otherwisePaid(owed.document) : []), ...others];
}

export function earlierPayments(given: Owed): Found {
  const owed = wantedBy(given);
  const { mcId, documents } = owed;
  const toPayee = owed.isPay ? [] : sentTo(mcId, owed, toldSince());
  const own = recordedFor(owed, toPayee);
  const logged = loggedFor(owed);

  const certain = certainOf({
    own: own.filter((row) => row.isForIt && isLive(row)),
    lines: matchedLines(owed, own, logged),
    credits: creditsWith(documents.map(({ id }) => id)),
    cash: [...paidInCash(documents).values()].flat(),
  });
  const likely = likelyBeside(owed, certain, [
    ...own.filter(({ isForIt, status }) => !isForIt && status !== 'failed').map(({ sent }) => sent),
    ...logged,
    ...alikeLines(owed, toPayee, own, logged),
    ...spentInCash(owed),
    ...paidByAgents(owed),
    ...creditedBy(owed, own),
  ]);
  const named = likely.filter(
    ({ standing, isMerelyAlike }) => !isMerelyAlike && !isOneOf(standing, ['unsure', 'declined']),
  );
  const credit = creditTakenOff(mcId, { ...owed, ids: documents.map(({ id }) => id), amount: owed.whole }, [
    ...certain,
    ...named,
  ]);

  const calledOff = calledOffAmong(own, likely);
  const apart = new Set(calledOff.map(({ sent }) => sent.id));
  const paid = [...certain, ...credit, ...likely.filter(({ id }) => !apart.has(id))];
  const isKnownPaid = paid.some(({ standing, isMerelyAlike }) => standing === 'paid' && !isMerelyAlike);
  const said = isKnownPaid || cameBack(owed, own) ? [] : merelySaid(owed, paid);
  return {
    earlier: uniqueBy([...paid, ...said], ({ id }) => id),
    cancelled: calledOff.filter((row) => !isDeclined(row)),
    declined: calledOff.filter((row) => isDeclined(row) && isStillDeclined(row, own)),
  };
}

/** By document, the app's payments for it or its bill, which somebody may have paid before the document came. */
function ownForDocuments(documents: readonly Pick<DocumentRow, 'id' | 'managed_client_id'>[]) {
  const companies = Map.groupBy(documents, ({ managed_client_id: mcId }) => primaryOf(mcId));
  const bills = new Map(
    [...companies].flatMap(([primary, papers]) => {
      const billOf = billsOfDocuments(primary);
      return papers.map(({ id }) => [id, billOf.get(id)]);
    }),
  );
  const rows = sql<PaymentRow>(
    `SELECT * FROM outgoing_payments WHERE source_invoice_id IN (SELECT value FROM json_each(?))
       OR bill_id IN (SELECT value FROM json_each(?)) ORDER BY id`,
  ).all(JSON.stringify([...bills.keys()]), JSON.stringify([...bills.values()].filter(isPresent)));
  const founded = rows.filter((row) => !isUnfounded(row));
  const ofPaper = Map.groupBy(founded, (row) => row.source_invoice_id);
  const ofBill = Map.groupBy(founded, (row) => row.bill_id);
  return (id: number) => unique([...(ofPaper.get(id) ?? []), ...(ofBill.get(bills.get(id) ?? '') ?? [])]);
}

/** A document is matched to its payment as soon as that is prepared, and the link can come here long before the payment. */
function matchedByDocument(documentIds: readonly number[]) {
  const matched = matchedPayments(documentIds);
  const banks = unique(matched.flatMap(({ isHere, mcId }) => (isHere ? [] : mcId)));
  const unmade = new Map(banks.map((bank) => [bank, unmadeTransfers(bank)]));
  const made = matched.filter(({ isHere, mcId, key }) => isHere || !unmade.get(mcId)?.has(key));
  return Map.groupBy(made, ({ documentId }) => documentId);
}

/** What is certain of that, for each of many documents. */
export function paidForDocuments(documentIds: readonly number[]): Map<number, readonly EarlierPayment[]> {
  const documents = sql<Pick<DocumentRow, 'id' | 'managed_client_id' | 'total' | 'currency' | 'vendor_name'>>(
    'SELECT id, managed_client_id, total, currency, vendor_name FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(?))',
  ).all(JSON.stringify(documentIds));
  const ownOf = ownForDocuments(documents);
  const matchedOf = matchedByDocument(documentIds);
  const creditsOf = Map.groupBy(creditsWith(documentIds), ({ documentId }) => documentId);
  const cashOf = paidInCash(documents);
  return new Map(
    documents.map(({ id, managed_client_id: mcId, total, currency, vendor_name: beneficiaryName }) => {
      const own = ownOf(id);
      const live = own.filter(isLive);
      const certain = certainOf({
        own: live,
        lines: withoutOwn(matchedOf.get(id) ?? [], live, own.filter(isUndone)),
        credits: creditsOf.get(id) ?? [],
        cash: cashOf.get(id) ?? [],
      });
      const paid = certain.filter(({ standing }) => standing !== 'unheard');
      const document = { ids: [id], amount: total ?? 0, currency: text(currency), beneficiaryName };
      return [id, [...paid, ...creditTakenOff(mcId, document, paid)]];
    }),
  );
}

/** The same for bills, each with its documents. A bill may have none, such as a payment request. */
export function paidForBills(
  documentsOf: ReadonlyMap<string, readonly number[]>,
): Map<string, readonly EarlierPayment[]> {
  const paid = paidForDocuments([...documentsOf.values()].flat());
  const rows = sql<PaymentRow>(
    'SELECT * FROM outgoing_payments WHERE bill_id IN (SELECT value FROM json_each(?)) ORDER BY id',
  ).all(JSON.stringify([...documentsOf.keys()]));
  const own = Map.groupBy(
    rows.filter((row) => isLive(row) && !isUnfounded(row)),
    (row) => row.bill_id,
  );
  return new Map(
    [...documentsOf].map(([bill, documents]) => {
      const payments = [...documents.flatMap((id) => paid.get(id) ?? []), ...(own.get(bill) ?? []).map(ofRow)];
      return [bill, uniqueBy(payments, ({ id }) => id)];
    }),
  );
}
