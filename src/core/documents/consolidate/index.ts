/** Keeps one row for each document, however many channels brought it. */

import { emit } from '#bridge/events';
import { background, backgroundAfter, defer } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import { inTurns, mapInSteps, type Steps } from '#core/base/steps';
import { scheduleAllocation } from '#core/ledger/allocations';
import { writeBackupInSteps } from '#core/store/backups';
import { lite, primaryOf, scopeSql } from '#core/store/companies';
import { db, fromSnapshot, sql } from '#core/store/db';
import { unique } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { contentKey, nameKey } from '#shared/papers/kinship';
import { paidPeriod } from '#shared/payroll/periods';
import { text } from '#shared/values';
import { scheduleComplianceRecompute } from '../compliance';
import { SEPARATE_DOCUMENTS } from '../links/decisions';
import type { DocumentRow, LinkRow } from '../rows';
import { mergeDocumentInto } from './fold';
import { fillContentHashes } from './identity';
import { isBetterCopy, SAME_FILE } from './keys';

const HASHES_BEFORE_A_FOLD = 5000;
const ROWS_PER_STEP = 200;

export interface Consolidation {
  merged: number;
  /** Of those, the copies of the same file, and the other files of the same invoice. */
  byContent: number;
  byInvoice: number;
  /** The keepers. */
  touched: number[];
}

interface Pass {
  keyOf(row: DocumentRow): string | null;
  reason: string;
  counts: 'byContent' | 'byInvoice';
}

/** A row that says whether a person has kept it from being folded into a likeness. */
type Candidate = DocumentRow & { isSeparate: number };

const PASSES: Pass[] = [
  { keyOf: (row) => row.content_sha256, reason: SAME_FILE, counts: 'byContent' },
  { keyOf: (row) => contentKey(row), reason: 'the same invoice (supplier, number, total, date)', counts: 'byInvoice' },
  {
    // Two people may both issue a payslip, and the salary names one of the two papers.
    keyOf: (row) => (paidPeriod(text(row.invoice_number)) ? null : nameKey(row)),
    reason: 'the same invoice (supplier name, number, total, date)',
    counts: 'byInvoice',
  },
];

const state = perRun(() => ({ backup: null as Promise<void> | null, due: new Set<number>() }));

function nothingFolded(): Consolidation {
  return { merged: 0, byContent: 0, byInvoice: 0, touched: [] };
}

function eachRow(mcId: number): Iterable<Candidate> {
  const scope = scopeSql(mcId);
  const query = `SELECT *, id IN (${SEPARATE_DOCUMENTS}) AS isSeparate FROM parsed_invoices WHERE ${scope.sql}`;
  return sql<Candidate>(query).iterate(...scope.args);
}

function companyRows(mcId: number): Candidate[] {
  return [...eachRow(mcId)].sort((one, other) => one.id - other.id);
}

/** What the copies of one document share in this pass. */
function groupOf(row: Candidate, pass: Pass): string | null {
  return row.isSeparate && pass.reason !== SAME_FILE ? null : pass.keyOf(row);
}

function primariesOf(mcIds: readonly number[]): number[] {
  return unique((mcIds.length > 0 ? mcIds : lite().map((client) => client.id)).map(primaryOf));
}

/** Whether a fold would find anything. Mostly it would not, and this look keeps no row in memory. */
function* anyCopies(mcIds: readonly number[]): Steps<boolean> {
  for (const primaryId of primariesOf(mcIds)) {
    const rows = yield* mapInSteps(eachRow(primaryId), ROWS_PER_STEP, (row) =>
      PASSES.map((pass) => groupOf(row, pass)),
    );
    const groupsByPass = PASSES.map((_pass, index) => rows.flatMap((groups) => groups[index] ?? []));
    if (groupsByPass.some((groups) => new Set(groups).size < groups.length)) return true;
  }
  return false;
}

