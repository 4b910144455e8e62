/** The VAT summaries of a company's documents: for a period, and for the receipts of a cash book. */
import { atOnce } from '#core/base/steps';
import { resolveDocRef } from '#core/documents/consolidate/identity';
import { rowToStored, type StoredDocument } from '#core/documents/ingest/stored';
import { invoicesOfDays } from '#core/documents/lists';
import { type DocumentRow, documentRow } from '#core/documents/rows';
import { primaryOf, scopeIds, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { indexBy, uniqueBy } from '#shared/collections';
import { linkedTxnKey, parseTxnKey, txnKey } from '#shared/txn-key';
import { keptFilings } from '../frozen-runs';
import { EARLIEST_DAY, LATEST_DAY } from '../linked-documents';
import { getVatProfile } from '../profile';
import { loadDeterminations } from '../runs/answers';
import { type Filings, filedById, filingsOf, positionsOf, type VatPosition } from '../runs/filings';
import { countedDocuments } from '../runs/period';
import type { Period, ReturnDraft } from '../runs/record';
import { computeVatSummary, type Directions, type FiledById, type VatReport } from './compute';

/** A period's documents, with what its run files of them. */
export interface PeriodVatReport extends VatReport {
  filings: Filings;
  /** What the returns come to, by currency. */
  positions: VatPosition[];
  /** The returns of the run that was kept for these days. What came or changed since is not in them. */
  kept: Pick<ReturnDraft, 'currency' | 'netDue'>[] | null;
}

type DirectionEntry = [key: string, direction: Directions[string]];

/** Of the payments that the documents name. */
function ledgerDirections(mcId: number, documents: StoredDocument[]): DirectionEntry[] {
  const transferIds = documents.flatMap(({ linkedTransferId }) => linkedTransferId ?? []);
  return sql<{ transfer_id: string; direction: string | null }>(
    `SELECT transfer_id, direction FROM json_each(?) AS wanted
     CROSS JOIN bank_transactions ON managed_client_id = ? AND transfer_id = wanted.value`,
  )
    .all(JSON.stringify(transferIds), mcId)
    .map((row) => [row.transfer_id, row.direction]);
}

function homeCountryOf(mcId: number): string | null {
  return managed.get(mcId)?.vat_country ?? null;
}

/** The documents to sum: those that the run counts, and those of its days that nobody has judged yet. */
function documentsOf(mcId: number, { from, to }: Period, counted: FiledById, company: boolean): StoredDocument[] {
  const documents = invoicesOfDays(mcId, from, to, { company, also: new Set(counted.keys()) });
  const judged = new Set(
    sql<number>('SELECT invoice_id FROM vat_determinations WHERE invoice_id IN (SELECT value FROM json_each(?))')
      .pluck()
      .all(JSON.stringify(documents.map(({ id }) => id))),
  );
  return documents.filter(({ id, issueDate }) => !issueDate || counted.has(id) || !judged.has(id));
}

/** Two banks may use the same transfer id, so while summing, transactions go by their keys. */
function companyVatSummary(mcId: number, period: Period, filed: FiledById, view: Directions): VatReport {
  const documents = documentsOf(mcId, period, filed, true);
  const stored = scopeIds(mcId).flatMap((id) =>
    ledgerDirections(id, documents).map(
      ([transferId, direction]): DirectionEntry => [txnKey(id, transferId), direction],
    ),
  );
  const shown = Object.entries(view).map(
    ([key, direction]): DirectionEntry => [parseTxnKey(key) ? key : txnKey(mcId, key), direction],
  );
  const keyed = documents.map((doc) => ({ ...doc, linkedTransferId: linkedTxnKey(doc) }));
  const directions = Object.fromEntries([...stored, ...shown]);
  const report = computeVatSummary(keyed, period, { directions, filed, homeCountry: homeCountryOf(mcId) });
  const byId = indexBy(documents, (doc) => doc.id);
  for (const row of report.rows) row.linkedTransferId = byId.get(row.id)?.linkedTransferId ?? null;
  return report;
}

function bankVatSummary(mcId: number, period: Period, filed: FiledById, view: Directions): VatReport {
  const documents = documentsOf(mcId, period, filed, false);
  const directions = { ...Object.fromEntries(ledgerDirections(mcId, documents)), ...view };
  return computeVatSummary(documents, period, { directions, filed, homeCountry: homeCountryOf(mcId) });
}

/**
 * `view` holds the directions of transactions that the caller has before it, which overrule the ledger's. They place the
 * documents whose side the run does not know.
 */
export function vatSummary(mcId: number, from: string, to: string, view: Directions = {}): PeriodVatReport {
  const primary = primaryOf(mcId);
  const profile = getVatProfile(primary);
  const counted = atOnce(countedDocuments(primary, { from, to }));
  const filings = filingsOf(counted, profile, { from, to });
  const charged = counted.filter(({ isPutAside }) => !isPutAside);
  const summarise = scopeIds(mcId).length > 1 ? companyVatSummary : bankVatSummary;
  return {
    ...summarise(mcId, { from, to }, filedById(charged, profile), view),
    filings,
    positions: positionsOf(filings.returns),
    kept: keptFilings(scopeIds(mcId), { from, to })?.returns ?? null,
  };
}

export interface CashReceipt {
  /** The document's program id. */
  doc: string | null;
  /** The id of the cash move. */
  move: string;
  date: string | null;
}

/** Of several rows with one program id the primary managed client's, else the first. A folded copy's is its keeper's. */
function rowsByProgramId(mcId: number, programIds: (string | null)[]): Map<string | null, DocumentRow> {
  const scope = scopeSql(mcId);
  const rows = sql<DocumentRow>(
    `SELECT * FROM parsed_invoices WHERE ${scope.sql} AND qzid IN (SELECT value FROM json_each(?))
     ORDER BY managed_client_id = ? DESC, id`,
  ).all(...scope.args, JSON.stringify(programIds), primaryOf(mcId));
  const byProgramId = new Map(uniqueBy(rows, (row) => row.qzid).map((row) => [row.qzid, row]));
  for (const programId of programIds) {
    const kept = byProgramId.has(programId) ? null : documentRow(resolveDocRef(mcId, programId) ?? 0);
    if (kept) byProgramId.set(programId, kept);
  }
  return byProgramId;
}

/** Each document counts once, as money out on its first move. Null when no receipt names a document. */
export function cashVatSummary(mcId: number, receipts: readonly CashReceipt[]): VatReport | null {
  const named = receipts.filter((receipt) => receipt.doc);
  if (named.length === 0) return null;
  const firsts = uniqueBy(named, (receipt) => receipt.doc);
  const programIds = firsts.map((receipt) => receipt.doc);
  const rows = rowsByProgramId(mcId, programIds);
  const found = firsts.flatMap(({ doc, move, date }) => {
    const row = rows.get(doc);
    const stored = row && rowToStored(row);
    return stored ? [{ ...stored, linkedTransferId: move, issueDate: stored.issueDate || date }] : [];
  });
  const documents = uniqueBy(found, (document) => document.id);
  const directions = Object.fromEntries(firsts.map(({ move }) => [move, 'out']));
  const primary = primaryOf(mcId);
  const ids = documents.map(({ id }) => id);
  const judged = atOnce(loadDeterminations(primary, ids));
  return computeVatSummary(
    documents,
    { from: EARLIEST_DAY, to: LATEST_DAY },
    { directions, filed: filedById(judged, getVatProfile(primary)), homeCountry: homeCountryOf(primary) },
  );
}
