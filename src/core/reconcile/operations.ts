/*
 * Answers the calls that come over the bridge about notes, network events, matching documents to
 * payments and the chain check. An entry of the table at the end turns its loosely typed arguments
 * into ids, texts and numbers and hands them to a function here or in a neighbouring module. The
 * entries that write notes or start a run pass a check of the role 'docs.add' first, because that
 * check is evaluated as an argument of the call. Document and chain checks work bank by bank, so
 * helpers here spread a company over its banks and add up the results.
 */
import type { Operations, Sender } from '#bridge/operations';
import { host } from '#core/base/host';
import { promptly } from '#core/base/steps';
import { totalAsPaid } from '#core/documents/as-paid';
import { standingDocument } from '#core/documents/consolidate/identity';
import { rowToStored } from '#core/documents/ingest/stored';
import { changeableLink, isPayClosed, linkableDocument, shownDocument } from '#core/documents/rights';
import { documentRow } from '#core/documents/rows';
import { assertRole, mayStillRead } from '#core/identity/access';
import { scopeIds } from '#core/store/companies';
import { getOrThrow } from '#core/store/managed-clients';
import type { StoredTransaction } from '#shared/bank-records';
import { sumBy } from '#shared/collections';
import { idOf, integerOrNull, isRecord, record, text } from '#shared/values';
import { autoReconcile } from './auto';
import { composite, findCandidates, isAbroad, type MatchCandidate, type MatchDocument, scoreDate } from './candidates';
import { type DocCheckResult, runDocCheckAlone } from './document-check';
import { documentsToMatch } from './documents';
import { type EventsToMark, markEventsRead, noteCounts } from './events';
import { type EventQuery, listEvents } from './events/list';
import type { NetworkEvent } from './events/record';
import { addNote, deleteNote, editNote, listNotes } from './notes';
import {
  type ChainResult,
  chainQueue,
  emptyChainResult,
  pendingChainCheckCount,
  resolveChainItem,
  runChainCheck,
} from './proforma-chain';
import { reconcileQueue, reconcileResolve } from './queue';
import { pendingStrictCount, resetStrict, runStrictReconcile } from './strict';

/**
 * Applies to the merged list of ordinary and exchanged candidates after sorting, so the two kinds
 * compete for the same five places.
 */
const MOST_CANDIDATES = 5;
/** The date score of a payment that was made within two months of the document. */
const NEAR_DATE = 0.3;
/** Names that share two words of three score more. */
const SAME_NAME = 0.45;

/**
 * The figures that add up over several banks. A count that is left out here stays at 0 in the
 * company's sum.
 */
const CHAIN_COUNTS = ['checked', 'superseded', 'verified', 'flagged', 'remaining'] as const;

/** The managed client, once it is certain that the person may write notes there. */
function forNoteWriter(id: number): number {
  // The record is looked up before the role, and its own id is what the callers go on with.
  const mcId = getOrThrow(idOf(id)).id;
  assertRole(mcId, 'docs.add');
  return mcId;
}

/** The managed client, once it is certain that the person may have its documents checked and linked. */
function forDocumentKeeper(id: number): number {
  const mcId = idOf(id);
  assertRole(mcId, 'docs.add');
  return mcId;
}

function eventQuery(options: unknown): EventQuery {
  // The options may be left out, and destructuring `undefined` would throw, so they pass through
  // `record` first.
  const { transferId, unreadOnly, limit } = record(options);
  return { transferId: text(transferId), unreadOnly: Boolean(unreadOnly), limit: integerOrNull(limit) };
}

