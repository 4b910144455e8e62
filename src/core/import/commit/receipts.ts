/** Sends an import's receipts to the network service, which files those paid in cash into the cash book. */
import { readFile } from 'node:fs/promises';
import { standingDocument } from '#core/documents/consolidate/identity';
import { documentRow, updateDocument } from '#core/documents/rows';
import { bankQzidOf, txnQzidOf } from '#core/ledger/bank-ids';
import { mayPassLater, personRequest, UPLOAD_TIMEOUT_MS } from '#core/network/client';
import { signedCall, uidOf } from '#core/network/company-calls';
import { companyUrl } from '#core/network/endpoint';
import { isCredentialGap } from '#core/network/errors';
import { actorBlock } from '#core/network/installation';
import { queueEntry } from '#core/sharing/outbox';
import { hooksActive } from '#core/sharing/outbox/hooks';
import { networkTransferId } from '#core/store/companies/connections';
import { transaction } from '#core/store/db';
import { get } from '#core/store/managed-clients';
import { SERVICE_NAME } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import { docQzid } from '#shared/doc-qzid';
import { errorText } from '#shared/errors';
import type { ImportLine, PaidWith } from '#shared/import/lines';
import { platformLabel } from '#shared/import/platforms';
import type { LineDecision, StagedFile } from '#shared/import/sessions';
import { joinPresent, uncapitalize } from '#shared/text';
import { type JsonRecord, parseJson, presentFields, record } from '#shared/values';
import { receiptIdFor, receiptLinkObject } from '../candidates/references';
import { linesOf } from '../sessions/session';
import { decisionOf, filesOf, lineRows, recordOutcome, storeResult } from '../sessions/tables';
import { heldWithFile, type WrittenDocument } from './documents';
import { type ChosenPayment, linkedPayment } from './links';
import {
  type MergedInto,
  type PossibleDuplicate,
  possibleDuplicateWords,
  readMergedInto,
  readPossibleDuplicate,
} from './receipt-answers';
import { type CommitRun, type DecidedLine, lineWords, problem } from './run';

/** A line whose document is in the records. */
export interface WrittenLine extends DecidedLine {
  main: WrittenDocument;
  extraIds: number[];
  /** The payment to which this commit linked it. */
  payment: ChosenPayment | null;
}

type Sent =
  | { ok: true; mergedInto: MergedInto | null; possibleDuplicate: PossibleDuplicate | null }
  /** With `mayPass`, the service said nothing of the receipt itself. */
  | { ok: false; error: string; mayPass: boolean };

const METHODS = { cash: 'cash', card: 'card', bank: 'bank_transfer', own: 'own_money' } as const satisfies Record<
  PaidWith,
  string
>;

const UNREACHED = `${SERVICE_NAME} could not be reached`;
const LONGEST_REASON = 100;
const LONGEST_NAME = 191;
const LONGEST_DESCRIPTION = 5000;

/** Answers why the service has not taken the file; null when it has. */
async function sendFile(uid: string, receiptId: string, bytes: Uint8Array): Promise<(Sent & { ok: false }) | null> {
  const url = companyUrl(uid, `receipts/${receiptId}/file`);
  const headers = { 'content-type': 'application/octet-stream' };
  const answer = await personRequest('PUT', url, uid, bytes, { headers, timeoutMs: UPLOAD_TIMEOUT_MS });
  const { status, message } = answer;
  if (status === 200 || status === 201) return null;
  const refusal = `the file was not taken (${joinPresent([String(status), message], ' ')})`;
  return { ok: false, error: status === 0 ? UNREACHED : refusal, mayPass: mayPassLater(answer) };
}

/** What the person decided holds over the export, or the cash book would count what the bank has paid. */
function methodOf({ decision: { action }, line: { paidWith } }: WrittenLine): (typeof METHODS)[PaidWith] | null {
  if (action === 'cash') return 'cash';
  const isOverruled = paidWith === 'cash' && (action === 'match' || action === 'no-payment');
  return paidWith && !isOverruled ? METHODS[paidWith] : null;
}

