/** Which documents a period's run counts. */
import { perRun } from '#core/base/lifecycle';
import { eachInSteps, type Steps } from '#core/base/steps';
import { normInvoiceNo } from '#core/documents/consolidate/keys';
import { type Repetition, repeatedPapers } from '#core/documents/repeats';
import { scopeSql } from '#core/store/companies';
import { placeholders, sql } from '#core/store/db';
import { getOrCreate, sumBy } from '#shared/collections';
import { addDays } from '#shared/days';
import { round2 } from '#shared/money';
import { isOneOf } from '#shared/values';
import { parseDetermination } from '../determinations';
import { getVatRun } from '../frozen-runs';
import { countedIn, type Period, type RunDocument, UNDECIDED } from './record';

type Names = Pick<RunDocument, 'ref' | 'vendor' | 'number'>;

interface KeptRun {
  runId: string;
  from: string;
  to: string;
}

const ANSWERS_PER_STEP = 200;

/** The days that a reading names. Written as in their index, which spares the query every reading. */
const ISSUED = `CASE WHEN json_valid(parsed_json) THEN
  CASE json_type(parsed_json, '$.issueDate') WHEN 'text' THEN parsed_json ->> 'issueDate' END END`;
const SUPPLIED = "iif(json_valid(parsed_json), parsed_json ->> 'supplyDate', NULL)";
/** Also one that was read again since, or corrected by a person. */
const IS_UNJUDGED = `id NOT IN (SELECT invoice_id FROM vat_determinations)
  OR coalesce(vat_claim_computed_at, '') <= coalesce(vision_parsed_at, '')`;
const JUDGED_ON = "iif(json_valid(v.body), v.body ->> 'date', NULL)";

const ANSWERS = `
  SELECT v.body, d.vault_uid AS ref, d.vendor_name AS vendor, d.invoice_number AS number
  FROM vat_determinations v LEFT JOIN parsed_invoices d ON d.id = v.invoice_id`;

/**
 * The documents that a run of these days depends on, as their readings are now: those dated within them, those without
 * a date, those that came or changed after the run of their days was kept, and the company's first, which tells the versions.
 */
export function documentsFor(primary: number, from: string, to: string): number[] {
  const scope = scopeSql(primary);
  return sql<number>(`
    SELECT id FROM parsed_invoices WHERE ${scope.sql} AND (
      id = (SELECT min(id) FROM parsed_invoices WHERE ${scope.sql})
      OR trim(coalesce(${ISSUED}, '')) = '' OR ${ISSUED} BETWEEN ? AND ? OR ${SUPPLIED} BETWEEN ? AND ?
      OR (${IS_UNJUDGED}) AND EXISTS (
        SELECT 1 FROM vat_runs AS kept
        WHERE kept.managed_client_id = ? AND period_to < ? AND ${ISSUED} BETWEEN period_from AND period_to
      )
    )
  `)
    .pluck()
    .all(...scope.args, ...scope.args, from, to, from, to, primary, from);
}

/** Whether some document of these days has no answer at all yet, as those that have just arrived on a new Mac. */
export function isBeingJudged(primary: number, { from, to }: Period): boolean {
  const scope = scopeSql(primary);
  return Boolean(
    sql(`
      SELECT 1 FROM parsed_invoices WHERE ${scope.sql} AND (${ISSUED} BETWEEN ? AND ? OR ${SUPPLIED} BETWEEN ? AND ?)
        AND id NOT IN (SELECT invoice_id FROM vat_determinations)
      LIMIT 1
    `).get(...scope.args, from, to, from, to),
  );
}

/** What a run asks of a paper that only seems to repeat another. Whoever says what can be deducted of it has answered. */
const QUESTIONS: Partial<Record<Repetition, string>> = {
  alike:
    'Looks like a second copy of a paper that is counted. Set what can be deducted here: none if both are one purchase.',
  corrected:
    'Looks like the correction of an earlier invoice, which is counted. If so, set that none can be deducted of the earlier one, and all here. A return that was filed with it is to be corrected.',
};

type Judged = Pick<RunDocument, 'invoiceId' | 'status' | 'review'>;

function settledByPeople(documents: readonly Judged[]): Set<number> {
  const query = `SELECT invoice_id FROM vat_doc_overrides
    WHERE deductible_pct IS NOT NULL AND invoice_id IN (SELECT value FROM json_each(?))`;
  const ids = documents.map(({ invoiceId }) => invoiceId);
  return new Set(sql<number>(query).pluck().all(JSON.stringify(ids)));
}