/** Whoever may not read a note or a payslip is told that there was one, and nothing that it says. */
function eventsFor(mcId: number, query: EventQuery): NetworkEvent[] {
  const seesNotes = mayStillRead(mcId, 'txn.read') || mayStillRead(mcId, 'docs.add');
  const isClosed = isPayClosed(mcId);
  // Events about notes depend on the right to notes alone. The others depend on the type and
  // number of the document in their payload, which may be absent.
  const isShown = ({ kind, payload }: NetworkEvent) =>
    kind.startsWith('note.') ? seesNotes : !isClosed({ type: payload?.document_type, number: payload?.doc_number });
  // A hidden event keeps its place in the list and loses only its payload, on a copy.
  return listEvents(mcId, query).map((event) => (isShown(event) ? event : { ...event, payload: null }));
}

/**
 * Accepts three forms: the word 'all', a list of event ids, or an object that names one transfer.
 */
function eventsToMark(which: unknown): EventsToMark {
  if (which === 'all') return which;
  return Array.isArray(which) ? which.map(idOf) : { transferId: text(record(which).transferId) };
}

/** The payments in another currency that make the document's sum at the rate of their day or, without a rate, have its name. */
function exchangedFor(document: MatchDocument, transactions: StoredTransaction[]): MatchCandidate<StoredTransaction>[] {
  // A document without a sum drops out here, so a null from `totalAsPaid` further down speaks of
  // the rate and not of the document.
  if (document.total === null) return [];
  const near = transactions.filter((txn) => isAbroad(document, txn) && scoreDate(document, txn) >= NEAR_DATE);
  return near.flatMap((txn) => {
    const paid = Math.abs(txn.amount);
    const sum = { total: document.total, currency: document.currency, paid, paid_in: txn.currency, paid_on: txn.date };
    // For a document of 100 EUR and a payment of -108 USD, `paid` is 108. If the answer is 108
    // too, the payment goes on. An answer of 112 drops it, and null leaves the decision to the
    // name.
    const total = totalAsPaid(sum);
    if (total !== null && total !== paid) return [];
    // The ordinary scoring is reused on a copy of the document that is put into the payment's
    // currency, with this payment as the only choice.
    const [found] = findCandidates({ ...document, total, currency: txn.currency }, [txn]);
    if (!found || (total === null && found.reasons.counterparty < SAME_NAME)) return [];
    // The copy above shares the payment's currency, but the real document does not. The reason is
    // therefore set to 0 and the score computed anew, or the two would contradict each other.
    const reasons = { ...found.reasons, currency: 0 };
    return { ...found, reasons, score: composite(reasons) };
  });
}

/** The payments that a person can choose from. As they decide, the figures that only a colleague's entry tells are used as well. */
function candidatesAmong(invoiceId: number, given: StoredTransaction[]): MatchCandidate<StoredTransaction>[] {
  const row = documentRow(invoiceId);
  // The list comes over the bridge, where its declared type guarantees nothing. Anything but an
  // array gives no candidates, and entries that are not objects are dropped.
  if (!row || !Array.isArray(given)) return [];
  const transactions = given.filter(isRecord);
  return documentsToMatch([row]).flatMap((asRead) => {
    // The stored values are spread last, so they win over those that `documentsToMatch` gives for
    // the same fields.
    const document = { ...asRead, ...rowToStored(row) };
    return [...findCandidates(document, transactions), ...exchangedFor(document, transactions)]
      .sort((one, other) => other.score - one.score)
      .slice(0, MOST_CANDIDATES);
  });
}

/** Checks the company's banks in turn, up to the first that fails. */
async function verifyCompanyChains(mcId: number): Promise<ChainResult> {
  const sums = emptyChainResult();
  for (const bankId of scopeIds(mcId)) {
    const result = await runChainCheck(bankId);
    // Added before `ok` is looked at, so a failing bank still counts. If the first bank checked 40
    // with 5 remaining and the second refuses with 7 pending, the answer is 40 checked and 12
    // remaining. Banks after the failure are not in the sum.
    for (const count of CHAIN_COUNTS) sums[count] += result[count];
    if (!result.ok) return { ...sums, ok: false, error: result.error };
  }
  return sums;
}

