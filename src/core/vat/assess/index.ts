/** Runs the engine over a company's documents and keeps its answers, with a history of those it replaces. */
import { inTurns, promptly, type Steps } from '#core/base/steps';
import { paperToCompare } from '#core/documents/repeated-papers';
import type { DocumentRow } from '#core/documents/rows';
import { scopeSql } from '#core/store/companies';
import { sql, uncounted, writeInSteps } from '#core/store/db';
import { chunk, unique } from '#shared/collections';
import { text } from '#shared/values';
import { rounderFor } from '../amounts';
import { inputsHash, parseDetermination, type VatDetermination, type VatStatus } from '../determinations';
import { determineVat } from '../determine';
import { VAT_KB_VERSION } from '../law/countries';
import { assessedRows, assessmentContext, inputFor, sourceHashes } from './input';

export interface DeterminationWithHistory extends VatDetermination {
  /** Another paper that may be of the same purchase, for a person to compare. */
  compareWith: { invoiceId: number; vendor: string | null; number: string | null; date: string | null } | null;
  computedAt: string;
  /** Newest first. */
  history: { status: VatStatus; computedAt: string; supersededAt: string }[];
}

/** An answer as the claim columns of `parsed_invoices` hold it, which the document screens read. */
interface LegacyClaim {
  claimable: number;
  eligible: number;
  status: NonNullable<DocumentRow['vat_claim_status']>;
  flags: string[];
  reason: string;
}

const CLAIM_STATUS: Partial<Record<VatStatus, LegacyClaim['status']>> = {
  claimable: 'claimable',
  refund: 'claimable',
  review: 'pending',
  'not-read': 'pending',
};

const HISTORY_SHOWN = 20;
const LOOKED_AT_PER_STEP = 200;
const JUDGED_PER_STEP = 10;

export function legacyOf({ status, totals, direction, lines, summary, currency }: VatDetermination): LegacyClaim {
  const flags = [`vat:${status}`];
  if (status === 'not-read') flags.push('not-read');
  if (status === 'refund') {
    const recovered = lines.filter((line) => line.recoverable !== 0);
    flags.push(...unique(recovered.map((line) => `route:${line.recovery}:${line.recoveryCountry ?? ''}`)));
  }
  if (totals.selfAssessedOutput !== 0) flags.push('self-assessed');
  return {
    claimable: rounderFor(currency)(totals.deductibleInReturn + totals.refundable),
    eligible: direction === 'purchase' ? totals.vat : 0,
    status: CLAIM_STATUS[status] ?? 'none',
    flags,
    reason: summary,
  };
}

function keep(answer: VatDetermination): void {
  const { invoiceId, mcId, status, engineVersion, lawVersion } = answer;
  sql(`
    INSERT INTO vat_determination_history (invoice_id, managed_client_id, status, inputs_hash, body, computed_at, superseded_at)
    SELECT invoice_id, managed_client_id, status, inputs_hash, body, computed_at, CURRENT_TIMESTAMP
    FROM vat_determinations WHERE invoice_id = ?
  `).run(invoiceId);
  sql(`
    INSERT OR REPLACE INTO vat_determinations
      (invoice_id, managed_client_id, status, inputs_hash, engine_version, law_version, body, computed_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, CURRENT_TIMESTAMP)
  `).run(invoiceId, mcId, status, answer.inputsHash, engineVersion, lawVersion, JSON.stringify(answer));
  const claim = legacyOf(answer);
  sql(`
    UPDATE parsed_invoices SET vat_claimable = :claimable, vat_claimable_eligible = :eligible,
      vat_claimable_currency = :currency, vat_claim_status = :status, vat_claim_flags = :flags, vat_claim_reason = :reason,
      vat_claim_kb_version = :versions, vat_claim_computed_at = CURRENT_TIMESTAMP
    WHERE id = :invoiceId
  `).run({
    ...claim,
    flags: JSON.stringify(claim.flags),
    currency: answer.currency,
    versions: `${engineVersion}|${lawVersion}`,
    invoiceId,
  });
}

/** The document was read again, and says the same. Otherwise it would be looked at for every run. */
function noteLooked(invoiceId: number): void {
  sql('UPDATE parsed_invoices SET vat_claim_computed_at = CURRENT_TIMESTAMP WHERE id = ?').run(invoiceId);
}

/**
 * The stored answers that still stand while their inputs do. The fingerprint covers every version but the knowledge base's.
 * One whose claim a colleague's copy has replaced with another is given anew.
 */
