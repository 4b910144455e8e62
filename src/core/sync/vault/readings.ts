/** With the log on, documents come through it and only their readings through the vault. Either may arrive first. */

import { TYPED_VERSION } from '#core/ai/reading/version';
import { isSha } from '#core/base/hash';
import { inTurns, type Steps } from '#core/base/steps';
import { isWagesPaper } from '#core/documents/rights';
import type { VaultContext } from '#core/network/vault/state';
import { fromSnapshot, transaction } from '#core/store/db';
import { type JsonRecord, text } from '#shared/values';
import { betterReading, onlyReading, readingScore } from './apply/conflicts';
import { fillLateColumns } from './apply/late-columns';
import { countWrite, type Merge, type Origin, originOfForeign, startMerge } from './apply/merge';
import { findLocal, type LocalRow, rowsWhere, takeVaultUid, writeRow } from './apply/rows';
import { rowsOfClients } from './build/select';
import { findLateDocuments } from './document-refs';
import { ensureVaultUids } from './maps';
import { keyOf, type RowEntry, rowHash } from './parts';
import {
  dropForeign,
  foreignRows,
  isLiveKey,
  type ShadowEntry,
  saveShadow,
  setAside,
  shadowOf,
  shadowsOf,
} from './shadow';
import { columnsOf, DOCUMENTS, READING_COLUMNS, specOf } from './tables';
import { BANK, type TableSpec } from './tables/specs';

const PARKED = 'reading: its document comes through the log';
const READING_SHADOW = 'parsed_invoices#reading';
const ROWS_PER_STEP = 250;

/** What VAT can be claimed each Mac finds by itself. A colleague's older answer must not take the place of its own. */
const SHARED_READING = READING_COLUMNS.filter((column) => !column.startsWith('vat_claim'));

/** Payroll's own device checks none of its papers. If checks made elsewhere were news, the two would answer each other for ever. */
const SHARED_OF_WAGES = SHARED_READING.filter((column) => !/^(ai|fiscal|strict)_/.test(column));

function readingOf(row: JsonRecord): JsonRecord {
  const columns = isWagesPaper(row) ? SHARED_OF_WAGES : SHARED_READING;
  return Object.fromEntries(columns.map((column) => [column, row[column] ?? null]));
}

function readingHash(row: JsonRecord): string {
  return rowHash(readingOf(row));
}

function everRead(row: JsonRecord): boolean {
  return Boolean(row.vision_parsed_at || row.reader_version);
}

/** A document's reading is agreed apart from the rest of its row. */
export function readingShadow(key: string, document: JsonRecord, bank: string | null): ShadowEntry {
  return { tbl: READING_SHADOW, rkey: key, hash: readingHash(document), bank };
}

/** Notes a reading as it came. What only a later release has read of the document travels on with what is read here. */
export function agreeOnReading({ uid }: VaultContext, key: string, incoming: JsonRecord, bank: string | null): void {
  const columns = columnsOf(DOCUMENTS);
  const later = Object.entries(incoming).filter(([column]) => column !== BANK && !columns.has(column));
  saveShadow(uid, readingShadow(key, incoming, bank), Object.fromEntries(later));
}

/** By document. */
export function* laterReadings({ uid }: VaultContext): Steps<Map<string, JsonRecord | null>> {
  const shadows = yield* shadowsOf(uid, READING_SHADOW);
  return new Map([...shadows].map(([key, { extras }]) => [key, extras]));
}

function readableDocuments(ctx: VaultContext): TableSpec | null {
  const spec = specOf(DOCUMENTS);
  return spec && ctx.areas.has(spec.area) ? spec : null;
}

function findByContent(merge: Merge, spec: TableSpec, incoming: JsonRecord): LocalRow | undefined {
  const content = text(incoming.content_sha256 || incoming.file_hash).toLowerCase();
  if (!isSha(content)) return undefined;
  return rowsWhere(merge, spec, "lower(coalesce(nullif(content_sha256, ''), file_hash)) = ?", [content])[0];
}

function documentHere(merge: Merge, origin: Origin, incoming: JsonRecord): LocalRow | null {
  const { spec, mcId } = origin;
  const { vault_uid, capability_id, file_hash } = incoming;
  const identity = {
    managed_client_id: mcId,
    vault_uid,
    capability_id,
    ...(!text(file_hash).includes(':uid:') && { file_hash }),
  };
  const found = findLocal(merge, origin, identity) ?? findByContent(merge, spec, incoming);
  if (!found) return null;
  const ownUid = text(found.row.vault_uid);
  if (!vault_uid || vault_uid === ownUid) return found;
  const isAnotherRow = isLiveKey(merge.ctx.uid, DOCUMENTS, ownUid);
  return isAnotherRow ? null : takeVaultUid(merge, spec, found, vault_uid);
}

