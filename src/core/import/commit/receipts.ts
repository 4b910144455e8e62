/** Sends an import's receipts to the network service, which files those paid in cash into the cash book. */
import { readFile } from 'node:fs/promises';
import { standingDocument } from '#core/documents/consolidate/identity';
import { documentRow, updateDocument } from '#core/documents/rows';
import { bankQzidOf, txnQzidOf } from '#core/ledger/bank-ids';
import { personRequest, UPLOAD_TIMEOUT_MS } from '#core/network/client';
import { signedCall, uidOf } from '#core/network/company-calls';
import { companyUrl } from '#core/network/endpoint';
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
import type { StagedFile } from '#shared/import/sessions';
import { joinPresent } from '#shared/text';
import { type JsonRecord, parseJson, presentFields, record } from '#shared/values';
import { receiptIdFor, receiptLinkObject } from '../candidates/references';
import { recordOutcome } from '../sessions/tables';
import type { WrittenDocument } from './documents';
import type { ChosenPayment } from './links';
import {
  type MergedInto,
  type PossibleDuplicate,
  possibleDuplicateWords,
  readMergedInto,
  readPossibleDuplicate,
} from './receipt-answers';
import { type CommitRun, type DecidedLine, problem } from './run';

/** A line whose document is in the records. */
export interface WrittenLine extends DecidedLine {
  /** The reference under which its document is stored. */
  ref: string;
  main: WrittenDocument;
  extraIds: number[];
  /** The payment to which this commit linked it. */
  payment: ChosenPayment | null;
}

type Sent =
  | { ok: true; mergedInto: MergedInto | null; possibleDuplicate: PossibleDuplicate | null }
  | { ok: false; error: string };

const METHODS = { cash: 'cash', card: 'card', bank: 'bank_transfer', own: 'own_money' } as const satisfies Record<
  PaidWith,
  string
>;

const LONGEST_REASON = 100;
const LONGEST_NAME = 191;
const LONGEST_DESCRIPTION = 5000;

async function sendFile(uid: string, receiptId: string, { path }: StagedFile): Promise<string | null> {
  const url = companyUrl(uid, `receipts/${receiptId}/file`);
  const headers = { 'content-type': 'application/octet-stream' };
  const options = { headers, timeoutMs: UPLOAD_TIMEOUT_MS };
  const { status, message } = await personRequest('PUT', url, uid, await readFile(path), options);
  if (status === 200 || status === 201) return null;
  if (status === 0) return `${SERVICE_NAME} could not be reached`;
  return `the file was not taken (${joinPresent([String(status), message], ' ')})`;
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
  const refusal = await sendFile(uid, receiptId, file);
  if (refusal) return { ok: false, error: refusal };
  const send = () => signedCall(mcId, 'POST', 'receipts', 'receipts', body);
  // The service files a receipt once by its id. Without an answer nobody knows whether it has, so it is sent again.
  const { status, message, data } = await send().catch(send);
  if (status !== 200) return { ok: false, error: `${SERVICE_NAME} answered ${status} ${message}`.trim() };
  return { ok: true, mergedInto: readMergedInto(data), possibleDuplicate: readPossibleDuplicate(data) };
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
  transaction(() => {
    recordOutcome(session.id, line.index, { receipt_id: receiptId });
    markSent(main.id, receiptId, sentId, mergedInto);
    if (payment) queueReceiptLink(session.managed_client_id, receiptId, file, payment, mergedInto);
  });
}

function report(run: CommitRun, line: ImportLine, reason: string, isCash: boolean): void {
  const advice = isCash ? ' (add it to the cash book by hand)' : '';
  problem(run, line, `the receipt was not sent — ${reason}${advice}`);
}

export async function sendReceipts(run: CommitRun, lines: readonly WrittenLine[]): Promise<void> {
  const mcId = run.session.managed_client_id;
  const uid = uidOf(mcId)?.toLowerCase() ?? null;
  for (const written of lines.filter(isWanted)) {
    const { line, ref, files } = written;
    const [file] = files;
    const isCash = written.decision.action === 'cash';
    const lack = lackOf(written, uid);
    if (lack || !uid || !file) {
      if (isCash) problem(run, line, `paid in cash but ${lack} — add it to the cash book by hand`);
      continue;
    }
    const receiptId = receiptIdFor(uid, ref);
    try {
      const body = bodyOf(run, written, receiptId, file);
      const sent = await submitReceipt(mcId, uid, body, receiptId, file);
      if (sent.ok) store(run, written, file, receiptId, sent);
      else report(run, line, sent.error || 'refused', isCash);
    } catch (error) {
      report(run, line, errorText(error, LONGEST_REASON), false);
    }
  }
}