function onceEach<Document extends Judged>(documents: readonly Document[], asks: boolean): Document[] {
  const repeated = repeatedPapers(documents.map(({ invoiceId }) => invoiceId));
  const settled = settledByPeople(documents.filter(({ invoiceId }) => repeated.has(invoiceId)));
  return documents.flatMap((document) => {
    const repetition = repeated.get(document.invoiceId)?.repetition;
    const question = repetition && QUESTIONS[repetition];
    if (!repetition || (question && settled.has(document.invoiceId))) return document;
    const isClaim = isOneOf(document.status, ['claimable', 'refund', 'review']);
    return asks && question && isClaim ? { ...document, status: 'review', review: [question] } : [];
  });
}

/** The stored answers that a query finds, as far as they can be read. */
function* readAnswers(rows: Iterable<Names & { body: string }>, { asks = false } = {}): Steps<RunDocument[]> {
  const documents: RunDocument[] = [];
  yield* eachInSteps(rows, ANSWERS_PER_STEP, ({ body, ...names }) => {
    const answer = parseDetermination(body);
    if (answer) documents.push({ ...answer, ...names });
  });
  // To sort them in the query, SQLite would read every answer before it gives the first.
  return onceEach(documents, asks).sort((a, b) => a.invoiceId - b.invoiceId);
}

/** With `asks`, those that may repeat another are among them, for a person to decide. */
export function* loadDeterminations(invoiceIds: number[], options?: { asks: boolean }): Steps<RunDocument[]> {
  const rows = sql<Names & { body: string }>(`${ANSWERS} WHERE v.invoice_id IN (SELECT value FROM json_each(?))`);
  return yield* readAnswers(rows.iterate(JSON.stringify(invoiceIds)), options);
}

function* datedAnswers(primary: number, { from, to }: Period): Steps<RunDocument[]> {
  const scope = scopeSql(primary, 'v.managed_client_id');
  const rows = sql<Names & { body: string }>(`${ANSWERS} WHERE ${scope.sql} AND ${JUDGED_ON} BETWEEN ? AND ?`);
  return yield* readAnswers(rows.iterate(...scope.args, from, to));
}

/** The stored answers of the documents that some days hold. */
type AnswersOf = (days: Period) => Steps<RunDocument[]>;

/** One for each period: the last that was kept stands for it. */
function keptRuns(primary: number): KeptRun[] {
  const runs = sql<KeptRun>(`
    SELECT run_id AS runId, period_from AS "from", period_to AS "to" FROM vat_runs WHERE managed_client_id = ?
    ORDER BY created_at, rowid
  `).all(primary);
  return [...new Map(runs.map((run) => [`${run.from} ${run.to}`, run])).values()];
}

const isOf = (period: Period, run: KeptRun) => run.from === period.from && run.to === period.to;

/** Names a document in a run that another device kept, or whose copy has been folded into another since. */
function traitsOf({ vendor, number, date, sign, totals, lines }: RunDocument): string {
  const seller = (vendor ?? '').toLowerCase();
  const invoiceNo = normInvoiceNo(number);
  // Many suppliers begin their numbers anew each year. Credit notes may all bear their invoice's number.
  const own =
    invoiceNo && sign > 0
      ? `${invoiceNo}|${date?.slice(0, 4) ?? ''}`
      : [invoiceNo, date, totals.vat, round2(sumBy(lines, ({ net }) => net))].join('|');
  return `${seller}|${sign}|${own}`;
}

/** Names a document that had no vault uid when its run was kept, on the device that kept it. */
const hereOf = ({ invoiceId, vendor }: RunDocument) => `#${invoiceId} ${(vendor ?? '').toLowerCase()}`;

interface KeptDocuments {
  /** All that the run holds, by their refs and their traits. */
  held: Set<string>;
  /** Those among them that came late and are of earlier days. */
  late: Set<string>;
}

const keptDocuments = perRun(() => new Map<string, KeptDocuments>());

/** A kept run never changes, and holds an answer of some pages for each document. */
function documentsOf({ runId, from }: KeptRun): KeptDocuments {
  return getOrCreate(keptDocuments(), runId, () => {
    // What was still to be read or decided is in the run, but none of its figures.
    const counted = (getVatRun(runId)?.items.documents ?? []).filter(({ status }) => !isOneOf(status, UNDECIDED));
    const keysOf = (documents: RunDocument[]) =>
      new Set(documents.flatMap((document) => [document.ref || hereOf(document), traitsOf(document)]));
    return { held: keysOf(counted), late: keysOf(counted.filter(({ date }) => date && date < from)) };
  });
}

const isAmong = (keys: Set<string>, document: RunDocument) =>
  keys.has(document.ref ?? '') || keys.has(traitsOf(document));

/**
 * A purchase is deducted once its invoice is held, so one that came after the run of its days was kept goes into the next
 * run. VAT that the company owes stays due for its own days: that run is corrected.
 */
