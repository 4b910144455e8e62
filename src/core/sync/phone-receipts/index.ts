/** Works the receipt queue: stores each receipt as a document and links it to its payment, now or when that arrives. */
import { emit } from '#bridge/events';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { scheduleDocHostFlush } from '#core/archive/hosting';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { eachInSteps, inTurns, type Steps } from '#core/base/steps';
import { scheduleConsolidate } from '#core/documents/consolidate';
import { linkDocument } from '#core/documents/links';
import { otherPrimaryOn } from '#core/documents/links/lists';
import { documentRow, updateDocument } from '#core/documents/rows';
import { getStoredOne } from '#core/ledger/transaction-lists';
import { AMOUNT_EPS, DATE_WINDOW_DAYS, dayGap, matchSpecFor, planReceiptLink } from '#core/reconcile/receipt-match';
import { normalizeReceiptPayload, type PhoneReceipt } from '#core/reconcile/receipt-match/payload';
import { scopeSql } from '#core/store/companies';
import { localTransfer, networkTransferId } from '#core/store/companies/connections';
import { databaseNow, fromSnapshot, sql } from '#core/store/db';
import { addDays } from '#shared/days';
import { parseTxnKey, txnKey } from '#shared/txn-key';
import { parseJson, record } from '#shared/values';
import { filedOnServer, handOverQueued, takeAsReceipt } from '../consumers/filed-receipts';
import {
  dueReceipts,
  type FinalState,
  markFinal,
  markMatch,
  markRetry,
  type ReceiptMatchColumns,
  type ReceiptRow,
  receiptsAwaitingPayment,
} from './queue';
import { storeReceipt } from './store';

/**
 * What one pass did. Each due receipt that is not handed over adds to one of the first four
 * figures; `relinked` counts older ones that found their payment.
 */
export interface ReceiptPass {
  imported: number;
  duplicates: number;
  retrying: number;
  failed: number;
  relinked: number;
}

/**
 * Maps a final state to its figure in ReceiptPass, so a status of "duplicate" raises `duplicates`.
 */
const COUNTED_AS = { imported: 'imported', duplicate: 'duplicates', failed: 'failed' } as const;

const ROWS_PER_STEP = 1000;

/**
 * `inFlight` keeps passes for one client from overlapping. `rematchedAt` holds, despite its name,
 * the stamp of figures and ledger that was last matched against, not a time.
 */
const state = perRun(() => ({ inFlight: new Set<number>(), rematchedAt: new Map<number, string>() }));

/** Changes whenever a transaction of the company is added, removed or updated. */
function* ledgerStamp(mcId: number): Steps<string> {
  const scope = scopeSql(mcId);
  const stamps = sql<string | null>(`SELECT updated_at FROM bank_transactions WHERE ${scope.sql}`).pluck();
  // A removal shows in the count and an edit in the newest stamp, so both are needed.
  let [count, latest] = [0, ''];
  yield* eachInSteps(stamps.iterate(...scope.args), ROWS_PER_STEP, (updatedAt) => {
    count += 1;
    // Compared as text, which relies on stamps that sort in order of time. A row without one still
    // counts.
    if (updatedAt && updatedAt > latest) latest = updatedAt;
  });
  return `${count}|${latest}`;
}

/** The stored transactions that may be the receipt's: of its amount, around its day. */
function paymentsLike(mcId: number, receipt: PhoneReceipt) {
  const { amount, date } = matchSpecFor(receipt);
  // A receipt with no amount, an amount of 0, or a day that does not come out as 0 days from
  // itself has no candidates.
  if (!amount || !date || dayGap(date, date) !== 0) return [];
  // The sign is ignored: a payment of -250 is a candidate for a receipt of 250.
  const scope = scopeSql(mcId);
  // A little wider than the match, which looks closer.
  return sql<{ bankMc: number; transferId: string }>(`
    SELECT managed_client_id AS bankMc, transfer_id AS transferId FROM bank_transactions
    WHERE ${scope.sql} AND date BETWEEN ? AND ? AND abs(abs(amount) - ?) < ?
  `)
    .all(
      ...scope.args,
      addDays(date, -DATE_WINDOW_DAYS),
      addDays(date, DATE_WINDOW_DAYS + 1),
      Math.abs(amount),
      2 * AMOUNT_EPS,
    )
    .flatMap(({ bankMc, transferId }) => {
      // The bank's id is kept on each transaction, because the key that identifies it is built
      // from both.
      const txn = getStoredOne(bankMc, transferId);
      return txn ? [{ ...txn, bankMc }] : [];
    });
}

