/** A frozen run is kept exactly as the person saw it, with its figures signed. Nothing changes or removes it. */

import { randomUUID } from 'node:crypto';
import { defer } from '#core/base/background';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import { ensureVaultUid } from '#core/documents/rows';
import { getStatementPublicKey, signStatementMessage } from '#core/identity/statement-keys/install-key';
import { uidOf } from '#core/network/company-calls';
import { verifyB64 } from '#core/network/ed25519';
import { handOffFrozenRun } from '#core/payments/bills/filing';
import { assertHasArrived } from '#core/sharing/arrival';
import { markDirtyLazy } from '#core/sharing/changed';
import { primaryOf } from '#core/store/companies';
import { placeholders, sql, transaction } from '#core/store/db';
import { bringToDisk } from '#core/store/on-disk';
import { nowIso } from '#shared/clock';
import { localDay } from '#shared/days';
import { errorText } from '#shared/errors';
import { listOf, optional, shaped } from '#shared/shapes';
import { isOneOf, isRecord, numberOr, oneOf, parseJson, text } from '#shared/values';
import { FILINGS } from '../profile/record';
import { type Period, UNDECIDED, type VatRunItems, type VatRunPreview, type VatRunSummary } from '../runs/record';
import { tellOfRun } from './told';

export const VAT_RUN_FORMAT = 'tolvik-vat-run/1';

export interface FrozenRunSummary extends VatRunSummary {
  /** "VR-YYYYMMDD-XXXXXXXX". */
  runId: string;
  createdAt: string;
  /** Null, like the signer's key, when the statement key could not be used. */
  signature: string | null;
  createdBy: string | null;
  signerKey: string | null;
}

export interface FrozenRun {
  summary: FrozenRunSummary;
  items: VatRunItems;
}

export type RunVerification = { signed: false; valid: null } | { signed: true; valid: boolean };

function signedMessage(run: FrozenRunSummary, mcId: number): string {
  return JSON.stringify({
    t: VAT_RUN_FORMAT,
    run: run.runId,
    company: uidOf(mcId),
    from: run.from,
    to: run.to,
    at: run.createdAt,
    inputs: run.inputsHash,
    engine: run.engineVersion,
    law: run.lawVersion,
    returns: run.returns.map(({ country, currency, netDue }) => [country, currency, netDue]),
    refunds: run.refunds.map(({ country, route, currency, vat }) => [country, route, currency, vat]),
    ec: run.ecSales.map(({ customerVat, kind, net }) => [customerVat, kind, net]),
    docs: run.documents,
    gaps: run.gaps.length,
  });
}

function signedIfPossible(run: FrozenRunSummary): FrozenRunSummary {
  try {
    return {
      ...run,
      signature: signStatementMessage(signedMessage(run, run.mcId)),
      signerKey: getStatementPublicKey(),
    };
  } catch (error) {
    log.warn(`[vat] run ${run.runId} is kept unsigned — ${errorText(error, 120)}`);
    return run;
  }
}

/** Not those whose VAT waits for a person, or for the return of a state that takes none for these days. */
function filedWith({ summary, items }: VatRunPreview): number[] {
  const others = summary.returns.filter(({ otherFiling }) => otherFiling).flatMap(({ lines }) => lines);
  const waiting = new Set(others.flatMap(({ documents }) => documents));
  return items.documents.flatMap(({ invoiceId, status }) =>
    waiting.has(invoiceId) || isOneOf(status, UNDECIDED) ? [] : invoiceId,
  );
}