function* lateDocuments(period: Period, runs: readonly KeptRun[], answersOf: AnswersOf): Steps<RunDocument[]> {
  const earlier = runs.filter(({ to }) => to < period.from);
  if (!earlier.some(({ to }) => addDays(to, 1) === period.from)) return [];
  // What a run that begins in the period has counted late is the period's, too: a year has all of its quarters.
  const others = runs.filter(({ from }) => from < period.from || from > period.to);
  const found = new Map<number, RunDocument>();
  for (const run of earlier) {
    for (const document of yield* answersOf(run)) {
      const isHeld = document.direction === 'none' || others.some((kept) => isAmong(documentsOf(kept).held, document));
      if (!isHeld) found.set(document.invoiceId, document);
    }
    yield;
  }
  return [...found.values()].map((document) => ({ ...document, late: isOwed(document) ? 'to-correct' : 'counted' }));
}

function isOwed({ direction, totals }: RunDocument): boolean {
  return direction === 'sale' || totals.selfAssessedOutput !== 0;
}

/** Whether the run of some other days holds it, from before a person gave it the period's date. */
function heldElsewhere({ from, to }: Period, runs: readonly KeptRun[]): (document: RunDocument) => boolean {
  const apart = runs.filter((run) => run.to < from || run.from > to);
  return (document) => {
    // A run looks at more documents than those of its days.
    if (!document.date || document.date < from || document.date > to) return false;
    const names = [document.ref ?? '', hereOf(document)];
    return apart.some((run) => names.some((name) => documentsOf(run).held.has(name)));
  };
}

/** Joins the documents of the period's days with those that came late, and marks what a later run has counted already. */
export function* placeLate(primary: number, period: Period, dated: RunDocument[]): Steps<RunDocument[]> {
  // A run of the same days is only an earlier state of this one.
  const runs = keptRuns(primary).filter((run) => !isOf(period, run));
  if (runs.length === 0) return dated;
  const late = yield* lateDocuments(period, runs, (days) => datedAnswers(primary, days));
  const lateIds = new Set(late.map(({ invoiceId }) => invoiceId));
  const later = runs.filter(({ from }) => from > period.to).map((run) => documentsOf(run).late);
  const isHeldElsewhere = heldElsewhere(period, runs);
  const own = dated
    .filter(({ invoiceId }) => !lateIds.has(invoiceId))
    .map((document): RunDocument => {
      if (later.some((keys) => isAmong(keys, document))) return { ...document, late: 'counted-later' };
      return isHeldElsewhere(document) ? { ...document, late: 'counted-elsewhere' } : document;
    });
  return [...own, ...late];
}

/** Marks the purchases that came after the period's run was kept. The next run takes them, unless this one is kept again. */
export function markInNextRun(primary: number, period: Period, counted: RunDocument[]): RunDocument[] {
  const runs = keptRuns(primary);
  if (!runs.some((run) => isOf(period, run))) return counted;
  return counted.map((document) => {
    const isHeld = isOwed(document) || runs.some((run) => isAmong(documentsOf(run).held, document));
    return isHeld ? document : { ...document, inNextRun: true };
  });
}

/** The stored answers of the documents that the period's run counts. */
export function* countedDocuments(primary: number, period: Period): Steps<RunDocument[]> {
  const placed = yield* placeLate(primary, period, yield* datedAnswers(primary, period));
  return markInNextRun(primary, period, countedIn(placed, period));
}

/**
 * How many documents the period's run would list as still to be read or decided, late ones among them. Their answers are long,
 * and those of the others are not read.
 */
export function* countUndecided(primary: number, period: Period): Steps<number> {
  const scope = scopeSql(primary, 'v.managed_client_id');
  const inDays = `${scope.sql} AND ${JUDGED_ON} BETWEEN ? AND ?`;
  const judged = sql<Pick<Judged, 'invoiceId' | 'status'>>(
    `SELECT v.invoice_id AS invoiceId, v.status FROM vat_determinations v WHERE ${inDays}`,
  ).all(...scope.args, period.from, period.to);
  const dated = onceEach(
    judged.map((document) => ({ ...document, review: [] })),
    true,
  );
  yield;
  const open = sql<Names & { body: string }>(`${ANSWERS} WHERE ${inDays} AND v.status IN (${placeholders(UNDECIDED)})`);
  const runs = keptRuns(primary).filter((run) => !isOf(period, run));
  const late = yield* lateDocuments(period, runs, ({ from, to }) =>
    readAnswers(open.iterate(...scope.args, from, to, ...UNDECIDED)),
  );
  return [...dated, ...late.filter((document) => document.late === 'counted')].filter(({ status }) =>
    isOneOf(status, UNDECIDED),
  ).length;
}
