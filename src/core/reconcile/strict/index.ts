/**
 * The strict pass. A document stays linked only to a payment of exactly its amount whose counterparty the model
 * recognises in the document's own file. Whatever is not sure is left to a person, whose own links stand.
 */
import { emit } from '#bridge/events';
import { isConfigured } from '#core/ai/credentials';
import type { Origin } from '#core/ai/results/once';
import { flushDocHost } from '#core/archive/hosting';
import { background, defer } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { downloadAllBankAttachments } from '#core/documents/bank-attachments/fetch';
import { ingestBankAttachments } from '#core/documents/bank-attachments/ingest';
import { ensureCapabilities } from '#core/documents/hosting';
import { linkInvoice, unlinkInvoice } from '#core/documents/ingest';
import { linksOf } from '#core/documents/links';
import { type DocumentRow, documentRow, updateDocument } from '#core/documents/rows';
import { scopeSql } from '#core/store/companies';
import { databaseNow, sql } from '#core/store/db';
import { runVatPass } from '#core/vat/passes';
import { mapConcurrently } from '#shared/async';
import type { CompanyTransaction } from '#shared/bank-records';
import { errorText } from '#shared/errors';
import { isOneOf } from '#shared/values';
import { CONFIDENCE_MIN, NO_API_KEY } from '../check-gate';
import { type DocumentToMatch, documentsToMatch } from '../documents';
import { type Choice, choosePayment } from './merchant';
import { Payments } from './payments';

const MAX_AI_PER_RUN = 100;
const CONCURRENCY = 4;
const NEVER_MATCHED = ['proforma', 'delivery_note', 'contract', 'statement', 'other'] as const;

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
  payments: Payments;
  counts: Counts;
}

interface Question {
  document: DocumentToMatch;
  candidates: CompanyTransaction[];
  /** The document's `standingOf` when it was asked about. */
  standing: string;
}

type Answer = Choice & Pick<Question, 'standing'> & { documentId: number };

const BANK_SKIPPED: BankCounts = { bankReceipts: 0, attachmentsDownloaded: 0, bankSessionDead: false, superseded: 0 };

const state = perRun(() => ({ running: new Set<number>(), askAgain: new Set<number>() }));

