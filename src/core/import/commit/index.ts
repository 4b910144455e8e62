/** Writes a decided import into the company's records. One line's trouble never stops the others. */
import { scheduleDocHostFlush } from '#core/archive/hosting';
import { attempt, background } from '#core/base/background';
import { promptly, type Steps } from '#core/base/steps';
import { defaultCurrency } from '#core/budget/by-category/plans';
import { scheduleConsolidate } from '#core/documents/consolidate';
import { standingDocument } from '#core/documents/consolidate/identity';
import { documentRow } from '#core/documents/rows';
import { toPayOn } from '#core/payments/bills/client/remembered';
import { markDirtyLazy } from '#core/sharing/changed';
import { scopeIds } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { bringToDisk } from '#core/store/on-disk';
import { mapConcurrently } from '#shared/async';
import { nowIso } from '#shared/clock';
import { unique } from '#shared/collections';
import { utcDay } from '#shared/days';
import type { ImportLine } from '#shared/import/lines';
import type { CommitResult, ImportAction, ImportSummary, LineDecision } from '#shared/import/sessions';
import { parseTxnKey } from '#shared/txn-key';
import { isKeyOf, isOneOf, isPositiveInteger, list, parseJson } from '#shared/values';
import { isSameAmount } from '../candidates/amounts';
import { downloadPending } from '../downloads';
import { fetchFilesOf } from '../files/links';
import { memoOf } from '../sessions/memo';
import { committedSession, linesOf, type SessionRow, whileCommitting } from '../sessions/session';
import { isUnpaidInvoice, resultOf, summaryOf } from '../sessions/summary';
import {
  decisionOf,
  filesOf,
  type LineRow,
  lineRows,
  recordOutcome,
  storeResult,
  wantedLinks,
} from '../sessions/tables';
import { putInToPay } from './bills';
import { refFor, type WrittenDocument, writeDoc } from './documents';
import { enrich } from './enrich';
import { linkOne } from './links';
import { leftReceipts, planReceipts, sendReceipts, type WrittenLine } from './receipts';
import { announce, type CommitRun, type DecidedLine, emptyStaging } from './run';

const FETCHES_AT_ONCE = 4;

/** The decisions that keep a document, and so want its picture. */
const KEEPING: readonly ImportAction[] = ['match', 'no-payment', 'cash', 'enrich'];

/** The decisions after which nothing is written. */
const ONLY_COUNTED = {
  skip: 'skipped',
  duplicate: 'duplicates',
  bill: 'bills',
  'not-ours': 'notOurs',
} as const satisfies Partial<Record<ImportAction, keyof CommitResult>>;

interface Sorted {
  documents: DecidedLine[];
  enriching: DecidedLine[];
  unpaid: DecidedLine[];
}

function emptyResult(): CommitResult {
  return {
    imported: 0,
    matched: 0,
    noPayment: 0,
    skipped: 0,
    duplicates: 0,
    bills: 0,
    notOurs: 0,
    withoutFile: 0,
    merged: 0,
    enriched: 0,
    toPay: 0,
    cash: 0,
    receipts: 0,
    problems: [],
    invoiceIds: [],
    at: nowIso(),
  };
}

/** Whether the unpaid invoices become bills. The person may have said so while To Pay was on. */
function paysLater({ session, result }: CommitRun): boolean {
  if (session.unpaid_to_pay !== 1) return false;
  const isOff = toPayOn(session.managed_client_id) === false;
  if (isOff) {
    result.problems.push('To Pay is not on for this company — the unpaid invoices went to Records, unlinked');
  }
  return !isOff;
}

async function fetchPictures(run: CommitRun): Promise<void> {
  const { session } = run;
  const rows = lineRows(session.id);
  const lacking = linesOf(session).filter((line) => {
    const row = rows.get(line.index);
    const fetched = filesOf(row).filter(({ origin }) => origin === 'link').length;
    return isOneOf(decisionOf(row)?.action, KEEPING) && wantedLinks(line, row).length > fetched;
  });
  let done = 0;
  await mapConcurrently(lacking, FETCHES_AT_ONCE, async (line) => {
    await attempt('[import] fetching a picture', () => fetchFilesOf(session, line));
    announce(run, 'fetching', ++done, lacking.length, 'Fetching the pictures from the export…');
  });
}