function isDocumented(mcId: number, transferId: string): boolean {
  const query = `SELECT 1 FROM document_links
    WHERE managed_client_id = ? AND transfer_id = ? AND status = 'active' AND role IN ('invoice', 'receipt')`;
  // Only an active invoice or receipt counts; a link in another role leaves the payment open.
  return sql(query).get(mcId, transferId) !== undefined;
}

function review(code: ReceiptRow['match_code'], reason: string): ReceiptMatchColumns {
  return { match_status: 'review', match_code: code, transfer_id: null, reason };
}

function matchAndLink(mcId: number, invoiceId: number, receipt: PhoneReceipt): ReceiptMatchColumns {
  // The phone's hint is translated to this Mac's own bank and transfer, and is null when there is
  // none to be found.
  const hinted = receipt.transferHint ? localTransfer(mcId, receipt.transferHint) : null;
  // Given the same form as `keyOf` below, so that the plan can compare the hint with the
  // candidates.
  const transferHint = hinted && txnKey(hinted.mcId, hinted.transferId);
  const txns = paymentsLike(mcId, receipt);
  const keyOf = (txn: (typeof txns)[number]) => txnKey(txn.bankMc, txn.id);
  const documented = new Set(txns.filter((txn) => isDocumented(txn.bankMc, String(txn.id))).map(keyOf));
  const plan = planReceiptLink({ ...receipt, transferHint }, txns, documented, keyOf);
  // The plan was made with keys, so its `transferId` is a key too and must be split back into bank
  // and transfer.
  const target = plan.action === 'link' && plan.transferId ? parseTxnKey(plan.transferId) : null;
  // Everything short of a link ends here, "no-match" included, with the plan's own code and
  // reason.
  if (!target || !plan.role) return review(plan.code, plan.reason);

  // This receipt's own document is left out of the question, so only somebody else's primary
  // document stands in the way.
  if (otherPrimaryOn(target.mcId, target.transferId, invoiceId) !== null) {
    return review('already-documented', 'the matching transaction gained a document meanwhile');
  }
  const link = linkDocument(invoiceId, target.transferId, { role: plan.role, by: 'auto', txnMc: target.mcId });
  if (!link.ok) return review('conflict', link.error ?? 'the transaction already holds a primary document');
  if (plan.strict) updateDocument(invoiceId, { strict_checked_at: databaseNow() });
  // The row keeps the network's id for the transfer, not the local one used for linking.
  const transferId = networkTransferId(target.mcId, target.transferId);
  return { match_status: 'linked', match_code: 'ready', transfer_id: transferId, reason: plan.reason };
}

function receiptOf(row: ReceiptRow): PhoneReceipt | { error: string } {
  return normalizeReceiptPayload(parseJson(row.payload), { seq: row.event_seq, transferId: row.transfer_hint });
}

async function processOne(row: ReceiptRow): Promise<FinalState> {
  const receipt = receiptOf(row);
  // A payload that cannot be read is final at once. Only errors that are thrown lead to another
  // try.
  if ('error' in receipt) return { status: 'failed', last_error: receipt.error };
  const stored = await storeReceipt(row, receipt);
  // A number is the id of the newly stored document; anything else is already the final state.
  if (typeof stored !== 'number') {
    if (stored.invoice_id) takeAsReceipt(stored.invoice_id, receipt, record(parseJson(row.payload)));
    return stored;
  }
  scheduleDocHostFlush();
  // The receipt is imported whether or not it found a payment; the match columns carry that answer
  // separately.
  return { status: 'imported', invoice_id: stored, ...matchAndLink(row.managed_client_id, stored, receipt) };
}

/** The receipt with what a person has corrected of it or, where the phone could not tell the sum, with what the reader found. */
function asCorrected(receipt: PhoneReceipt, invoiceId: number): PhoneReceipt {
  const document = documentRow(invoiceId);
  const hasSum = receipt.total !== null && receipt.currency !== null;
  const isTyped = document?.reader_version === TYPED_VERSION;
  // The phone's figures stand when it gave both total and currency and nobody typed over them.
  if (!document || (hasSum && !isTyped)) return receipt;
  const { total, currency, issue_date: issueDate, vendor_name: supplierName } = document;
  // Once a person has changed the total, the paid amount no longer belongs to it. If the phone
  // said 100 and 120 was typed, the total becomes 120 and the paid amount null.
  const paid = isTyped && total !== receipt.total ? { ...receipt.paid, amount: null } : receipt.paid;
  return { ...receipt, total, currency, issueDate, supplierName, paid };
}