/** Once it resolves, the run outlives a power cut. */
export async function freezeVatRun(mcId: number, preview: VatRunPreview, by: string | null): Promise<FrozenRunSummary> {
  const primary = primaryOf(mcId);
  assertHasArrived(primary);
  const createdAt = nowIso();
  const runId = `VR-${createdAt.slice(0, 10).replaceAll('-', '')}-${randomUUID().slice(0, 8).toUpperCase()}`;
  const run = signedIfPossible({
    ...preview.summary,
    mcId: primary,
    runId,
    createdAt,
    signature: null,
    createdBy: by,
    signerKey: null,
  });
  const insert = sql(`
    INSERT INTO vat_runs
      (run_id, managed_client_id, period_from, period_to, created_at, created_by, summary, items, inputs_hash, signature, signer_key)
    VALUES (:runId, :mcId, :from, :to, :createdAt, :createdBy, :summary, :items, :inputsHash, :signature, :signerKey)
  `);
  transaction(() => {
    const documents = preview.items.documents.map((document) => {
      return { ...document, ref: document.ref || ensureVaultUid(document.invoiceId) };
    });
    insert.run({ ...run, summary: JSON.stringify(run), items: JSON.stringify({ ...preview.items, documents }) });
    tellOfRun(runId);
  });
  markDirtyLazy(primary, 'vat-run');
  // A colleague may be about to keep the same.
  defer('[vat] sharing the run', () => signals().rowsTyped(primary));
  await bringToDisk();
  handOffFrozenRun(primary, filedWith(preview), runId, run.from, run.to);
  return run;
}

function isSummary(value: unknown): value is FrozenRunSummary {
  return isRecord(value) && [value.returns, value.refunds, value.ecSales, value.gaps].every(Array.isArray);
}

function isItems(value: unknown): value is VatRunItems {
  return isRecord(value) && [value.documents, value.transactions].every(Array.isArray);
}

/** Newest first. */
export function listVatRuns(mcId: number): FrozenRunSummary[] {
  const summaries = sql<string>(
    'SELECT summary FROM vat_runs WHERE managed_client_id = ? ORDER BY created_at DESC, rowid DESC',
  );
  return summaries.pluck().all(primaryOf(mcId)).map(parseJson).filter(isSummary);
}

const asNumber = (value: unknown) => numberOr(value, 0);
const asFiling = (value: unknown) => oneOf(value, FILINGS) ?? undefined;

/** Also of a run that an older release has kept. */
const filingsOf = shaped({
  returns: listOf(shaped({ country: text, currency: text, netDue: asNumber, otherFiling: optional(asFiling) })),
  refunds: listOf(shaped({ country: text, currency: text, vat: asNumber })),
});

/** A run that was kept before its days were over was a look at them, and no return. */
export const wasLook = ({ createdAt, to }: FrozenRunSummary) => localDay(Date.parse(createdAt)) <= to;

/** Picks the runs of a period that were no such look. */
export const IS_RETURN_OF = "period_from = ? AND period_to = ? AND date(created_at, 'localtime') > period_to";

/** What the newest run files that was kept for exactly these days. */
export function keptFilings(mcIds: readonly number[], { from, to }: Period) {
  const query = sql<{ summary: string; signature: string | null }>(`
    SELECT summary, signature FROM vat_runs
    WHERE managed_client_id IN (${placeholders(mcIds)}) AND ${IS_RETURN_OF}
    ORDER BY created_at DESC, rowid DESC LIMIT 1`);
  const run = query.get(...mcIds, from, to);
  return run ? { ...filingsOf(parseJson(run.summary)), signed: Boolean(run.signature) } : null;
}

export function companyOfVatRun(runId: string): number | null {
  return sql<number>('SELECT managed_client_id FROM vat_runs WHERE run_id = ?').pluck().get(runId) ?? null;
}

export function getVatRun(runId: string): FrozenRun | null {
  const row = sql<{ summary: string; items: string }>('SELECT summary, items FROM vat_runs WHERE run_id = ?').get(
    runId,
  );
  const summary = parseJson(row?.summary);
  const items = parseJson(row?.items);
  return isSummary(summary) && isItems(items) ? { summary, items } : null;
}

/**
 * The company is taken from the row: the id inside the summary means something only on the device that signed. So is the
 * key, which stays the one that the run first came with: whoever edits a summary could sign it anew and name their own.
 */
export function verifyVatRun(runId: string): RunVerification {
  const row = sql<{ mcId: number; summary: string; signerKey: string | null }>(
    'SELECT managed_client_id AS mcId, summary, signer_key AS signerKey FROM vat_runs WHERE run_id = ?',
  ).get(runId);
  const run = parseJson(row?.summary);
  if (!row?.signerKey || !isSummary(run) || !run.signature) return { signed: false, valid: null };
  try {
    return { signed: true, valid: verifyB64(signedMessage(run, row.mcId), run.signature, row.signerKey) };
  } catch {
    // Figures so damaged that no message can be made of them are not the ones that were signed.
    return { signed: true, valid: false };
  }
}