export function pendingStrictCount(mcId: number): number {
  const scope = scopeSql(mcId);
  const count = sql<number>(`SELECT count(*) FROM parsed_invoices WHERE ${scope.sql} AND strict_checked_at IS NULL`);
  return count.pluck().get(...scope.args) ?? 0;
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

function waitingDocuments(mcId: number, only: number | undefined): DocumentToMatch[] {
  const scope = scopeSql(mcId);
  const rows = sql<DocumentRow>(`
    SELECT * FROM parsed_invoices WHERE ${scope.sql} AND strict_checked_at IS NULL AND id = coalesce(?, id) ORDER BY id
  `).all(...scope.args, only ?? null);
  return documentsToMatch(rows);
}

function isLeftAlone({ id, documentType, linkedBy }: DocumentToMatch): boolean {
  // A link by hand, which may pay a bank fee too, one for a part, one beside the payment's own document, or one that a
  // payment sent from here made: a payslip names no merchant.
  const special = sql(`
    SELECT 1 FROM document_links AS link WHERE invoice_id = ? AND status = 'active'
      AND (created_by = 'manual' OR allocated_amount IS NOT NULL OR role IN ('payment_proof', 'other') OR EXISTS (
        SELECT 1 FROM outgoing_payments WHERE source_invoice_id = link.invoice_id AND status IN ('executed', 'posted')
      ))
  `);
  return isOneOf(documentType, NEVER_MATCHED) || linkedBy === 'dismissed' || special.get(id) !== undefined;
}

/** Changes when somebody links, unlinks or dismisses the document. */
function standingOf(documentId: number): string {
  const links = linksOf(documentId).filter((link) => link.status === 'active');
  return [documentRow(documentId)?.linked_by, ...links.map((link) => link.id)].join();
}

function markChecked({ counts }: Run, documentId: number): void {
  updateDocument(documentId, { strict_checked_at: databaseNow() });
  counts.checked++;
}

/** On the Mac of someone who may not see transactions, or before they have arrived, a link cannot be judged. */
function hasUnseenPayment(documentId: number): boolean {
  const unseen = sql(`
    SELECT 1 FROM document_links WHERE invoice_id = ? AND status = 'active'
      AND (managed_client_id, transfer_id) NOT IN (SELECT managed_client_id, transfer_id FROM bank_transactions)
  `);
  return unseen.get(documentId) !== undefined;
}

function dropLinks({ payments, counts }: Run, documentId: number): void {
  if (!documentRow(documentId)?.linked_transfer_id || hasUnseenPayment(documentId)) return;
  unlinkInvoice(documentId);
  payments.release(documentId);
  counts.unlinked++;
}

/** Settles the documents that need no model, and answers those that do. */
function triage(run: Run, documents: DocumentToMatch[]): Question[] {
  const questions: Question[] = [];
  for (const document of documents) {
    if (questions.length === MAX_AI_PER_RUN) break;
    const candidates = isLeftAlone(document) ? null : run.payments.exactCandidates(document);
    if (candidates?.length) {
      questions.push({ document, candidates, standing: standingOf(document.id) });
      continue;
    }
    if (candidates) dropLinks(run, document.id);
    markChecked(run, document.id);
  }
  return questions;
}

/** The surest answer first, which is the order in which they claim their payments. */
async function askModel(run: Run, questions: Question[], { only, origin }: StrictOptions): Promise<Answer[]> {
  const { mcId } = run;
  const force = state().askAgain.delete(mcId) || only !== undefined;
  let waiting = false;
  const answers = await mapConcurrently(questions, CONCURRENCY, async (question): Promise<Answer[]> => {
    const { document, candidates, standing } = question;
    const choice = waiting ? 'waiting' : await choosePayment(document, candidates, { mcId, origin, force });
    if (typeof choice === 'object') return [{ ...choice, standing, documentId: document.id }];
    if (choice === 'waiting') waiting = true;
    // A model that kept failing has said nothing against the document's links. The mark lets the pass come to an end.
    else markChecked(run, document.id);
    return [];
  });
  return answers.flat().sort((one, other) => other.confidence - one.confidence);
}

function applyAnswer(run: Run, { documentId, standing, txn, confidence }: Answer): void {
  markChecked(run, documentId);
  // The model takes minutes, and what people have decided meanwhile stands.
  if (standingOf(documentId) !== standing) return;
  const isSure = txn !== null && confidence >= CONFIDENCE_MIN && run.payments.isFreeFor(documentId, txn);
  if (isSure && linkInvoice(documentId, String(txn.id), 'auto', txn.bankMc).ok) {
    run.payments.moveClaim(documentId, txn);
    run.counts.linked++;
  } else {
    dropLinks(run, documentId);
  }
}

async function reconcile(mcId: number, options: StrictOptions): Promise<StrictResult> {
  const bank = options.only === undefined ? await bringBankDocuments(mcId) : BANK_SKIPPED;
  const counts = { checked: 0, linked: 0, unlinked: 0 };
  const run = { mcId, payments: new Payments(mcId), counts };
  const questions = triage(run, waitingDocuments(mcId, options.only));
  report(mcId, 20, `Reading ${questions.length} receipt(s) with AI…`);
  for (const answer of await askModel(run, questions, options)) applyAnswer(run, answer);

  emit('reconcileChanged', mcId);
  defer('[reconcile] VAT pass', () => runVatPass(mcId));
  const remaining = pendingStrictCount(mcId);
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
    return { ok: false, error: errorText(error) };
  } finally {
    running.delete(mcId);
  }
}