/** The sum and the day may be read or typed when the payment has long been there. */
function figuresStamp(rows: readonly { invoice_id: number }[]): string {
  const documents = rows.map(({ invoice_id }) => documentRow(invoice_id));
  return documents.map((document) => `${document?.total} ${document?.issue_date}`).join();
}

/** Answers how many receipts have now found their payment. */
async function rematch(mcId: number): Promise<number> {
  const waiting = receiptsAwaitingPayment(mcId);
  // Answered before the ledger is read, which is the costly part.
  if (waiting.length === 0) return 0;
  const stamp = `${figuresStamp(waiting)}|${await inTurns(fromSnapshot(ledgerStamp(mcId)))}`;
  // Neither the figures nor the ledger moved since the last round, so matching would give the same
  // answers.
  if (state().rematchedAt.get(mcId) === stamp) return 0;
  let linked = 0;
  // Read again, because the list may have changed while the stamp was being worked out in turns.
  for (const row of receiptsAwaitingPayment(mcId)) {
    const receipt = receiptOf(row);
    if ('error' in receipt || filedOnServer(record(parseJson(row.payload)))) continue;
    const match = matchAndLink(mcId, row.invoice_id, asCorrected(receipt, row.invoice_id));
    // A "no-match" is not written down, so the receipt goes on waiting for its payment. Any other
    // answer is recorded, a review as well as a link.
    if (match.match_code !== 'no-match') markMatch(row, match);
    if (match.match_status === 'linked') linked++;
  }
  // Keeps the stamp taken before the matching, so a transaction that came later makes the next one
  // differ.
  state().rematchedAt.set(mcId, stamp);
  return linked;
}

/** Makes the next pass match again although the ledger has not changed. */
export function rematchSoon(mcId: number): void {
  state().rematchedAt.delete(mcId);
}

/** `documents` says that documents of receipts were added or changed. They may be copies of what is here. */
export function broadcastReceipts(mcId: number, documents: boolean): void {
  // The unread count goes out on every call; the document work below it only when documents
  // changed.
  const unread = sql<number>('SELECT count(*) FROM network_events WHERE managed_client_id = ? AND read_at IS NULL');
  emit('networkEventsChanged', mcId, unread.pluck().get(mcId) ?? 0, false);
  if (!documents) return;
  emit('docHostChanged');
  scheduleConsolidate(mcId);
}

function report(mcId: number, { imported, relinked, duplicates, retrying, failed }: ReceiptPass): void {
  if (imported + relinked + duplicates + retrying + failed > 0) {
    log.info(
      `[externalReceipts] mc=${mcId}: ${imported} imported · ${relinked} re-linked · ${duplicates} duplicate · ${retrying} retrying · ${failed} unusable`,
    );
  }
  // Duplicates, retries and unusable receipts bring no document of their own, so they do not set
  // off the document work.
  broadcastReceipts(mcId, imported + relinked > 0);
}

/** One pass over the due receipts. A call while one runs for that managed client does nothing. */
export async function processExternalReceipts(mcId: number): Promise<ReceiptPass> {
  const pass: ReceiptPass = { imported: 0, duplicates: 0, retrying: 0, failed: 0, relinked: 0 };
  const { inFlight } = state();
  // The caller gets a pass of zeros, which cannot be told from one that found nothing to do.
  if (inFlight.has(mcId)) return pass;
  inFlight.add(mcId);
  try {
    const due = dueReceipts(mcId);
    for (const row of due) {
      try {
        // A row that is handed over gets no final state here and is not counted. An error in
        // handing over counts as a retry.
        if (handOverQueued(mcId, row)) continue;
        const outcome = await processOne(row);
        // Marked before it is counted, so if the marking fails the row counts only as retrying.
        markFinal(row, outcome);
        pass[COUNTED_AS[outcome.status]]++;
      } catch (error) {
        // Caught for each row, so one failing receipt does not keep the rest from being worked.
        markRetry(row, error);
        pass.retrying++;
      }
    }
    // Runs even when nothing was due, since a payment may have arrived for a receipt stored long
    // ago.
    pass.relinked = await rematch(mcId);
    if (due.length > 0 || pass.relinked > 0) report(mcId, pass);
    return pass;
  } finally {
    // Must happen on failure too, or this client's receipts would be skipped for the rest of the
    // run.
    inFlight.delete(mcId);
  }
}
