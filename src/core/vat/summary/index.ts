/** The VAT summaries of a company's documents: for a period, and for the receipts of a cash book. */
import { resolveDocRef } from '#core/documents/consolidate/identity';
import { rowToStored, type StoredDocument } from '#core/documents/ingest/stored';
import { invoicesOfDays } from '#core/documents/lists';
import { type DocumentRow, documentRow } from '#core/documents/rows';
import { primaryOf, scopeIds, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { indexBy, uniqueBy } from '#shared/collections';
import { round2 } from '#shared/money';
import { parseTxnKey, txnKey } from '#shared/txn-key';
import { normalizeCountryCode } from '../law/countries';
import { computeVatSummary, type Directions, sumRows, type VatReport, type VatRow } from './compute';

export interface PeriodVatReport extends VatReport {
  /** By currency, the VAT owed on purchases under reverse charge. No invoice shows it, yet its deduction is counted. */
  selfAssessed: Record<string, number>;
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

/** Two banks may use the same transfer id, so while summing, transactions go by their keys. */
function companyVatSummary(mcId: number, from: string, to: string, view: Directions): VatReport {
  const documents = invoicesOfDays(mcId, from, to, { company: true });
  const stored = scopeIds(mcId).flatMap((id) =>
    ledgerDirections(id, documents).map(
      ([transferId, direction]): DirectionEntry => [txnKey(id, transferId), direction],
    ),
  );
  const shown = Object.entries(view).map(
    ([key, direction]): DirectionEntry => [parseTxnKey(key) ? key : txnKey(mcId, key), direction],
  );
  const keyed = documents.map((doc) => ({
    ...doc,
    linkedTransferId: doc.linkedTransferId && txnKey(doc.linkedTransferMc ?? doc.managedClientId, doc.linkedTransferId),
  }));
  const report = computeVatSummary(keyed, from, to, Object.fromEntries([...stored, ...shown]), homeCountryOf(mcId));
  const byId = indexBy(documents, (doc) => doc.id);
  for (const row of report.rows) row.linkedTransferId = byId.get(row.id)?.linkedTransferId ?? null;
  return report;
}

export function selfAssessedOn(rows: readonly VatRow[]): Record<string, number> {
  const decided = rows.filter(({ bucket, vatClaimStatus }) => bucket === 'input' && vatClaimStatus !== 'pending');
  const sums = sql<{ currency: string; vat: number }>(
    `SELECT COALESCE(body ->> 'currency', 'EUR') AS currency, TOTAL(body ->> '$.totals.selfAssessedOutput') AS vat
     FROM vat_determinations WHERE invoice_id IN (SELECT value FROM json_each(?)) GROUP BY 1 HAVING vat != 0`,
  ).all(JSON.stringify(decided.map(({ id }) => id)));
  return Object.fromEntries(sums.map(({ currency, vat }) => [currency, round2(vat)]));
}

/** In which state's return each document was found to be due or deducted. */
export function statesFiledIn(rows: readonly VatRow[]): Map<number, string> {
  const found = sql<{ id: number; state: string | null }>(
    `SELECT invoice_id AS id, (
       SELECT line.value ->> 'recoveryCountry' FROM json_each(body, '$.lines') AS line
       WHERE line.value ->> 'recovery' = 'return' AND line.value ->> 'recoveryCountry' <> '' LIMIT 1
     ) AS state
     FROM vat_determinations WHERE invoice_id IN (SELECT value FROM json_each(?))`,
  ).all(JSON.stringify(rows.map(({ id }) => id)));
  return new Map(found.flatMap(({ id, state }) => (state ? [[id, state]] : [])));
}

/** What is filed in one state's return. What belongs to no other state is filed at home. */
export function vatReportOfState(mcId: number, report: VatReport, code: string): PeriodVatReport {
  const [state, home] = [code, homeCountryOf(mcId)].map(normalizeCountryCode);
  const determined = statesFiledIn(report.rows);
  const rows = report.rows.filter(({ id, bucket, vatAmount, placeOfSupplyCountry }) => {
    const taxedIn = bucket === 'output' && vatAmount ? placeOfSupplyCountry : null;
    const filedIn = normalizeCountryCode(determined.get(id) ?? taxedIn) ?? home;
    return !filedIn || filedIn === state;
  });
  return { summary: { ...report.summary, ...sumRows(rows, home) }, rows, selfAssessed: selfAssessedOn(rows) };
}

function bankVatSummary(mcId: number, from: string, to: string, view: Directions): VatReport {
  const documents = invoicesOfDays(mcId, from, to);
  const directions = { ...Object.fromEntries(ledgerDirections(mcId, documents)), ...view };
  return computeVatSummary(documents, from, to, directions, homeCountryOf(mcId));
}

/** `view` holds the directions of transactions that the caller has before it; they overrule the ledger's. */
export function vatSummary(mcId: number, from: string, to: string, view: Directions = {}): PeriodVatReport {
  const report = (scopeIds(mcId).length > 1 ? companyVatSummary : bankVatSummary)(mcId, from, to, view);
  return { ...report, selfAssessed: selfAssessedOn(report.rows) };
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
  return computeVatSummary(documents, '0000-01-01', '9999-12-31', directions, homeCountryOf(primaryOf(mcId)));
}