function isTyped({ reader_version }: JsonRecord): boolean {
  return reader_version === TYPED_VERSION;
}

function takesReading({ ctx, report }: Merge, key: string, local: JsonRecord, incoming: JsonRecord): boolean {
  const only = onlyReading(local, incoming);
  if (only) return only === incoming;
  const agreed = shadowOf(ctx.uid, READING_SHADOW, key)?.hash;
  if (agreed === rowHash(incoming)) return false;
  if (agreed !== rowHash(local)) {
    report.conflicts += 1;
    // What people type also travels in the log, which knows whose came first.
    if (isTyped(local) && isTyped(incoming)) return false;
    if (betterReading(local, incoming) === local) return false;
  }
  return everRead(incoming) || !everRead(local);
}

function settle({ ctx }: Merge, { bank }: Origin, key: string, incoming: JsonRecord): void {
  agreeOnReading(ctx, key, incoming, bank);
  dropForeign(ctx.uid, DOCUMENTS, key);
}

export function mergeReading(merge: Merge, origin: Origin, { k: key, v: incoming }: RowEntry): void {
  const { ctx, report } = merge;
  if (!incoming) {
    // It is the log that deletes documents.
    report.kept += 1;
    return;
  }
  const found = documentHere(merge, origin, incoming);
  if (!found) {
    setAside(ctx.uid, { tbl: DOCUMENTS, rkey: key, part: origin.part, row: incoming, reason: PARKED });
    report.foreign += 1;
    return;
  }
  const document = fillLateColumns(merge, origin, found, shadowOf(ctx.uid, READING_SHADOW, key));
  const [ours, theirs] = [readingOf(document.row), readingOf(incoming)];
  // What a payslip says is payroll's, and decides whether a payment can be its own.
  const stands = isWagesPaper(document.row) && onlyReading(ours, theirs) === null;
  if (rowHash(ours) === rowHash(theirs)) {
    report.unchanged += 1;
  } else if (!stands && takesReading(merge, key, ours, theirs)) {
    writeRow(origin, theirs, document);
    countWrite(report, DOCUMENTS, 'updated');
    report.touchedDocs.push(Number(document.row.id));
  } else {
    report.kept += 1;
  }
  settle(merge, origin, key, incoming);
}

function adoptReading(merge: Merge, origin: Origin, key: string, parked: JsonRecord): boolean {
  const document = documentHere(merge, origin, parked);
  if (!document) return false;
  const { row } = document;
  const only = onlyReading(row, parked);
  const isBetterHere = everRead(row) && (!everRead(parked) || readingScore(row) > readingScore(parked));
  const localStays = only ? only === row : isWagesPaper(row) || isBetterHere;
  if (!localStays && readingHash(row) !== readingHash(parked)) {
    writeRow(origin, readingOf(parked), document);
    merge.report.touchedDocs.push(Number(row.id));
  }
  settle(merge, origin, key, parked);
  return true;
}

/** Places the readings whose documents have come meanwhile. Answers how many, and the documents that they changed. */
export function adoptParkedReadings(ctx: VaultContext): { placed: number; changed: number[] } {
  const spec = readableDocuments(ctx);
  const parked = foreignRows(ctx.uid, DOCUMENTS).filter(({ reason }) => reason === PARKED);
  if (!spec || parked.length === 0) return { placed: 0, changed: [] };
  const merge = startMerge(ctx);
  let placed = 0;
  for (const reading of parked) {
    const origin = originOfForeign(merge, spec, reading);
    if (origin && transaction(() => adoptReading(merge, origin, reading.rkey, reading.row))) placed += 1;
  }
  if (placed > 0) findLateDocuments(ctx.uid, merge.maps);
  return { placed, changed: merge.report.touchedDocs };
}

function* hasNews(spec: TableSpec, ctx: VaultContext): Steps<boolean> {
  const shadows = yield* shadowsOf(ctx.uid, READING_SHADOW);
  let looked = 0;
  for (const row of rowsOfClients(spec, ctx)) {
    const agreed = shadows.get(keyOf(spec, row));
    if (agreed ? agreed.hash !== readingHash(row) : row.source !== 'network' || everRead(row)) return true;
    if (++looked % ROWS_PER_STEP === 0) yield;
  }
  return false;
}

/** The tables with a reading that the vault does not have yet. */
export async function readingsToSend(ctx: VaultContext): Promise<Set<string>> {
  ensureVaultUids(ctx);
  const spec = readableDocuments(ctx);
  return new Set(spec && (await inTurns(fromSnapshot(hasNews(spec, ctx)))) ? [DOCUMENTS] : []);
}