/** Members that are not known are left out. */
function bodyOf({ session }: CommitRun, written: WrittenLine, receiptId: string, file: StagedFile): JsonRecord {
  const { line, payment } = written;
  const { docType, currency, supplier, number, notes } = line;
  const size = Math.abs(line.total ?? 0);
  const total = docType === 'credit_note' ? 0 - size : size;
  const { sha256, mime, bytes, name } = file;
  const { label, device } = actorBlock();
  const known = {
    currency,
    issue_date: line.date,
    supplier_name: supplier?.slice(0, LONGEST_NAME),
    invoice_number: number?.slice(0, LONGEST_NAME),
    vat_amount: line.vat,
    subtotal: line.net,
    transfer_id: payment && networkTransferId(payment.mcId, payment.transferId),
  };
  return {
    receipt_id: receiptId,
    file: { sha256, mime, bytes, name },
    document_type: docType,
    total,
    ...presentFields(known),
    description: joinPresent([notes, `Imported from ${platformLabel(session.platform)}`]).slice(0, LONGEST_DESCRIPTION),
    paid: { amount: total, currency, method: methodOf(written) },
    captured_at: nowIso(),
    actor: { label, device },
  };
}

async function submitReceipt(
  mcId: number,
  uid: string,
  body: JsonRecord,
  receiptId: string,
  file: StagedFile,
): Promise<Sent> {
  const bytes = await readFile(file.path).catch(() => null);
  if (!bytes) return { ok: false, error: 'its file is not there any more', mayPass: false };
  try {
    const refusal = await sendFile(uid, receiptId, bytes);
    if (refusal) return refusal;
    const send = () => signedCall(mcId, 'POST', 'receipts', 'receipts', body);
    // The service files a receipt once by its id. Without an answer nobody knows whether it has, so it is sent again.
    const answer = await send().catch(send);
    const { status, message, data } = answer;
    if (status === 200) {
      return { ok: true, mergedInto: readMergedInto(data), possibleDuplicate: readPossibleDuplicate(data) };
    }
    return { ok: false, error: `${SERVICE_NAME} answered ${status} ${message}`.trim(), mayPass: mayPassLater(answer) };
  } catch (error) {
    const reason = isCredentialGap(error) ? uncapitalize(errorText(error, LONGEST_REASON)) : UNREACHED;
    return { ok: false, error: reason, mayPass: true };
  }
}

/** Shares the link of a receipt to its payment, under the names that the service gave a merged one. */
function queueReceiptLink(
  companyMc: number,
  receiptId: string,
  { sha256 }: StagedFile,
  { mcId, transferId }: ChosenPayment,
  merged: MergedInto | null,
): void {
  const txn = hooksActive() ? txnQzidOf(mcId, transferId) : null;
  if (!txn) return;
  const state = {
    doc: merged?.doc ?? docQzid(sha256),
    txn,
    transfer_id: networkTransferId(mcId, transferId),
    connection_uid: get(mcId)?.connection_uid ?? null,
    bank_qzid: bankQzidOf(mcId),
    role: 'receipt',
    by: 'quendrill',
    rule: 'import',
  };
  const object = merged?.linkObject ?? receiptLinkObject(receiptId);
  queueEntry({ mcId: companyMc, object, type: 'rec.link', state });
}

/** Notes in the document's reading under which receipt the service has it. */
function markSent(writtenId: number, receiptId: string, sentId: string, merged: MergedInto | null): void {
  const documentId = standingDocument(writtenId);
  const reading = record(parseJson(documentRow(documentId)?.parsed_json));
  const sent = { receipt_id: receiptId, ...(merged && { merged_from: sentId, merged_rule: merged.rule }) };
  updateDocument(documentId, {
    parsed_json: JSON.stringify({ ...reading, import: { ...record(reading.import), ...sent } }),
  });
}

/** A document that the service has already, from the crew's phone or an earlier import, is not sent to it again. */
function isWanted({ line, decision, main, row }: WrittenLine): boolean {
  const isReceipt = line.docType === 'receipt' && line.side === 'purchase';
  const isNew = main.created || (main.mergedSource !== null && main.mergedSource !== 'varnholt');
  return (decision.action === 'cash' || isReceipt) && isNew && !row?.receipt_id;
}

/** Why a receipt cannot be sent; null when it can. */
function lackOf({ files, line }: WrittenLine, uid: string | null): string | null {
  // A receipt is money spent.
  if (line.side === 'sales') return 'a sale';
  if (files.length === 0) return 'without a file';
  if (line.total === null) return 'without an amount';
  return uid ? null : `this company is not on ${SERVICE_NAME} yet`;
}