function standingAnswers(mcId: number, invoiceIds: number[]) {
  const scope = scopeSql(mcId);
  const rows = sql<{ invoice_id: number; inputs_hash: string }>(`
    SELECT invoice_id, inputs_hash FROM vat_determinations
    WHERE invoice_id IN (SELECT value FROM json_each(?)) AND +${scope.sql} AND instr(body, ?)
      AND json_extract(body, '$.summary') IS (SELECT vat_claim_reason FROM parsed_invoices WHERE id = invoice_id)
  `).all(JSON.stringify(invoiceIds), ...scope.args, `"kbVersion":"${VAT_KB_VERSION}"`);
  return new Map(rows.map((row) => [row.invoice_id, row.inputs_hash]));
}

/** The engine is pure, so only a document whose inputs have changed is determined again. Answers how many were. */
function assessDocuments(mcId: number, invoiceIds: number[]): number {
  const context = assessmentContext(mcId);
  const standing = standingAnswers(mcId, invoiceIds);
  let changed = 0;
  for (const row of assessedRows(invoiceIds)) {
    const input = inputFor(row, context);
    const hash = inputsHash(input);
    if (standing.get(row.id) !== hash) {
      keep(determineVat(input, hash));
      changed++;
    } else if (text(row.vat_claim_computed_at) <= text(row.vision_parsed_at)) noteLooked(row.id);
  }
  uncounted(() => {
    const note = sql('INSERT OR REPLACE INTO vat_judged_from (invoice_id, hash) VALUES (?, ?)');
    for (const source of sourceHashes(context, invoiceIds)) note.run(...source);
  });
  return changed;
}

/** Those for which anything has changed that their answers were made from, or that have none. */
function toJudge(mcId: number, invoiceIds: number[]): number[] {
  const judged = sql<{ id: number; hash: string }>(`
    SELECT invoice_id AS id, hash FROM vat_judged_from WHERE invoice_id IN (SELECT value FROM json_each(?))
  `).all(JSON.stringify(invoiceIds));
  const hashes = sourceHashes(assessmentContext(mcId), invoiceIds);
  for (const { id, hash } of judged) if (hashes.get(id) === hash) hashes.delete(id);
  return [...hashes.keys()];
}

function allDocuments(mcId: number): number[] {
  const scope = scopeSql(mcId);
  return sql<number>(`SELECT id FROM parsed_invoices WHERE ${scope.sql} ORDER BY id`)
    .pluck()
    .all(...scope.args);
}

/**
 * Brings the answers up to date, and answers how many have changed. Each step reads its inputs afresh, so none writes an answer
 * that was overtaken during a pause.
 */
function* assessInSteps(mcId: number, invoiceIds: number[]): Steps<number> {
  let changed = 0;
  for (const [index, looked] of chunk(invoiceIds, LOOKED_AT_PER_STEP).entries()) {
    if (index > 0) yield;
    yield* writeInSteps(chunk(toJudge(mcId, looked), JUDGED_PER_STEP), 1, (ids) => {
      changed += assessDocuments(mcId, ids);
    });
  }
  return changed;
}

/** For a person who waits for the answers: of all the company's documents, or of these. */
export function assessCompany(mcId: number, invoiceIds = allDocuments(mcId)): Promise<number> {
  return promptly(assessInSteps(mcId, invoiceIds));
}

export function determinationOf(invoiceId: number): DeterminationWithHistory | null {
  const row = sql<{ body: string; computed_at: string }>(
    'SELECT body, computed_at FROM vat_determinations WHERE invoice_id = ?',
  ).get(invoiceId);
  const answer = row && parseDetermination(row.body);
  if (!answer) return null;
  const history = sql<DeterminationWithHistory['history'][number]>(`
    SELECT status, computed_at AS computedAt, superseded_at AS supersededAt FROM vat_determination_history
    WHERE invoice_id = ? ORDER BY id DESC LIMIT ?
  `).all(invoiceId, HISTORY_SHOWN);
  const other = paperToCompare(invoiceId);
  const compareWith = other && {
    invoiceId: other.id,
    vendor: other.vendor_name,
    number: other.invoice_number,
    date: other.issue_date,
  };
  return { ...answer, compareWith, computedAt: row.computed_at, history };
}

export async function recomputeClaimable(managedClientId: number): Promise<{ updated: number }> {
  return { updated: await inTurns(assessInSteps(managedClientId, allDocuments(managedClientId))) };
}
