/**
 * Grows the demo's yacht to a large company, by repeating its real rows and papers under new numbers and dates.
 * The copies are sorted, read, linked and published. Left for the launch to do: the documents' VAT answers, the splits
 * by their lines with their log entries, the files' hashes, and the first version of the vault that holds them.
 * Her budget and her crew are the demo's own.
 */

import { randomUUID } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { decide } from '#core/documents/compliance/decide';
import { capabilityIdFor } from '#core/documents/hosting';
import type { DocumentRow, LinkRow } from '#core/documents/rows';
import { parseStored, storedData, type TransactionRow } from '#core/ledger/transactions';
import { txnQzid } from '#core/sharing/program-ids';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import type { Sandbox } from '#sandbox/sandbox';
import { indexBy } from '#shared/collections';
import { addDays, localDay } from '#shared/days';
import { round2 } from '#shared/money';
import { isOneOf } from '#shared/values';

const TRANSACTIONS = 100_000;
const DOCUMENTS = 10_000;
const ORDERS = 2000;
const ITEMS = 3000;
/** The demo has one month of her track. */
const MONTHS_AT_SEA = 6;

const COMPANY_UID = DEMO_COMPANIES.aurelia.uid;
const ROWS_A_DAY = 50;
/**
 * Ids count down from here while the dates go back, so the newest copy has the highest id and the
 * last one has 4,900,001.
 */
const FIRST_ID = 5_000_000;
/** One document in so many waits for its payment. */
const UNLINKED_EVERY = 10;

type Connection = Database.Database;

interface Bank {
  mcId: number;
  bankId: string;
}

/**
 * The number stands twice, in its own column and inside the JSON text of the body, and a copy has
 * to change both.
 */
interface OrderRow {
  qzid: string;
  number: string;
  body: string;
}

/**
 * An active link with both of its ends and the bytes of the document's file, held ready because
 * each paper is copied many times.
 */
interface Paper {
  document: DocumentRow;
  link: LinkRow;
  payment: TransactionRow;
  bytes: Buffer;
}

/**
 * Takes the columns from the table itself, so a new column needs no change here. The id is left
 * out for SQLite to assign, and the function returns it. A row must have a value for every other
 * column, or the insert throws. The table's name goes into the SQL as it stands, so pass fixed
 * names.
 */
function inserter<Row extends object>(database: Connection, table: string): (row: Row) => number {
  const names = database.prepare<[string], string>('SELECT name FROM pragma_table_info(?)').pluck().all(table);
  const columns = names.filter((name) => name !== 'id');
  const insert = database.prepare(`INSERT INTO ${table} (${columns}) VALUES (${columns.map((name) => `@${name}`)})`);
  return (row) => Number(insert.run(row).lastInsertRowid);
}

/**
 * Goes round the list, so with 7 items index 9 gives the third. An empty list makes the remainder
 * NaN and the item undefined, which throws here and not later in an insert.
 */
function inTurn<Item>(items: readonly Item[], index: number): Item {
  const item = items[index % items.length];
  if (item === undefined) throw new Error('The demo has nothing to repeat.');
  return item;
}

/**
 * Number, date and amount are written both to the columns and into the stored data, which must
 * agree. Copy 120 gets id 4,999,880 and a date two days ago, at 50 rows a day. Its documents are
 * emptied, and its qzid is made from the new id so that it is not the original's.
 */
function copyOfRow(bankId: string, row: TransactionRow, index: number, factor: number): TransactionRow {
  const id = FIRST_ID - index;
  const date = addDays(localDay(), -Math.floor(index / ROWS_A_DAY));
  const amount = round2((row.amount ?? 0) * factor);
  const data = storedData({ ...parseStored(row.data), id, date, amount, documents: [] });
  return { ...row, transfer_id: String(id), date, amount, data, qzid: txnQzid(bankId, String(id)) };
}

/** With the status that the app would have given it, had it no document. */
function undocumented(row: TransactionRow): TransactionRow {
  // A row with any other status keeps it, as these four are the ones decided anew here.
  if (!isOneOf(row.compliance_status, ['complete', 'partial', 'missing', 'unverified'])) return row;
  // No names and no accounts are known, and no document covers the row, so the decision rests on
  // the row alone.
  const nobody = { names: [], accounts: new Map(), groupAccounts: new Map() };
  const facts = { row, txn: null, covers: [], isOwnBankTransfer: false, isAdvance: false };
  const { status, detail } = decide(facts, nobody);
  return { ...row, compliance_status: status, compliance_detail: JSON.stringify(detail) };
}

