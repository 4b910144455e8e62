/**
 * The strict pass. A document stays linked only to a payment of exactly its amount whose counterparty the model
 * recognises in the document's own file. Whatever is not sure is left to a person, whose own links stand.
 */
import { emit } from '#bridge/events';
import { isConfigured } from '#core/ai/credentials';
import { aiFailureWords, ClaudeError } from '#core/ai/errors';
import type { Origin } from '#core/ai/results/once';
import { flushDocHost } from '#core/archive/hosting';
import { background, defer } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { listInSteps, promptly, type Steps } from '#core/base/steps';
import { downloadAllBankAttachments } from '#core/documents/bank-attachments/fetch';
import { ingestBankAttachments } from '#core/documents/bank-attachments/ingest';
import { ensureCapabilities } from '#core/documents/hosting';
import { linkInvoice } from '#core/documents/ingest';
import { linksOf, unlinkDocument } from '#core/documents/links';
import { documentRow, updateDocument } from '#core/documents/rows';
import { eachStoredCompany, getStoredOne } from '#core/ledger/transaction-lists';
import { billsOfDocuments } from '#core/payments/bills/filing/papers';
import { billsPaidOutside } from '#core/payments/bills/told';
import { scopeSql } from '#core/store/companies';
import { databaseNow, fromSnapshot, sql } from '#core/store/db';
import { runVatPass } from '#core/vat/passes';
import { mapConcurrently } from '#shared/async';
import type { BankTransaction, CompanyTransaction } from '#shared/bank-records';
import { chunk } from '#shared/collections';
import { NEVER_PAID } from '#shared/document-kinds';
import { errorText } from '#shared/errors';
import { txnKey } from '#shared/txn-key';
import { isOneOf } from '#shared/values';
import { autoReconcile } from '../auto';
import { isAbroad, nameScore } from '../candidates';
import { CONFIDENCE_MIN, NO_API_KEY } from '../check-gate';
import { type DocumentToMatch, documentsToMatch } from '../documents';
import { hasKnownLink, makeWay, NEAR_LINKS } from '../near-links';
import { LEAST_PAID_SHARE, tellsPayee } from '../near-sums';
import { NAME_GOOD } from '../receipt-match';
import { isPossibleDay } from '../timing';
import { type Choice, choosePayment } from './merchant';
import { Payments } from './payments';

const MAX_AI_PER_RUN = 100;
const CONCURRENCY = 4;
const DOCUMENTS_AT_ONCE = 20;
const TRANSACTIONS_AT_ONCE = 500;
/** The largest part of a document's total that its payment may come to, with a tip or a fee. */
const MOST_PAID_SHARE = 1.25;
const NEVER_MATCHED = ['proforma', ...NEVER_PAID] as const;

export interface StrictOptions {
  /** One document's id: the bank is left alone, and the model is asked even if it has answered before. */
  only?: number;
  origin?: Origin;
}

interface BankCounts {
  bankReceipts: number;
  attachmentsDownloaded: number;
  bankSessionDead: boolean;
  /** Transactions about which the bank could not be asked this time. */
  bankUnasked?: number;
  superseded: number;
}

interface Counts {
  checked: number;
  linked: number;
  unlinked: number;
}

export type StrictResult = ({ ok: true; remaining: number } & Counts & BankCounts) | { ok: false; error: string };

interface Run {
  mcId: number;
  /**
   * When the run read the ledger. The model takes minutes, and what the bank has shown in that time still has to be compared with
   * the documents.
   */
  readAt: string;
  payments: Payments;
  counts: Counts;
}

interface Question {
  document: DocumentToMatch;
  candidates: CompanyTransaction[];
  /** The document's `standingOf` when it was asked about. */
  standing: string;
}

type Answer = Choice & Question;

const BANK_SKIPPED: BankCounts = { bankReceipts: 0, attachmentsDownloaded: 0, bankSessionDead: false, superseded: 0 };

const state = perRun(() => ({ running: new Set<number>(), askAgain: new Set<number>() }));

/** A document that found no payment, or only a near one, waits again once the bank has shown one of its amount. */
function waitingSql(mcId: number): { with: string; where: string; args: unknown[] } {
  const scope = scopeSql(mcId);
  const cents = (amount: string) => `CAST(round(abs(${amount}) * 100) AS INTEGER)`;
  return {
    with: `WITH shown AS MATERIALIZED (
      SELECT ${cents('amount')} AS cents, max(first_seen_at) AS at FROM bank_transactions WHERE ${scope.sql} GROUP BY 1
    )`,
    where: `${scope.sql} AND (strict_checked_at IS NULL OR (
      (linked_transfer_id IS NULL OR id IN (SELECT invoice_id FROM (${NEAR_LINKS}))) AND linked_by IS NOT 'dismissed'
      AND strict_checked_at < (SELECT at FROM shown WHERE shown.cents = ${cents('parsed_invoices.total')})
    ))`,
    args: [...scope.args, ...scope.args],
  };
}

export function pendingStrictCount(mcId: number): number {
  const due = waitingSql(mcId);
  const count = sql<number>(`${due.with} SELECT count(*) FROM parsed_invoices WHERE ${due.where}`);
  return count.pluck().get(...due.args) ?? 0;
}

