/** What has been paid, or is being paid, for one thing: known by its document, its bill, or payee, number and amount. */
import { type LoggedMove, postedMoves } from '#core/cash/book/logged-moves';
import { totalAsPaid } from '#core/documents/as-paid';
import { documentsOfFiles, programIdsOf } from '#core/documents/consolidate/identity';
import type { InvoiceFacts } from '#core/documents/consolidate/keys';
import { likelyCopies } from '#core/documents/repeats';
import { type DocumentRow, documentRow } from '#core/documents/rows';
import { isSamePay } from '#core/payroll/paid';
import { matchedPayments } from '#core/payroll/sent';
import { keptStates } from '#core/sharing/objects';
import { companyUidOf } from '#core/sharing/outbox';
import { primaryOf, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { untilWritten } from '#core/store/until-written';
import { isUnfunded } from '#shared/bank-records';
import { sumBy, unique, uniqueBy } from '#shared/collections';
import { utcDay } from '#shared/days';
import { shaOfDocQzid } from '#shared/doc-qzid';
import { fromMinor } from '#shared/money';
import { isSent, machineStateOfBody } from '#shared/payment-states';
import { isKeyOf, isOneOf, numberOr, parseJson, record, text, textOrNull } from '#shared/values';
import { stateOf, storedDecisions } from '../approval/decisions';
import { billsOfDocuments, isBillPaid } from '../bills/filing/papers';
import { payingBankName, paymentRowOfKey } from '../intents';
import { isAwaited, isMereWord, isUnfounded } from '../payers';
import { mayBeAtBank, type PaymentRow, wasReturned } from '../records';
import { type Credit, creditsWith, creditTakenOff, openCredits } from './credits';
import {
  type BankIds,
  bankIdsOf,
  isInvoice,
  type LedgerPayment,
  matchedTo,
  restOf,
  returnedFor,
  sentTo,
  wentTo,
  withoutOwn,
} from './ledger';
import { isLikelyPayee, isSameSum, namesSibling, type Paying } from './same-invoice';
import {
  type Copy,
  isSurelyFor,
  mayBePaidElsewhere,
  type Sent,
  toldSince,
  unexplained,
  type Wanted,
} from './unexplained';

/** What a payment is to pay. */
export interface Owed extends Paying {
  /** Any bank of the company that pays. */
  mcId: number;
  /** The document in Records. */
  sourceInvoiceId?: number | null;
  payslipId?: number | null;
  settlementId?: number | null;
  billId?: string | null;
  /** The log's object of the payment that the bill's order has made. */
  ordered?: string | null;
  /** What a bill says that may have no document yet. */
  paper?: InvoiceFacts | null;
  /** Of the payment itself, which is no earlier one. */
  key?: string | null;
}

export interface EarlierPayment {
  /** Another once the payment stands otherwise, since the person then decides on something else. */
  id: string;
  /**
   * "asked" waits for the owner; "unsure" was cancelled, and may have been made all the same; "unheard" was begun on
   * another device, from which nothing has come since, or by the word of people who may not pay; "requested" is what
   * these ask of the owner.
   */
  standing: 'paid' | 'open' | 'asked' | 'unsure' | 'unheard' | 'requested';
  amount: number;
  currency: string;
  /** "YYYY-MM-DD" */
  day: string | null;
  /** Such as "from Revolut Business". */
  how: string | null;
  /** Who got it, where that is another than is paid now. */
  to?: string | null;
  /** What was written on it, by which a person knows what it was for. */
  words?: string | null;
  /** Of one that is ready to be sent, as far as is known here: orders them alike on every device. */
  readySince?: string;
  /** Nothing but its likeness says that it is for the same thing, so it is told and stops nobody. */
  isMerelyAlike?: boolean;
  /** Of one that only the log tells of: by what its bank knows it. */
  atBank?: BankIds;
}

/** How an export says that an invoice was paid without a transfer. */
const PAID_WITH = { cash: 'in cash', own: 'with somebody’s own money', card: 'by card' };

/** What the service writes on the payment of a request. */
const REQUEST_REFERENCE = /\bQZ-[0-9A-F]{6}\b/;

export const ELSEWHERE = 'from another device';

const LOGGED = { draft: 'asked', approved: 'open', sent: 'paid', posted: 'paid', cancelled: 'unsure' } as const;

function fromBank(mcId: number): string | null {
  const name = payingBankName(mcId);
  return name && `from ${name}`;
}

function standingOf(row: PaymentRow): EarlierPayment['standing'] {
  const { status } = row;
  if (status === 'cancelled') return 'unsure';
  if (status === 'awaiting_owner') return 'asked';
  if (isSent(status)) return 'paid';
  return isUnfounded(row) ? 'unheard' : 'open';
}

export function readySinceOf({
  created_at,
  idempotency_key,
}: Pick<PaymentRow, 'created_at' | 'idempotency_key'>): string {
  return `${created_at} ${idempotency_key}`;
}

function dayOf({ executed_at, created_at }: PaymentRow): string {
  return (executed_at ?? created_at).slice(0, 10);
}

export function ofRow(row: PaymentRow): EarlierPayment {
  const { id, status, amount, currency } = row;
  const day = dayOf(row);
  const how = fromBank(row.managed_client_id);
  const readySince = status === 'pending' && !mayBeAtBank(row) ? readySinceOf(row) : undefined;
  return { id: `payment ${id} ${status}`, standing: standingOf(row), amount, currency, day, how, readySince };
}

/** What waits in Wise to be paid for is in the ledger, and may be paid any moment. */
export function ofLedger({ mcId, key, amount, currency, day, txn }: LedgerPayment): EarlierPayment {
  const standing = isUnfunded(txn.state) ? 'unheard' : 'paid';
  return { id: `transaction ${mcId} ${key} ${standing}`, standing, amount, currency, day, how: fromBank(mcId) };
}

function paidForCopies(copies: readonly Copy[]) {
  return matchedTo(copies.map(({ id }) => id)).map((payment) => {
    const { amount, currency, documentId } = payment;
    return { ...payment, says: { amount, currency }, left: amount, copy: copies.find(({ id }) => id === documentId) };
  });
}

function ofCredit({ id, amount, currency, day }: Credit): EarlierPayment {
  return { id: `credit ${id}`, standing: 'paid', amount, currency, day, how: 'with a credit note' };
}

/** What the payee has credited is told like money that they hold, unless it is just what is taken off now. */
function creditedBy(owed: Owed & Wanted): Sent[] {
  const isTakenOff = ({ amount }: Credit) =>
    isSameSum({ ...owed, amount: owed.whole }, { ...owed, amount: owed.amount + amount });
  const credits = owed.isPay ? [] : openCredits(owed.mcId, owed).filter((credit) => !isTakenOff(credit));
  return credits.map((credit) => ({ ...ofCredit(credit), says: credit, left: credit.amount }));
}

/** What an export or To Pay says of a document that no transfer has paid. */
function otherwisePaid(document: DocumentRow, bill: string | null | undefined): EarlierPayment[] {
  const { id, managed_client_id: mcId, total, currency, issue_date: day, parsed_json } = document;
  const paidWith = record(record(parseJson(parsed_json)).import).paid_with;
  const isPaidBill = bill && isBillPaid(primaryOf(mcId), bill);
  const how = isKeyOf(paidWith, PAID_WITH) ? PAID_WITH[paidWith] : isPaidBill ? 'as a bill in To Pay' : null;
  return how && total && currency
    ? [{ id: `document ${id}`, standing: 'paid', amount: total, currency, day, how }]
    : [];
}

function ofMove({ id, amountMinor, currency, date: day }: LoggedMove): EarlierPayment {
  return { id, standing: 'paid', amount: fromMinor(-amountMinor, currency), currency, day, how: PAID_WITH.cash };
}

/** What was spent from a company's cash boxes. */
const expensesOf = untilWritten((primary: number) =>
  [...postedMoves(primary)].filter(({ kind }) => kind === 'expense'),
);

/** By document, what was paid for it from the company's cash boxes. */
function paidInCash(
  documents: readonly Pick<DocumentRow, 'id' | 'managed_client_id'>[],
): Map<number, EarlierPayment[]> {
  const companies = unique(documents.map(({ managed_client_id: mcId }) => primaryOf(mcId)));
  const spent = companies.flatMap((mcId) => expensesOf(mcId)).filter(({ doc }) => doc);
  const movesOf = Map.groupBy(spent, ({ doc }) => text(doc));
  const papers = Map.groupBy(spent.length > 0 ? programIdsOf(documents.map(({ id }) => id)) : [], ({ id }) => id);
  return new Map(
    [...papers].map(([document, names]) => [
      document,
      names.flatMap(({ qzid }) => movesOf.get(qzid) ?? []).map(ofMove),
    ]),
  );
}

function paperNamed(mcId: number, qzid: string | null): DocumentRow | null {
  const sha256 = shaOfDocQzid(text(qzid));
  const [paper] = sha256 ? documentsOfFiles(mcId, [sha256]) : [];
  return paper ? documentRow(paper.id) : null;
}

/** What was spent in cash of the very sum. Its slip tells who got it, and may be of the same purchase as the invoice. */
function spentInCash(owed: Owed & Wanted, copies: readonly Copy[]): Sent[] {
  return expensesOf(primaryOf(owed.mcId)).flatMap((move) => {
    const spent = ofMove(move);
    if (!isSameSum(owed, spent)) return [];
    const paper = paperNamed(owed.mcId, move.doc);
    const says = { ...spent, beneficiaryName: paper?.vendor_name, reference: move.what };
    const copy = copies.find(({ id }) => id === paper?.id);
    const isElsewhere = !isLikelyPayee(owed, says);
    if (isElsewhere && !copy && !mayBePaidElsewhere(owed, { says, day: spent.day })) return [];
    const left = paper && isInvoice(paper.document_type) === owed.isForInvoice ? 0 : spent.amount;
    return { ...spent, says, left, isElsewhere, copy };
  });
}

const isCancelled = ({ status }: PaymentRow) => status === 'cancelled';
const isLive = (row: PaymentRow) => !isCancelled(row) && row.status !== 'failed';

/** It goes out no more, unless its owner thinks again. */
const isDeclined = (row: PaymentRow) => stateOf(row, storedDecisions(row)) === 'declined';

/** Its document stays matched. What became of a cancelled payment, only its bank can say. */
const isUndone = (row: PaymentRow) => isCancelled(row) || wasReturned(row);

type Likeness = Pick<EarlierPayment, 'isMerelyAlike'>;
/** `isForIt` is known by its document or bill. */
type Recorded = PaymentRow & { isForIt: boolean; sent: Sent };

/** What its document comes to, of which it may be a part. */
export function wholeOf({ sourceInvoiceId, amount, currency }: Owed): number {
  const document = sourceInvoiceId ? documentRow(sourceInvoiceId) : null;
  return document?.total && document.currency === currency ? document.total : amount;
}

/** All of the app's own payments that may be for it, but the one that is to pay it now. `lines` tell what they were matched to. */
function recordedFor(owed: Owed & Wanted, copies: readonly Copy[], lines: ReturnType<typeof sentTo>): Recorded[] {
  const leftOfLine = new Map(
    lines.flatMap(({ key, txn, left }) => [key, text(txn.bankReference)].map((id) => [id, left])),
  );
  const scope = scopeSql(owed.mcId, 'payment.managed_client_id');
  const { sourceInvoiceId = null, billId = null, key = null } = owed;
  const rows = sql<PaymentRow & { invoiceNumber: string | null; paper: number | null; paperType: string | null }>(
    `SELECT payment.*, document.invoice_number AS invoiceNumber, document.id AS paper, document_type AS paperType
     FROM outgoing_payments AS payment LEFT JOIN parsed_invoices AS document ON document.id = payment.source_invoice_id
     WHERE ${scope.sql} AND payment.idempotency_key IS NOT ? ORDER BY payment.created_at, payment.id`,
  ).all(...scope.args, key);
  return rows.flatMap((row) => {
    const isForIt =
      (sourceInvoiceId !== null && row.source_invoice_id === sourceInvoiceId) ||
      (billId !== null && row.bill_id === billId);
    const { amount, beneficiary_name: beneficiaryName, beneficiary_iban: beneficiaryIban, to_account: toAccount } = row;
    // A bill's order carries the number of its invoice.
    const invoiceNumber = row.invoiceNumber ?? (row.bill_id && row.reference);
    const says = { ...row, beneficiaryName, beneficiaryIban, toAccount, invoiceNumber };
    const copy = copies.find(({ id }) => id === row.source_invoice_id);
    // A bill may not be in Records yet. A request has no paper, and may be of the same purchase as an invoice.
    const isRequest = Boolean(owed.invoiceNumber) && REQUEST_REFERENCE.test(text(row.reference));
    const isOther = !isSameSum(owed, row) || namesSibling(text(row.reference), owed.invoiceNumber);
    const isBilled = row.bill_id !== null && isOther && !isRequest;
    const isForInvoice = row.paper === null ? isBilled || null : isInvoice(row.paperType);
    const [matched = amount] = bankIdsOf(row).flatMap((id) => leftOfLine.get(id) ?? []);
    const left = isForInvoice === owed.isForInvoice ? 0 : matched;
    const isElsewhere = !isForIt && !isLikelyPayee(owed, says);
    const to = isElsewhere ? beneficiaryName : null;
    if (isElsewhere && !copy && !mayBePaidElsewhere(owed, { says, day: dayOf(row) })) return [];
    // Another paper may be a copy, or the next bill under a contract's number.
    const isDoubtful = (sourceInvoiceId !== null && row.paper !== null) || (billId !== null && row.bill_id !== null);
    return { ...row, isForIt, sent: { ...ofRow(row), says, left, isElsewhere, to, copy, isDoubtful } };
  });
}

/** The log tells of another device's payment at once, but its row comes minutes later, by the vault. */
function loggedFor(owed: Owed & Wanted): Sent[] {
  const companyUid = companyUidOf(owed.mcId);
  if (!companyUid) return [];
  const isForPay = isSamePay(owed.mcId, owed);
  return keptStates(companyUid, 'pay').flatMap(({ object, state }) => {
    const { amount, currency, reference, executed_at, created_at, idempotency_key } = state;
    const standing = machineStateOfBody(state);
    const isItself = object === owed.ordered || text(idempotency_key) === owed.key;
    if (!isKeyOf(standing, LOGGED) || isItself || paymentRowOfKey(text(idempotency_key))) return [];
    const sum = { amount: numberOr(amount, 0), currency: text(currency) };
    const says = {
      ...sum,
      beneficiaryName: textOrNull(state.beneficiary_name),
      beneficiaryIban: textOrNull(state.beneficiary_iban),
      toAccount: textOrNull(state.to_account),
      reference: textOrNull(reference),
    };
    // What still keeps others from paying a salary says so itself.
    const isLostPay = isForPay(state) && !isAwaited(companyUid, object);
    const day = textOrNull(executed_at ?? created_at)?.slice(0, 10) ?? null;
    const left = sum.amount;
    const isElsewhere = !isLostPay && !isLikelyPayee(owed, says);
    if (isElsewhere && !mayBePaidElsewhere(owed, { says, day })) return [];
    const told = LOGGED[standing];
    const isUnderWay = isOneOf(told, ['open', 'asked']);
    const isUnheard = isUnderWay ? !isAwaited(companyUid, object) : isMereWord(companyUid, object);
    const unheard = told === 'asked' ? 'requested' : 'unheard';
    const since = readySinceOf({ created_at: text(created_at), idempotency_key: text(idempotency_key) });
    return {
      ...sum,
      says,
      left,
      isElsewhere,
      to: isElsewhere ? says.beneficiaryName : null,
      isSamePay: isLostPay,
      id: `${object} ${standing}`,
      standing: isUnheard ? unheard : told,
      day,
      how: ELSEWHERE,
      readySince: told === 'open' ? since : undefined,
      atBank: { bank_transfer_id: textOrNull(state.bank_transfer_id), bank_ref: textOrNull(state.bank_ref) },
    };
  });
}

function atBankOf(logged: readonly Sent[]): BankIds[] {
  return logged.flatMap(({ atBank }) => atBank ?? []);
}

/** `cancelled` are those of which only their banks can say what became of them. */
export function earlierPayments(given: Owed): { earlier: EarlierPayment[]; cancelled: (PaymentRow & Likeness)[] } {
  const itself = given.key ? paymentRowOfKey(given.key) : null;
  // A recorded payment keeps its document and its bill, whatever the form still knows of them.
  const sourceInvoiceId = itself?.source_invoice_id ?? given.sourceInvoiceId;
  const document = sourceInvoiceId ? documentRow(sourceInvoiceId) : null;
  const ofBill = document && billsOfDocuments(primaryOf(document.managed_client_id)).get(document.id);
  const bill = given.paper ? { ...given.paper, id: null, managed_client_id: given.mcId } : null;
  const paper = document ?? bill;
  const owed = {
    ...given,
    sourceInvoiceId,
    billId: itself?.bill_id ?? given.billId ?? ofBill,
    invoiceNumber: given.invoiceNumber ?? paper?.invoice_number,
    beneficiaryName: given.beneficiaryName || paper?.vendor_name,
    whole: wholeOf({ ...given, sourceInvoiceId }),
    issued: paper ? (paper.issue_date ?? utcDay()) : null,
    isPay: document?.document_type === 'payslip',
    isForInvoice: isInvoice(paper?.document_type),
  };
  const copies = paper ? likelyCopies(paper) : [];
  const theirs = owed.isPay ? [] : sentTo(owed.mcId, owed, toldSince());
  const recorded = recordedFor(owed, copies, theirs);
  const logged = loggedFor(owed);
  const sure = recorded.filter(({ isForIt, sent }) => isForIt || isSurelyFor(owed, sent));
  const elsewhere = atBankOf(logged);
  const surelyElsewhere = atBankOf(logged.filter((each) => isSurelyFor(owed, each)));
  // One that has not gone to its bank yet is not what was matched.
  const ours = [...sure.filter(isLive), ...surelyElsewhere, ...(itself && mayBeAtBank(itself) ? [itself] : [])];
  const undone = sure.filter(isUndone);
  const byPaper = matchedPayments(document ? [document.id] : []);
  const matched = withoutOwn(byPaper, ours, [...undone, ...elsewhere]).map(ofLedger);

  const byApp = recorded.filter((row) => isLive(row) || isUndone(row));
  const copied = withoutOwn(
    paidForCopies(copies),
    byApp.filter(({ sent }) => sent.copy),
  );
  const byHand = withoutOwn(theirs, [...byApp, ...ours, ...elsewhere]);
  const lines = [...copied, ...byHand].flatMap((line) => {
    const { says, left, amount, copy, txn } = { copy: undefined, ...line };
    const isElsewhere = !wentTo(owed, line);
    if (isElsewhere && !copy && !mayBePaidElsewhere(owed, line)) return [];
    const to = isElsewhere ? txn.partnerName || txn.merchant : null;
    const isDoubtful = left < amount || !isSameSum(owed, says);
    return { ...line, ...ofLedger(line), isElsewhere, to, isDoubtful, isPurchase: Boolean(txn.cardLast4) };
  });
  const others = byApp.filter((row) => !row.isForIt && !wasReturned(row)).map(({ sent }) => sent);
  const cash = (document && paidInCash([document]).get(document.id)) ?? [];
  const credits = creditsWith(document ? [document.id] : []).map(ofCredit);
  const ofIt = recorded.filter((row) => row.isForIt && isLive(row)).map(ofRow);
  const paid = [...ofIt, ...matched, ...credits, ...cash];
  const credit = creditTakenOff(owed.mcId, { ...owed, amount: owed.whole }, paid);
  const certain = credit ? [...paid, ofCredit(credit)] : paid;
  const known = new Set(certain.map(({ id }) => id));
  const likeIt = uniqueBy(
    [...others, ...logged, ...lines, ...spentInCash(owed, copies), ...creditedBy(owed)],
    ({ id }) => id,
  );
  const likely = unexplained(
    owed,
    likeIt.filter(({ id }) => !known.has(id)),
  );

  const cancelled = recorded.filter(isCancelled).flatMap((row) => {
    const found = likely.find(({ id }) => id === row.sent.id);
    return row.isForIt || found ? { ...row, isMerelyAlike: found?.isMerelyAlike } : [];
  });
  const gone = new Set(cancelled.map(({ sent }) => sent.id));
  const all = [...certain, ...likely.filter(({ id }) => !gone.has(id))];
  const isPaid = all.some(({ standing, isMerelyAlike }) => standing === 'paid' && !isMerelyAlike);
  const hasReturned = undone.some(wasReturned) || (document && returnedFor([document.id]).length > 0);
  const earlier = document && !isPaid && !hasReturned ? [...all, ...otherwisePaid(document, ofBill)] : all;
  return { earlier: uniqueBy(earlier, ({ id }) => id), cancelled };
}

/** What was paid, or is being paid, for each of many documents. */
export function paidForDocuments(documentIds: readonly number[]): Map<number, EarlierPayment[]> {
  const rows = sql<PaymentRow & { source_invoice_id: number }>(
    'SELECT * FROM outgoing_payments WHERE source_invoice_id IN (SELECT value FROM json_each(?))',
  ).all(JSON.stringify(documentIds));
  const founded = rows.filter((row) => !isUnfounded(row));
  const ownOf = Map.groupBy(founded, ({ source_invoice_id: documentId }) => documentId);
  const matchedOf = Map.groupBy(matchedPayments(documentIds), ({ documentId }) => documentId);
  const creditsOf = Map.groupBy(creditsWith(documentIds), ({ documentId }) => documentId);
  const documents = sql<Pick<DocumentRow, 'id' | 'managed_client_id' | 'total' | 'currency' | 'vendor_name'>>(
    'SELECT id, managed_client_id, total, currency, vendor_name FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(?))',
  ).all(JSON.stringify(documentIds));
  const cashOf = paidInCash(documents);
  return new Map(
    documents.map(({ id, managed_client_id: mcId, total, currency, vendor_name: beneficiaryName }) => {
      const own = ownOf.get(id) ?? [];
      const live = own.filter((row) => isLive(row) && !isDeclined(row));
      const byHand = withoutOwn(matchedOf.get(id) ?? [], live, own.filter(isUndone)).map(ofLedger);
      const credits = (creditsOf.get(id) ?? []).map(ofCredit);
      const known = [...live.map(ofRow), ...byHand, ...credits, ...(cashOf.get(id) ?? [])];
      const paid = known.filter(({ standing }) => standing !== 'unheard');
      const credit = creditTakenOff(mcId, { amount: total ?? 0, currency: text(currency), beneficiaryName }, paid);
      return [id, credit ? [...paid, ofCredit(credit)] : paid];
    }),
  );
}

/** Whether what was paid in another currency comes to all that is left of it; null where there is no rate to say so. */
export function isPaidAbroad(total: number, currency: string, payments: readonly EarlierPayment[]): boolean | null {
  const others = payments.filter((each) => each.currency !== currency);
  const own = payments.filter((each) => !others.includes(each));
  const left = restOf(total, currency, own);
  const [first] = others;
  if (!first || left === 0) return true;
  if (!first.day || others.some((each) => each.currency !== first.currency)) return null;
  const paid = sumBy(others, ({ amount }) => amount);
  const asked = totalAsPaid({ total: left, currency, paid, paid_in: first.currency, paid_on: first.day });
  return asked === null ? null : asked <= paid;
}

/** What waits for somebody, or is on its way, is owed until its bank has taken it. So is all of it, where no rest is known. */
export function stillOwed(total: number, currency: string, payments: readonly EarlierPayment[]): number {
  const paid = payments.filter(({ standing }) => standing === 'paid');
  return isPaidAbroad(total, currency, paid) ? restOf(total, currency, paid) : total;
}
