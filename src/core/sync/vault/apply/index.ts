/** Merges parts from the vault into the company's tables. */

import type { VaultContext } from '#core/network/vault/state';
import { sql, transaction } from '#core/store/db';
import { getOrCreate, unique } from '#shared/collections';
import type { JsonRecord } from '#shared/values';
import { findLateDocuments, localDocumentRefs } from '../document-refs';
import { ensureVaultUids } from '../maps';
import { keyOf, type PartBody } from '../parts';
import { mergeReading } from '../readings';
import { foreignRows } from '../shadow';
import { columnsOf, DOCUMENTS, specOf, vaultCarries, vaultColumnsOf } from '../tables';
import { BANK, SPECS, type TableSpec } from '../tables/specs';
import { settleSent } from '../unanswered';
import { forgetImportedAgain, isFiledSince, isOfUnfiled } from '../unfiled';
import { DOCUMENT_MISSING } from '../without-document';
import { newlyClosed } from './closed-pay';
import { mergeRow, mergeTombstone } from './entries';
import { type ApplyReport, type Merge, originOf, originOfForeign, startMerge } from './merge';
import { computeAgain, leaveOutOfClosedPay, payToNewAccounts, tellOfUnpaid } from './pay';

export interface IncomingPart {
  name: string;
  body: PartBody;
  /** It only now became this device's, and holds history that the log does not bring. */
  isHistory?: boolean;
}

function applyPart(merge: Merge, spec: TableSpec, { name, body, isHistory }: IncomingPart, logOwns: boolean): void {
  const origin = originOf(merge, spec, name, body.bank);
  if (!origin) return;
  const isLogs = logOwns && !isHistory && !vaultCarries(spec.table);
  for (const entry of body.rows) {
    if ((isLogs && !isOfUnfiled(merge, spec.table, entry)) || isFiledSince(merge, spec.table, entry)) {
      if (vaultColumnsOf(spec.table) !== null) mergeReading(merge, origin, entry);
    } else if (entry.del) mergeTombstone(merge, origin, entry.k);
    else if (entry.v) mergeRow(merge, origin, entry.k, entry.v);
  }
}

/** A part that has not changed is never offered again, so what it left waiting is looked at in every merge. */
function placeWaitingRows(merge: Merge, spec: TableSpec): void {
  for (const waiting of foreignRows(merge.ctx.uid, spec.table)) {
    const hasCome = waiting.reason === DOCUMENT_MISSING && merge.maps.idOf(DOCUMENTS, waiting.row.invoice_id) !== null;
    const origin = (spec.needsLog || hasCome) && originOfForeign(merge, spec, waiting);
    if (origin) mergeRow(merge, origin, waiting.rkey, waiting.row);
  }
}

/** The document of a pair of own transfers may have arrived before the one that it points at. */
function resolveForwardRefs({ maps, report }: Merge): void {
  for (const id of report.touchedDocs) {
    const row = sql<JsonRecord>('SELECT external_ref FROM parsed_invoices WHERE id = ?').get(id);
    const { external_ref } = localDocumentRefs(row ?? {}, maps).resolved;
    if (external_ref) sql('UPDATE OR IGNORE parsed_invoices SET external_ref = ? WHERE id = ?').run(external_ref, id);
  }
}

/** One transaction. With `logOwns` documents come through the log, and only their readings are taken from here. */
export function applyParts(ctx: VaultContext, parts: readonly IncomingPart[], { logOwns = false } = {}): ApplyReport {
  ensureVaultUids(ctx);
  forgetImportedAgain(ctx);
  settleSent(
    ctx.uid,
    parts.map(({ body }) => body),
  );
  const merge = startMerge(ctx);
  if (parts.some(({ body }) => body.rows.length > 0)) merge.maps.readAll();
  for (const { body } of parts) {
    const keys = getOrCreate(merge.arriving, body.table, () => new Set<string>());
    for (const { k, v } of body.rows) if (v) keys.add(k);
  }
  merge.closedPay = newlyClosed(
    ctx,
    merge.maps,
    parts.map(({ body }) => body),
  );
  transaction(() => {
    for (const spec of SPECS.filter(({ area, table }) => ctx.areas.has(area) && columnsOf(table).size > 0)) {
      const ofTable = parts.filter(({ body }) => body.table === spec.table && body.area === spec.area);
      for (const part of ofTable) applyPart(merge, spec, part, logOwns);
      if (spec.needsDocument || spec.needsLog) placeWaitingRows(merge, spec);
      // What waits for a document comes after them. Where it arrives again, it is no longer noted as waiting.
      if (spec.table === DOCUMENTS) findLateDocuments(ctx.uid, merge.maps);
    }
    payToNewAccounts(merge);
    leaveOutOfClosedPay(merge);
    computeAgain(merge);
    tellOfUnpaid(merge);
    merge.report.touchedDocs = unique(merge.report.touchedDocs);
    resolveForwardRefs(merge);
    findLateDocuments(ctx.uid, merge.maps);
  });
  return merge.report;
}

/** The rows of a retired connection uid as rows of the one kept. What was deleted under the old one is not. */
export function rebankPart(body: PartBody, bank: string): PartBody {
  const spec = specOf(body.table);
  if (spec?.level !== 'bank') return { ...body, rows: [] };
  const moved = body.rows.flatMap(({ v }) => (v ? [{ ...v, [BANK]: bank }] : []));
  return { ...body, bank, rows: moved.map((v) => ({ k: keyOf(spec, v), v })).filter(({ k }) => k) };
}