function foldsOf(rows: Candidate[], pass: Pass): { keeperId: number; mergedId: number }[] {
  const groups = Map.groupBy(rows, (row) => groupOf(row, pass));
  groups.delete(null);
  return [...groups.values()].flatMap((copies) => {
    const keeper = copies.reduce((best, row) => (isBetterCopy(row, best) ? row : best));
    return copies.filter((row) => row !== keeper).map((row) => ({ keeperId: keeper.id, mergedId: row.id }));
  });
}

function consolidateCompany(mcId: number, dryRun: boolean, result: Consolidation): void {
  let rows = companyRows(mcId);
  for (const pass of PASSES) {
    const folds = foldsOf(rows, pass);
    for (const { keeperId, mergedId } of folds) {
      if (!dryRun && !mergeDocumentInto(keeperId, mergedId, pass.reason)) continue;
      result.merged++;
      result[pass.counts]++;
      result.touched.push(keeperId);
    }
    const gone = new Set(folds.map((fold) => fold.mergedId));
    if (gone.size > 0) rows = companyRows(mcId).filter((row) => !gone.has(row.id));
  }
}

/** Folds the copies in the companies of these managed clients, or in all. It makes no backup: see `consolidateNow`. */
export function consolidateDocuments(mcIds: readonly number[] = [], { dryRun = false } = {}): Consolidation {
  fillContentHashes(HASHES_BEFORE_A_FOLD);
  const result = nothingFolded();
  for (const primaryId of primariesOf(mcIds)) consolidateCompany(primaryId, dryRun, result);
  return { ...result, touched: unique(result.touched) };
}

async function backUp(): Promise<void> {
  log.info(`[documents] backup written to ${await writeBackupInSteps(db(), 'document-merge')}`);
}

async function ensureBackup(): Promise<boolean> {
  const current = state();
  current.backup ??= backUp();
  try {
    await current.backup;
    return true;
  } catch (error) {
    current.backup = null;
    log.warn(`[documents] backup failed — nothing merged: ${errorText(error, 200)}`);
    return false;
  }
}

/** Brings what rests on these documents up to date. */
export function afterFold(touched: number[]): void {
  const ids = JSON.stringify(touched);
  const banks = sql<number>(
    'SELECT DISTINCT managed_client_id FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(?))',
  );
  for (const mcId of banks.pluck().all(ids)) {
    emit('reconcileChanged', mcId);
    defer('[documents] VAT pass', () => signals().documentsFolded(mcId));
  }
  const payments = sql<Pick<LinkRow, 'managed_client_id' | 'transfer_id'>>(`
    SELECT DISTINCT managed_client_id, transfer_id FROM document_links
    WHERE invoice_id IN (SELECT value FROM json_each(?))
  `).all(ids);
  for (const [mcId, ofBank] of Map.groupBy(payments, (payment) => payment.managed_client_id)) {
    const transferIds = ofBank.map((payment) => payment.transfer_id);
    background('[documents] allocation', () => scheduleAllocation(mcId, transferIds));
    background('[documents] compliance', () => scheduleComplianceRecompute(mcId));
  }
}

/** Consolidates safely: nothing is folded before a backup has been written during this launch. */
export async function consolidateNow(mcIds: readonly number[] = []): Promise<Consolidation> {
  fillContentHashes(HASHES_BEFORE_A_FOLD);
  if (!(await inTurns(fromSnapshot(anyCopies(mcIds)))) || !(await ensureBackup())) return nothingFolded();
  const result = consolidateDocuments(mcIds);
  const { merged, byContent, byInvoice, touched } = result;
  log.info(
    `[documents] ${merged} copies folded into their records (${byContent} the same file, ${byInvoice} the same invoice)`,
  );
  background('[documents] follow-up of a fold', () => afterFold(touched));
  return result;
}

/** Requests that come while one waits join it, whatever their own delay. */
export function scheduleConsolidate(mcId: number, delayMs = 4 * SECOND_MS): void {
  const { due } = state();
  if (due.size === 0) {
    backgroundAfter(delayMs, '[documents] fold', () => {
      const mcIds = [...due];
      due.clear();
      return consolidateNow(mcIds);
    });
  }
  due.add(mcId);
}