export function resetStrict(mcId: number): { ok: true } {
  const scope = scopeSql(mcId);
  sql(`UPDATE parsed_invoices SET strict_checked_at = NULL WHERE ${scope.sql}`).run(...scope.args);
  state().askAgain.add(mcId);
  return { ok: true };
}

function report(managedClientId: number, pct: number, message: string, phase: 'matching' | 'done' = 'matching'): void {
  emit('reconcileStrictProgress', { managedClientId, phase, pct, message });
}

async function bringBankDocuments(mcId: number): Promise<BankCounts> {
  report(mcId, 2, 'Fetching bank-attached documents…');
  const download = await downloadAllBankAttachments(mcId, (probed, total, downloaded) => {
    const pct = 2 + Math.round((probed / Math.max(total, 1)) * 8);
    report(mcId, pct, `Bank documents: ${probed}/${total} checked, ${downloaded} downloaded`);
  });
  if (download.sessionDead) {
    report(mcId, 10, 'Bank session not live — skipping attachment fetch (reconnect to pull them).');
  }
  report(mcId, 12, 'Ingesting bank-attached receipts…');
  const { ingested, superseded } = ingestBankAttachments(mcId);
  ensureCapabilities(mcId);
  background('[docHost] flush', flushDocHost);
  return {
    bankReceipts: ingested,
    attachmentsDownloaded: download.downloaded,
    bankSessionDead: download.sessionDead,
    bankUnasked: download.remaining,
    superseded,
  };
}

function* waitingDocuments(mcId: number, only: number | undefined): Generator<DocumentToMatch[]> {
  const due = waitingSql(mcId);
  const ids = sql<number>(`
    ${due.with} SELECT id FROM parsed_invoices WHERE ${due.where} AND id = coalesce(?, id) ORDER BY id
  `).pluck();
  for (const some of chunk(ids.all(...due.args, only ?? null), DOCUMENTS_AT_ONCE)) {
    yield documentsToMatch(some.flatMap((id) => documentRow(id) ?? []));
  }
}

/** The documents whose bills somebody has marked as paid. The day of that tells more of their payments than the model can read. */
function markedDocuments(mcId: number): ReadonlySet<number> {
  const marked = new Set(billsPaidOutside(mcId).map(({ bill }) => bill));
  return new Set([...billsOfDocuments(mcId)].flatMap(([id, bill]) => (marked.has(bill) ? id : [])));
}

function isLeftAlone(document: DocumentToMatch, marked: ReadonlySet<number>): boolean {
  const { id, documentType, linkedBy, linkedTransferId } = document;
  const isMatched = linkedTransferId !== null && marked.has(id);
  return isOneOf(documentType, NEVER_MATCHED) || linkedBy === 'dismissed' || isMatched || hasKnownLink(id);
}

/** Changes when somebody links, unlinks or dismisses the document. */
function standingOf(documentId: number): string {
  const links = linksOf(documentId).filter((link) => link.status === 'active');
  return [documentRow(documentId)?.linked_by, ...links.map((link) => link.id)].join();
}

function markChecked({ counts, readAt }: Run, documentId: number): void {
  updateDocument(documentId, { strict_checked_at: readAt });
  counts.checked++;
}

/** Whether the payment went to the document's payee, and a tip, a fee or another currency can explain why its amount differs. */
function isExplained(document: DocumentToMatch, txn: BankTransaction): boolean {
  const isToPayee = nameScore(document.vendor.name, txn) >= NAME_GOOD || tellsPayee(document, txn);
  if (!isToPayee || !isPossibleDay(document, txn)) return false;
  const share = Math.abs(txn.amount) / Math.abs(document.total ?? 0);
  return isAbroad(document, txn) || (share >= LEAST_PAID_SHARE && share <= MOST_PAID_SHARE);
}

/**
 * Removes the links that the model has turned down, and those that nothing speaks for. A link whose transaction isn't on this Mac
 * can't be judged and stays: the transaction may not have arrived yet, or the person may not be allowed to see it.
 */
function dropLinks({ payments, counts }: Run, document: DocumentToMatch, judged: readonly CompanyTransaction[]): void {
  const asked = new Set(judged.map((txn) => txnKey(txn.bankMc, txn.id)));
  const dropped = linksOf(document.id).filter((link) => {
    const txn = link.status === 'active' ? getStoredOne(link.managed_client_id, link.transfer_id) : null;
    const wasAsked = asked.has(txnKey(link.managed_client_id, link.transfer_id));
    return txn && ((wasAsked && !tellsPayee(document, txn)) || !isExplained(document, txn));
  });
  if (dropped.length === 0) return;
  for (const link of dropped) unlinkDocument(link.id, 'auto');
  payments.release(document.id);
  counts.unlinked++;
}

