/** Keeps the files that the crew's phone app uploads, and plays the phone. */
import { createHash, randomUUID } from 'node:crypto';
import { NETWORK_URL } from '#shared/addresses';
import { docQzid } from '#shared/doc-qzid';
import { type JsonRecord, record, text } from '#shared/values';
import { bookCashReceipt } from './cash-book/spending';
import type { Network } from './network';
import type { Vaults } from './vault/routes';

const FILES_PATH = '/receipt-files';

const urlOf = (receiptId: string) => `${NETWORK_URL}${FILES_PATH}/${receiptId}`;

interface ReceiptFile {
  bytes: Uint8Array;
  mime: string;
}

export function phoneReceiptRoutes(network: Network, vault: Vaults) {
  const files = network.keep('network.phoneReceipts', () => new Map<string, Uint8Array>());
  const redirects = new Map<string, string>();

  network.routes.get(`${FILES_PATH}/:id`, (c) => {
    const id = c.req.param('id');
    const elsewhere = redirects.get(id);
    if (elsewhere) return c.redirect(elsewhere);
    const bytes = files.get(id);
    // The service does not know what it keeps: the type travels in the event.
    const headers = { 'content-type': 'application/octet-stream' };
    return bytes ? c.body(new Uint8Array(bytes), 200, headers) : c.text('No such file.', 404);
  });

  /** Uploads a receipt as the phone does, and answers the event that announces it. */
  function send(fields: JsonRecord, given?: ReceiptFile) {
    const id = randomUUID();
    const { bytes, mime } = given ?? { bytes: Buffer.from(`%PDF-1.4\n% receipt ${id}\n`), mime: 'application/pdf' };
    files.set(id, bytes);
    const sha256 = createHash('sha256').update(bytes).digest('hex');
    const file = { url: urlOf(id), sha256, mime, bytes: bytes.length };
    return {
      seq: files.size,
      kind: 'document.added',
      actor_label: 'Mossbinder',
      transfer_id: null,
      entity_id: id,
      payload: { kind: 'varnholt.receipt', receipt_id: id, captured_at: network.nowIso(), file, ...fields },
    };
  }

  /** Enters a receipt in the log. The company's computers make the document of it, unless the service has. */
  function enter(companyUid: string, receipt: JsonRecord, personUid?: string): void {
    const object = `qz:rec:${text(receipt.receipt_id)}`;
    network.log.write(companyUid, { type: 'rec.expense', object, state: receipt, personUid });
    bookCashReceipt(network, companyUid, receipt, personUid ?? null);
  }

  /** Sends a receipt that the service leaves to the company's computers to file. */
  function sendToLog(companyUid: string, sender: { uid: string }, fields: JsonRecord, file?: ReceiptFile): void {
    enter(companyUid, send(fields, file).payload, sender.uid);
  }

  /** Files a receipt as the service does with `server_receipts` on. Answers its document's object. */
  function fileItself(companyUid: string, receipt: JsonRecord, personUid?: string): string {
    const id = text(receipt.receipt_id);
    const sha256 = vault.putFile(companyUid, files.get(id) ?? '');
    const doc = docQzid(sha256);
    const state = { sha256, mime: record(receipt.file).mime, source: 'mossbinder', receipt_id: id };
    network.log.write(companyUid, { type: 'doc', object: doc, blob: sha256, state });
    enter(companyUid, { ...receipt, doc }, personUid);
    return doc;
  }

  function take(companyUid: string, receipt: JsonRecord, personUid: string): void {
    if (network.features.has('server_receipts')) fileItself(companyUid, receipt, personUid);
    else enter(companyUid, receipt, personUid);
  }

  /** Sends a receipt that the service files itself, with the link to its payment. */
  function fileInLog(companyUid: string, fields: JsonRecord, transferId?: string): void {
    const doc = fileItself(companyUid, send(fields).payload);
    if (!transferId) return;
    const link = { by: 'tolvik', doc, transfer_id: transferId, role: 'receipt' };
    network.log.write(companyUid, { type: 'rec.link', object: `qz:rec:${randomUUID()}`, state: link });
  }

  /** `files` and `redirects` are by receipt id. */
  return { send, sendToLog, take, fileInLog, files, redirects, urlOf };
}
