/** The files that travel beside the snapshot, and the keys by which it names them. */
import { basename } from 'node:path';
import { inTurns, listInSteps, type Steps } from '#core/base/steps';
import { mimeFor } from '#core/documents/files';
import type { DocumentRow } from '#core/documents/rows';
import { listClientLinks, type TransactionLink, type TransactionLinkRow } from '#core/documents/transaction-links';
import { primaryOf, scopeSql } from '#core/store/companies';
import { networkTransferIds } from '#core/store/companies/connections';
import { fromSnapshot, sql, transaction } from '#core/store/db';
import { hashFile } from '#core/store/file-hash';
import { inSlices } from '#shared/async';
import { docLocator } from '../format';

/**
 * How many files are hashed within one transaction, before the next slice gets its turn.
 */
const FILES_PER_TURN = 20;
const ROWS_PER_STEP = 500;

/** As the snapshot lists it. */
export interface ListedDocFile {
  /**
   * Unique within the list that `collectLanternwickDocuments` returns. The links of the snapshot
   * and the `documentKeys` of each bank refer to a file by this key.
   */
  docKey: string;
  locator: string;
  /**
   * Exactly one of `invoiceId` and `linkId` is set, depending on whether the file came from a
   * document row or from an older transfer link.
   */
  invoiceId: number | null;
  linkId: number | null;
  /** A network transfer id. */
  transferId: string | null;
  mime: string;
  name: string;
  bytes: number;
  sha256: string;
  capabilityUrl: string | null;
}

/**
 * Adds the path on this machine, which `buildLanternwickSnapshot` strips before the list goes into
 * the snapshot.
 */
export interface LanternwickDocFile extends ListedDocFile {
  filePath: string;
}

/**
 * A file as the database names it, before anyone has looked at the disk. Size and hash are added
 * once it has been read, and the locator with them.
 */
type UnreadFile = Omit<LanternwickDocFile, 'locator' | 'bytes' | 'sha256'>;

type FileRow = Pick<
  DocumentRow,
  | 'id'
  | 'managed_client_id'
  | 'file_path'
  | 'file_hash'
  | 'file_name'
  | 'mime_type'
  | 'linked_transfer_id'
  | 'linked_transfer_mc'
  | 'capability_id'
  | 'capability_url'
>;

/** In the order of their ids. */
function* documentRows(mcId: number): Steps<FileRow[]> {
  const scope = scopeSql(mcId);
  const rows = sql<FileRow>(`
    SELECT id, managed_client_id, file_path, file_hash, file_name, mime_type, linked_transfer_id, linked_transfer_mc,
      capability_id, capability_url
    FROM parsed_invoices WHERE ${scope.sql} AND file_path != ''
  `).iterate(...scope.args);
  // The database would have to read every row before it gave the first.
  return (yield* listInSteps(rows, ROWS_PER_STEP)).sort((one, other) => one.id - other.id);
}

function linkRows(mcId: number) {
  const scope = scopeSql(mcId);
  const query = `SELECT * FROM transaction_links WHERE ${scope.sql} AND file_path != '' ORDER BY id`;
  return sql<TransactionLinkRow & { file_path: string }>(query).all(...scope.args);
}

/**
 * Ranks the primary's rows 0 and the others 1. The sort is stable, so the order by id survives
 * within each group. It matters because the first readable file of a key wins, which gives the
 * primary's row precedence over a copy at another bank.
 */
function primaryFirst<Row extends { managed_client_id: number }>(primaryId: number, rows: Row[]): Row[] {
  const rank = (row: Row) => Number(row.managed_client_id !== primaryId);
  return rows.toSorted((one, other) => rank(one) - rank(other));
}

/**
 * Prefers the capability id, then the file's hash, then the row's id. Two rows with the same hash
 * and no capability share one key, such as `pi:largest`, and so are listed once. An empty
 * capability id counts as none.
 */
function documentKey({ id, capability_id, file_hash }: FileRow): string {
  return capability_id || `pi:${file_hash ?? id}`;
}

function linkKey({ id, managed_client_id }: TransactionLinkRow): string {
  return `link:${managed_client_id}:${id}`;
}

/** The documents' files, and after them those of the older transfer links that no document covers. */
function* namedFiles(primaryId: number): Steps<UnreadFile[]> {
  const networkId = networkTransferIds(primaryId);
  // The bank that paid may differ from the one that holds the document, so `linked_transfer_mc`
  // goes first and the row's own client is only the fallback. Taking the owner's id instead would
  // point at a transfer of the wrong bank.
  const documents = primaryFirst(primaryId, yield* documentRows(primaryId)).map((row) => ({
    docKey: documentKey(row),
    invoiceId: row.id,
    linkId: null,
    transferId: row.linked_transfer_id
      ? networkId(row.linked_transfer_mc ?? row.managed_client_id, row.linked_transfer_id)
      : null,
    mime: row.mime_type || mimeFor(row.file_path),
    name: row.file_name || basename(row.file_path),
    capabilityUrl: row.capability_url,
    filePath: row.file_path,
  }));
  // Holds the path of every document row, also of one whose file turns out to be unreadable. A
  // link to such a path is not listed separately.
  const covered = new Set(documents.map(({ filePath }) => filePath));
  const links = primaryFirst(primaryId, linkRows(primaryId))
    .filter((row) => !covered.has(row.file_path))
    .map((row) => ({
      docKey: linkKey(row),
      invoiceId: null,
      linkId: row.id,
      transferId: networkId(row.managed_client_id, row.transfer_id),
      mime: mimeFor(row.file_path),
      name: row.display_name || basename(row.file_path),
      capabilityUrl: null,
      filePath: row.file_path,
    }));
  return [...documents, ...links];
}

/** One for each key: the first that can be read. */
export async function collectLanternwickDocuments(mcId: number, uid: string): Promise<LanternwickDocFile[]> {
  const byKey = new Map<string, LanternwickDocFile>();
  // Starts from the primary whichever of the company's banks was passed, so that `primaryFirst`
  // ranks the rows the same way for all of them.
  const named = await inTurns(fromSnapshot(namedFiles(primaryOf(mcId))));
  const add = (files: UnreadFile[]) => {
    for (const file of files) {
      // A key that is already taken skips the hashing. A file that cannot be read leaves its key
      // free, so a later file with the same key can still fill it.
      const hash = !byKey.has(file.docKey) && hashFile(file.filePath);
      if (hash) byKey.set(file.docKey, { ...file, ...hash, locator: docLocator(uid, file.docKey) });
    }
  };
  // Kept one by one, each new hash would write five pages.
  await inSlices(named, FILES_PER_TURN, (files) => transaction(() => add(files)));
  return [...byKey.values()];
}

/** Of rows that share a path, the latest counts. */
function* invoiceDocKeysByPath(mcId: number): Steps<Map<string, string>> {
  // Relies on `documentRows` being sorted by id: a Map keeps the last value given for a key, so
  // the row with the highest id wins.
  return new Map((yield* documentRows(mcId)).map((row) => [row.file_path, documentKey(row)]));
}

/**
 * Gives each link the key under which its file is listed: the document's if one has the same path,
 * otherwise the link's own, formed by the same `linkKey` as in `namedFiles`. A link without a file
 * gets null.
 */
export function* loadLinks(mcId: number): Steps<(TransactionLink & { docKey: string | null })[]> {
  const keys = yield* invoiceDocKeysByPath(mcId);
  return listClientLinks(mcId).map((link) => ({
    ...link,
    docKey: link.file_path ? (keys.get(link.file_path) ?? linkKey(link)) : null,
  }));
}