function sortLines({ session, result }: CommitRun, toPay: boolean): Sorted {
  const sorted: Sorted = { documents: [], enriching: [], unpaid: [] };
  const rows = lineRows(session.id);
  const today = utcDay(Date.parse(result.at));
  for (const line of linesOf(session)) {
    const row = rows.get(line.index);
    const files = filesOf(row);
    const decision = decisionOf(row) ?? { action: 'skip' };
    const { action } = decision;
    const decided = { line, decision, files, row };
    // Put there by a commit that was interrupted.
    if (row?.bill_uid) result.toPay++;
    else if (isKeyOf(action, ONLY_COUNTED)) result[ONLY_COUNTED[action]]++;
    else if (action === 'enrich') sorted.enriching.push(decided);
    else if (toPay && files.length > 0 && !writtenBefore(row, line.ref) && isUnpaidInvoice(line, decision, today))
      sorted.unpaid.push(decided);
    else sorted.documents.push(decided);
  }
  return sorted;
}

/** The document that an interrupted commit wrote for the line, or found held by its reference or its file. */
function writtenBefore(row: LineRow | undefined, ref: string): WrittenDocument | null {
  const document = row?.invoice_id ? documentRow(standingDocument(row.invoice_id)) : null;
  if (!row || !document) return null;
  const created = row.created === 1;
  const isByFile = !created && document.external_ref !== ref;
  return { id: document.id, created, mergedSource: isByFile ? (document.source ?? 'manual') : null };
}

function countMain({ result }: CommitRun, { created }: WrittenDocument, hasFile: boolean): void {
  if (!created) result.merged++;
  else {
    result.imported++;
    if (!hasFile) result.withoutFile++;
  }
}

/**
 * Exports of books in one currency name none. Then it is the payment's, where that is of the same sum, and else the company's.
 * Without any, the document's amount could not be shown, and its own file would never be folded with it.
 */
function currencyOf(run: CommitRun, { currency, total }: ImportLine, { transferKey = '' }: LineDecision): string {
  if (currency) return currency;
  const { mcId = 0, transferId = '' } = parseTxnKey(transferKey) ?? {};
  const find = sql<{ amount: number; currency: string | null }>(
    'SELECT amount, currency FROM bank_transactions WHERE managed_client_id = ? AND transfer_id = ?',
  );
  const payment = find.get(mcId, transferId);
  return (payment && isSameAmount(payment.amount, total) && payment.currency) || run.currency;
}

/** In one transaction with the note of it: a document without one counts as held before, and its receipt is not sent. */
function writeLine(run: CommitRun, decided: DecidedLine): WrittenLine {
  const { files, row, decision } = decided;
  const ref = refFor(run, decided.line);
  const line = {
    ...decided.line,
    currency: currencyOf(run, decided.line, decision),
    fileLink: wantedLinks(decided.line, row)[0] ?? null,
  };
  const [file, ...furtherFiles] = files;
  const main = writtenBefore(row, ref) ?? writeDoc(run, line, file, ref);
  countMain(run, main, file !== undefined);

  // Those that an interrupted commit has written are not written again.
  const noted = list(parseJson(row?.extra_ids)).filter(isPositiveInteger);
  const extras =
    noted.length > 0
      ? noted.map((id) => ({ id, created: true }))
      : furtherFiles.map((further, place) => writeDoc(run, line, further, `${ref}~${place + 2}`, true));
  const created = extras.filter((extra) => extra.created).map(({ id }) => id);
  recordOutcome(run.session.id, line.index, {
    invoice_id: main.id,
    created: main.created ? 1 : 0,
    extra_ids: created.length > 0 ? JSON.stringify(created) : null,
  });
  const extraIds = unique(extras.map(({ id }) => id)).filter((id) => id !== main.id);
  return { ...decided, line, main, extraIds, payment: null };
}

function* writeLines(run: CommitRun, { documents, enriching }: Sorted): Steps<WrittenLine[]> {
  const written: WrittenLine[] = [];
  const total = documents.length + enriching.length;
  for (const decided of documents) {
    written.push(transaction(() => writeLine(run, decided)));
    announce(run, 'writing', written.length, total, 'Writing the documents…');
    yield;
  }
  return written;
}