/**
 * Makes the copy in three places that have to agree: a file on disk beside the original, the
 * sandbox's vault and hosted files, and the row that is returned for the caller to insert.
 */
function copyOfDocument(sandbox: Sandbox, { document, bytes }: Paper, payment: TransactionRow): DocumentRow {
  const number = `${document.invoice_number}-${payment.transfer_id}`;
  // The number added at the end gives each copy bytes of its own, and so a hash of its own;
  // otherwise the copies of one paper would be one file to the vault. In a PDF, a line that starts
  // with a percent sign is a comment.
  const content = Buffer.concat([bytes, Buffer.from(`\n%${number}\n`)]);
  const name = `${payment.transfer_id}-${document.file_name}`;
  const path = join(dirname(document.file_path), name);
  writeFileSync(path, content);
  const hash = sandbox.network.vault.putFile(COMPANY_UID, content);
  // A fresh uid for each copy, from which its capability id follows. The same id must be used for
  // hosting the file, in the row and in the link to it.
  const vaultUid = randomUUID();
  const capabilityId = capabilityIdFor(vaultUid);
  sandbox.network.hostedFiles.put(capabilityId, content, document.mime_type ?? undefined);
  // The reading says the same number and date as the columns below. The due date is cleared in
  // both, as the old one would not fit the new issue date.
  const reading = {
    ...JSON.parse(document.parsed_json),
    invoiceNumber: number,
    issueDate: payment.date,
    dueDate: null,
  };
  // The original's id is still in this row, but the inserter does not write it.
  return {
    ...document,
    file_path: path,
    file_name: name,
    file_hash: hash,
    content_sha256: hash,
    parsed_json: JSON.stringify(reading),
    invoice_number: number,
    issue_date: payment.date,
    due_date: null,
    linked_transfer_id: payment.transfer_id,
    external_ref: null,
    vault_uid: vaultUid,
    capability_id: capabilityId,
    capability_url: document.capability_url?.replace(document.capability_id ?? '', capabilityId) ?? null,
  };
}

/**
 * Reads each linked file once into memory. A link whose document or payment is not found is left
 * out, so the papers may be fewer than the links.
 */
function papersOf(database: Connection, mcId: number, rows: TransactionRow[]): Paper[] {
  const payments = indexBy(rows, (row) => row.transfer_id);
  const documentOf = database.prepare<[number], DocumentRow>('SELECT * FROM parsed_invoices WHERE id = ?');
  return database
    .prepare<[number], LinkRow>("SELECT * FROM document_links WHERE managed_client_id = ? AND status = 'active'")
    .all(mcId)
    .flatMap((link) => {
      const [document, payment] = [documentOf.get(link.invoice_id), payments.get(link.transfer_id)];
      return document && payment ? [{ document, link, payment, bytes: readFileSync(document.file_path) }] : [];
    });
}

function repeatBooks(database: Connection, sandbox: Sandbox, { mcId, bankId }: Bank): void {
  // The rows and their papers are read before anything is added, so the loop repeats the demo's
  // own and not its copies.
  const rows = database
    .prepare<[number], TransactionRow>('SELECT * FROM bank_transactions WHERE managed_client_id = ?')
    .all(mcId);
  const papers = papersOf(database, mcId, rows);
  const addRow = inserter<TransactionRow>(database, 'bank_transactions');
  const addDocument = inserter<DocumentRow>(database, 'parsed_invoices');
  const addLink = inserter<LinkRow>(database, 'document_links');
  // One row in ten carries a document: rows 0, 10, 20 and so on.
  const rowsPerDocument = TRANSACTIONS / DOCUMENTS;

  for (let index = 0; index < TRANSACTIONS; index++) {
    if (index % rowsPerDocument !== 0) {
      // The factor runs from 0.5 to just under 1.5, so copies of one row differ in amount: row 1
      // gets about 0.501 and row 996 about 1.499 times the original.
      addRow(undocumented(copyOfRow(bankId, inTurn(rows, index), index, 0.5 + (index % 997) / 997)));
      continue;
    }
    const paperIndex = index / rowsPerDocument;
    const paper = inTurn(papers, paperIndex);
    // The factor is 1 here, because the payment must still have the amount that its document
    // states.
    const payment = copyOfRow(bankId, paper.payment, index, 1);
    const document = copyOfDocument(sandbox, paper, payment);
    // Papers 0, 10, 20 and so on, 1,000 in all, are stored without a link. Their payment gets the
    // status of a row without documents, and the document loses its traces of the payment.
    if (paperIndex % UNLINKED_EVERY === 0) {
      addRow(undocumented(payment));
      addDocument({
        ...document,
        linked_transfer_id: null,
        linked_transfer_mc: null,
        linked_at: null,
        linked_by: null,
      });
    } else {
      // The payment keeps the status of the original, as its document comes with it.
      addRow(payment);
      // The document is inserted while the link is being put together, since the link needs the id
      // that the insert returns.
      addLink({ ...paper.link, invoice_id: addDocument(document), transfer_id: payment.transfer_id });
    }
  }
}