/** Checks the documents of the company's banks in turn, up to the first run that fails. */
async function checkCompanyDocuments(mcId: number): Promise<DocCheckResult> {
  const sums = { checked: 0, remaining: 0 };
  for (const bankId of scopeIds(mcId)) {
    const { ok, checked, remaining, error } = await runDocCheckAlone(bankId);
    sums.checked += checked;
    sums.remaining += remaining;
    if (!ok) return { ...sums, ok, error };
  }
  return { ...sums, ok: true };
}

function companyChainQueue(mcId: number) {
  const bankIds = scopeIds(mcId);
  // `flatMap` also passes the index and the array, so `chainQueue` must not get a second parameter
  // without a wrapper here.
  return { pending: sumBy(bankIds, pendingChainCheckCount), flagged: bankIds.flatMap(chainQueue) };
}

function openExternal(address: string): Promise<void> {
  if (!/^(https:\/\/|mailto:)/i.test(address)) throw new Error('only https and mailto links open externally');
  return host().shell.openExternal(address);
}

export const reconcileOperations = {
  notesList: (_sender: Sender, id: number, transferId: string) => listNotes(idOf(id), text(transferId)),
  notesAdd: (_sender: Sender, id: number, transferId: string, body: string) =>
    addNote(forNoteWriter(id), text(transferId), text(body)),
  notesEdit: (_sender: Sender, id: number, noteId: string, body: string) =>
    editNote(forNoteWriter(id), text(noteId), text(body)),
  notesDelete: (_sender: Sender, id: number, noteId: string) => deleteNote(forNoteWriter(id), text(noteId)),
  notesCounts: (_sender: Sender, id: number) => noteCounts(idOf(id)),

  networkEvents: (_sender: Sender, id: number, options?: EventQuery) => eventsFor(idOf(id), eventQuery(options)),
  networkEventsMarkRead: (_sender: Sender, id: number, which: EventsToMark) =>
    markEventsRead(idOf(id), eventsToMark(which)),

  invoiceFindCandidates: (_sender: Sender, invoiceId: number, transactions: StoredTransaction[]) =>
    candidatesAmong(standingDocument(idOf(invoiceId)), transactions),
  docCheckRun: (_sender: Sender, id: number) => checkCompanyDocuments(forDocumentKeeper(id)),
  reconcileAuto: (_sender: Sender, id: number) => autoReconcile(forDocumentKeeper(id)),
  reconcileQueue: async (_sender: Sender, id: number, most?: number) => {
    // A null must become `undefined` here, as only that sets off the default of `Infinity`. With
    // null, `queue.length >= wanted` would hold at once and the queue would come out empty.
    const queue = await promptly(reconcileQueue(idOf(id), integerOrNull(most) ?? undefined));
    // Filtered after the queue was cut to `most`, so fewer items than asked for can come back.
    return queue.filter(({ invoice }) => shownDocument(invoice.id));
  },
  reconcileResolve: (_sender: Sender, invoiceId: number, transferId: string | null, txnMc?: number | null) =>
    reconcileResolve(linkableDocument(invoiceId), text(transferId), typeof txnMc === 'number' ? txnMc : undefined),
  reconcileStrictStatus: (_sender: Sender, id: number) => ({ pending: pendingStrictCount(idOf(id)) }),
  reconcileStrictRun: (_sender: Sender, id: number) => runStrictReconcile(forDocumentKeeper(id)),
  reconcileStrictReset: (_sender: Sender, id: number) => resetStrict(forDocumentKeeper(id)),

  chainVerifyRun: (_sender: Sender, id: number) => verifyCompanyChains(forDocumentKeeper(id)),
  chainQueue: (_sender: Sender, id: number) => companyChainQueue(idOf(id)),
  chainResolve: (_sender: Sender, linkId: number, action: string) =>
    resolveChainItem(changeableLink(linkId), text(action)),

  openExternal: (_sender: Sender, address: string) => openExternal(text(address)),
} satisfies Operations;