/** Settles the documents that need no model, and answers those that do. */
function* triage(run: Run, only: number | undefined): Steps<Question[]> {
  const questions: Question[] = [];
  const marked = markedDocuments(run.mcId);
  for (const documents of waitingDocuments(run.mcId, only)) {
    for (const document of documents) {
      if (questions.length === MAX_AI_PER_RUN) return questions;
      const candidates = isLeftAlone(document, marked) ? null : run.payments.exactCandidates(document);
      if (candidates?.length) {
        questions.push({ document, candidates, standing: standingOf(document.id) });
        continue;
      }
      if (candidates) dropLinks(run, document, []);
      markChecked(run, document.id);
    }
    yield;
  }
  return questions;
}

/** The model's answers, the surest first, and of equally sure ones the nearest in time. In this order they claim their payments. */
async function askModel(run: Run, questions: Question[], { only, origin }: StrictOptions): Promise<Answer[]> {
  const { mcId, payments } = run;
  const force = state().askAgain.has(mcId) || only !== undefined;
  let waiting = false;
  const answers = await mapConcurrently(questions, CONCURRENCY, async (question): Promise<Answer[]> => {
    const { document, candidates } = question;
    const choice = waiting ? 'waiting' : await choosePayment(document, candidates, { mcId, origin, force });
    if (typeof choice === 'object') return [{ ...choice, ...question }];
    if (choice === 'waiting') waiting = true;
    // If the model kept failing, that says nothing against the document's links. The document is marked as checked all the same, so
    // that the pass comes to an end.
    else markChecked(run, document.id);
    return [];
  });
  const distanceOf = ({ document, candidates, txn }: Answer) => {
    const nearest = txn && payments.nearestLike(document, txn, candidates);
    return nearest ? payments.distance(document, nearest) : Number.MAX_VALUE;
  };
  return answers
    .flat()
    .map((answer) => ({ answer, distance: distanceOf(answer) }))
    .sort((one, other) => other.answer.confidence - one.answer.confidence || one.distance - other.distance)
    .map(({ answer }) => answer);
}

/** Links the document to that payment, and takes it off all others that a pass had chosen. Answers whether it could be linked. */
function moveTo({ id: documentId }: DocumentToMatch, { bankMc, id }: CompanyTransaction): boolean {
  const transferId = String(id);
  makeWay(bankMc, transferId);
  if (!linkInvoice(documentId, transferId, 'auto', bankMc).ok) return false;
  for (const link of linksOf(documentId)) {
    const isChosen = link.managed_client_id === bankMc && link.transfer_id === transferId;
    if (isChosen || link.status !== 'active' || !getStoredOne(link.managed_client_id, link.transfer_id)) continue;
    unlinkDocument(link.id, 'auto');
  }
  return true;
}

function applyAnswer(run: Run, { document, candidates, standing, txn: chosen, confidence }: Answer): void {
  markChecked(run, document.id);
  // The model takes minutes. If people have decided about the document in that time, their word stands.
  if (standingOf(document.id) !== standing) return;
  const txn = chosen && confidence >= CONFIDENCE_MIN ? run.payments.nearestLike(document, chosen, candidates) : null;
  if (txn && moveTo(document, txn)) {
    run.payments.moveClaim(document.id, txn);
    run.counts.linked++;
  } else {
    dropLinks(run, document, candidates);
  }
}

async function reconcile(mcId: number, options: StrictOptions): Promise<StrictResult> {
  const bank = options.only === undefined ? await bringBankDocuments(mcId) : BANK_SKIPPED;
  const counts = { checked: 0, linked: 0, unlinked: 0 };
  const readAt = databaseNow();
  const transactions = await promptly(fromSnapshot(listInSteps(eachStoredCompany(mcId), TRANSACTIONS_AT_ONCE)));
  const run = { mcId, readAt, payments: new Payments(mcId, transactions), counts };
  const questions = await promptly(triage(run, options.only));
  report(mcId, 20, `Reading ${questions.length} receipt(s) with AI…`);
  for (const answer of await askModel(run, questions, options)) applyAnswer(run, answer);
  // Documents with which no payment agrees exactly come last, once all others have theirs.
  const isEnd = options.only === undefined && pendingStrictCount(mcId) === 0;
  if (isEnd) counts.linked += (await autoReconcile(mcId)).linked;

  emit('reconcileChanged', mcId);
  defer('[reconcile] VAT pass', () => runVatPass(mcId));
  const remaining = pendingStrictCount(mcId);
  if (remaining === 0) state().askAgain.delete(mcId);
  const summary = `Linked ${counts.linked}, unlinked ${counts.unlinked} · ${remaining} remaining`;
  report(mcId, 100, summary, remaining === 0 ? 'done' : 'matching');
  return { ok: true, ...counts, remaining, ...bank };
}

export async function runStrictReconcile(mcId: number, options: StrictOptions = {}): Promise<StrictResult> {
  const { running } = state();
  if (running.has(mcId)) return { ok: false, error: 'A strict reconcile is already running.' };
  if (!isConfigured(mcId)) return { ok: false, error: NO_API_KEY };
  running.add(mcId);
  try {
    return await reconcile(mcId, options);
  } catch (error) {
    const words = error instanceof ClaudeError ? aiFailureWords(error.status, error.message) : errorText(error);
    report(mcId, 100, words, 'done');
    return { ok: false, error: words };
  } finally {
    running.delete(mcId);
  }
}