/**
 * Records the bank's documents as already hosted and uploaded, so that the launch need not publish
 * them. It reads the copies back from the table and has to run after repeatBooks. Documents that
 * are already recorded keep their rows.
 */
function markPublished(database: Connection, mcId: number): void {
  const copies = `FROM parsed_invoices WHERE managed_client_id = ${mcId}`;
  database.exec(`
    INSERT OR IGNORE INTO hosted_documents (invoice_id, managed_client_id, capability_id, uploaded, uploaded_at,
      content_hash, verified_at, verify_status)
    SELECT id, managed_client_id, capability_id, 1, CURRENT_TIMESTAMP, content_sha256, CURRENT_TIMESTAMP, 'ok' ${copies};
    INSERT OR IGNORE INTO sync_blobs (company_uid, sha256, object, kind, uploaded_at)
    SELECT '${COMPANY_UID}', content_sha256, qzid, 'file', CURRENT_TIMESTAMP ${copies};
  `);
}

/** The new items have never been counted. */
function repeatProvisioning(database: Connection): void {
  const orders = database.prepare<[], OrderRow>('SELECT * FROM prov_orders WHERE deleted_at IS NULL').all();
  const items = database.prepare<[], object>('SELECT * FROM prov_items WHERE deleted_at IS NULL').all();
  const addOrder = inserter<OrderRow>(database, 'prov_orders');
  const addItem = inserter(database, 'prov_items');
  const qzid = () => `qz:prov:${randomUUID()}`;
  // Counting starts at the number that the demo has, so 2,000 is the total: with 8 orders, 1,992
  // are added. The new ones are not put into the list that is repeated.
  for (let index = orders.length; index < ORDERS; index++) {
    const order = inTurn(orders, index);
    const number = `AUR-OLD-${index}`;
    addOrder({ ...order, qzid: qzid(), number, body: JSON.stringify({ ...JSON.parse(order.body), number }) });
  }
  for (let index = items.length; index < ITEMS; index++) addItem({ ...inTurn(items, index), qzid: qzid() });
}

function repeatTrack(database: Connection): void {
  // One list for both the insert and the select, which keeps the values in the order of their
  // columns. The time is shifted and written again in the same ISO form, as it is compared as
  // text.
  const columns = 'managed_client_id, mmsi, lat, lon, sog, cog, nav_status, source';
  const add = database.prepare(`INSERT OR IGNORE INTO vessel_positions (${columns}, ts)
    SELECT ${columns}, strftime('%Y-%m-%dT%H:%M:%fZ', ts, ?) FROM vessel_positions WHERE ts >= ?`);
  // A bare day sorts before any time on that day, so the whole of the first day is included.
  const month = addDays(localDay(), -30);
  // Five copies, moved back by 30, 60, 90, 120 and 150 days, make six months with the demo's own.
  for (let earlier = 1; earlier < MONTHS_AT_SEA; earlier++) add.run(`-${earlier * 30} days`, month);
}

/** Works on the folder of an app that is not running. */
export function growCompany(userData: string, sandbox: Sandbox): void {
  const database = new Database(join(userData, 'quendrill.db'));
  try {
    const bank = database
      .prepare<[string], Bank>('SELECT id AS mcId, bank_qzid AS bankId FROM managed_clients WHERE tolvik_uid = ?')
      .get(COMPANY_UID);
    if (!bank) throw new Error('The demo has no yacht.');
    // A negative size is in kibibytes: about 400 MB of pages may stay in memory during the
    // inserts.
    database.pragma('cache_size = -400000');
    // A single transaction saves a commit for each row, and a failure leaves the database as it
    // was. The files written and the copies given to the sandbox are outside it and are not taken
    // back.
    database.transaction(() => {
      repeatBooks(database, sandbox, bank);
      markPublished(database, bank.mcId);
      repeatProvisioning(database);
      repeatTrack(database);
    })();
  } finally {
    // Closed on failure too, and before the app opens the same file.
    database.close();
  }
}