function* linkLines(run: CommitRun, written: readonly WrittenLine[]): Steps<void> {
  const { session, result } = run;
  for (const [place, each] of written.entries()) {
    const { line, decision, main, extraIds } = each;
    const { action, transferKey } = decision;
    transaction(() => {
      if (action === 'match') each.payment = linkOne(run, line, main.id, extraIds, transferKey);
      if (each.payment) recordOutcome(session.id, line.index, { linked_transfer: transferKey ?? null });
    });
    if (action === 'cash') result.cash++;
    else result[each.payment ? 'matched' : 'noPayment']++;
    announce(run, 'linking', place + 1, written.length, 'Linking to the payments…');
    yield;
  }
}

/** Answers the documents that were looked at, whether or not they gained anything. */
function* enrichLines(run: CommitRun, { documents, enriching }: Sorted): Steps<number[]> {
  const held: number[] = [];
  const total = documents.length + enriching.length;
  for (const decided of enriching) {
    const id = transaction(() => enrich(run, decided));
    if (id !== null) {
      held.push(id);
      announce(run, 'writing', documents.length + held.length, total, 'Adding to what is held…');
    }
    yield;
  }
  return held;
}

/** From here on the import counts as written, and is never written again. */
function markCommitted({ session, result }: CommitRun): void {
  transaction(() => {
    storeResult(session.id, result);
    sql(`
      UPDATE import_sessions
      SET status = 'committed', committed_at = CURRENT_TIMESTAMP, updated_at = CURRENT_TIMESTAMP WHERE id = ?
    `).run(session.id);
  });
  memoOf(session.id).held = null;
}

function afterCommit(mcId: number): void {
  scheduleDocHostFlush();
  // The log tells of no document without a file, so somebody waits for the vault.
  markDirtyLazy(mcId, 'import');
  scheduleConsolidate(mcId);
  background('[import] downloads', () => downloadPending(mcId));
}

function runFor(session: SessionRow, result: CommitResult): CommitRun {
  const mcId = session.managed_client_id;
  return { session, scope: scopeIds(mcId), currency: defaultCurrency(mcId), result };
}

async function commit(session: SessionRow): Promise<void> {
  const mcId = session.managed_client_id;
  const run = runFor(session, emptyResult());
  const { result } = run;
  const toPay = paysLater(run);
  await fetchPictures(run);
  const sorted = sortLines(run, toPay);
  // What the service is sent must be known here after a power cut, so that the import can go on.
  await bringToDisk();
  // First, since what To Pay does not take becomes a document after all.
  sorted.documents.push(...(await putInToPay(run, sorted.unpaid)));
  const written = await promptly(writeLines(run, sorted));
  await promptly(linkLines(run, written));
  const held = await promptly(enrichLines(run, sorted));
  result.invoiceIds = unique([...written.flatMap(({ main, extraIds }) => [main.id, ...extraIds]), ...held]);
  const receipts = planReceipts(run, written);
  markCommitted(run);
  await bringToDisk();
  await attempt('[import] after the commit', () => afterCommit(mcId));
  await sendReceipts(run, receipts);
  announce(run, 'done', written.length, written.length, 'Done');
  await attempt('[import] emptying the staging folder', () => emptyStaging(session, result));
}

/** What was written before a failure stays, and committing again goes on from there. */
export async function commitSession(sessionId: string): Promise<ImportSummary> {
  return whileCommitting(sessionId, async (session) => {
    await commit(session);
    return summaryOf(session.id);
  });
}

/** Sends the receipts that the network service could not get when the import was written. */
export async function sendLeftReceipts(sessionId: string): Promise<ImportSummary> {
  async function send(session: SessionRow): Promise<void> {
    const run = runFor(session, resultOf(session.result_json) ?? emptyResult());
    await sendReceipts(run, leftReceipts(run));
    await attempt('[import] emptying the staging folder', () => emptyStaging(session, run.result));
  }
  await whileCommitting(sessionId, send, committedSession);
  return summaryOf(sessionId);
}