function store(
  run: CommitRun,
  written: WrittenLine,
  file: StagedFile,
  sentId: string,
  sent: Sent & { ok: true },
): void {
  const { session, result } = run;
  const { line, main, payment } = written;
  const { mergedInto, possibleDuplicate } = sent;
  const receiptId = mergedInto?.receiptId ?? sentId;
  if (mergedInto) result.mergedReceipts = (result.mergedReceipts ?? 0) + 1;
  else result.receipts++;
  if (possibleDuplicate) {
    result.warnings = [...(result.warnings ?? []), possibleDuplicateWords(line.index + 1, possibleDuplicate)];
  }
  settle(run, line);
  transaction(() => {
    storeResult(session.id, result);
    recordOutcome(session.id, line.index, { receipt_id: receiptId });
    markSent(main.id, receiptId, sentId, mergedInto);
    if (payment) queueReceiptLink(session.managed_client_id, receiptId, file, payment, mergedInto);
  });
}

/** Sorts out what the service is to get. Why a receipt paid in cash cannot be sent becomes a problem of its line. */
export function planReceipts(run: CommitRun, lines: readonly WrittenLine[]): WrittenLine[] {
  const uid = uidOf(run.session.managed_client_id);
  const planned = lines.filter(isWanted).filter((written) => {
    const lack = lackOf(written, uid);
    const isTold = lack && written.decision.action === 'cash';
    if (isTold) problem(run, written.line, `paid in cash but ${lack} — add it to the cash book by hand`);
    return !lack;
  });
  for (const { line } of planned) keepUnsent(run, line, 'Sync was interrupted');
  return planned;
}

/**
 * The receipts that an earlier commit has left. What was paid in cash is not, once a person has linked it to a payment: the cash
 * book would count what the bank has paid.
 */
export function leftReceipts(run: CommitRun): WrittenLine[] {
  const { session, result } = run;
  const rows = lineRows(session.id);
  const left = (result.unsent ?? []).flatMap(({ index }): WrittenLine[] => {
    const [line, row] = [linesOf(session)[index], rows.get(index)];
    const decided = decisionOf(row);
    if (!line || !row || !decided) return [];
    const files = filesOf(row);
    const [file] = files;
    // The removal of a bank takes its documents, which come back under other ids.
    const document =
      documentRow(standingDocument(row.invoice_id ?? 0)) ??
      documentRow((file && heldWithFile(run, file.sha256)?.id) ?? 0);
    if (!document) {
      problem(run, line, 'the receipt was not sent — its document is not in Records any more');
      return [];
    }
    const payment = linkedPayment(document.id);
    const decision: LineDecision = payment && decided.action === 'cash' ? { action: 'match' } : decided;
    const main = { id: document.id, created: true, mergedSource: null };
    const currency = line.currency ?? document.currency;
    return [{ line: { ...line, currency }, row, decision, files, main, extraIds: [], payment }];
  });
  const wanted = left.filter(isWanted);
  result.unsent = (result.unsent ?? []).filter(({ index }) => wanted.some(({ line }) => line.index === index));
  return wanted;
}

function settle({ result }: CommitRun, { index }: ImportLine): void {
  result.unsent = (result.unsent ?? []).filter((each) => each.index !== index);
}

function keepUnsent(run: CommitRun, line: ImportLine, reason: string): void {
  settle(run, line);
  run.result.unsent?.push({ index: line.index, words: lineWords(line, `the receipt was not sent — ${reason}`) });
}

/** What cannot be sent just now stays among the unsent ones of the result. */
export async function sendReceipts(run: CommitRun, lines: readonly WrittenLine[]): Promise<void> {
  const { session, result } = run;
  const mcId = session.managed_client_id;
  const uid = uidOf(mcId)?.toLowerCase();
  for (const written of lines) {
    const { line, files, decision } = written;
    const [file] = files;
    if (!uid || !file) continue;
    // A currency that the export lacks is found anew each time.
    const receiptId = receiptIdFor(uid, linesOf(session)[line.index] ?? line);
    const sent = await submitReceipt(mcId, uid, bodyOf(run, written, receiptId, file), receiptId, file);
    if (sent.ok) store(run, written, file, receiptId, sent);
    else if (sent.mayPass) keepUnsent(run, line, sent.error);
    else {
      const advice = decision.action === 'cash' ? ' (add it to the cash book by hand)' : '';
      settle(run, line);
      problem(run, line, `the receipt was not sent — ${sent.error}${advice}`);
    }
  }
  storeResult(session.id, result);
}
