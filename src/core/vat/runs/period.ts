/** Which documents a period's run counts. */
import { perRun } from '#core/base/lifecycle';
import { eachInSteps, type Steps } from '#core/base/steps';
import { normInvoiceNo, normVendor } from '#core/documents/consolidate/keys';
import { CORRECTED_WITHIN, type Repetition, repeatedPapers } from '#core/documents/repeats';
import { scopeSql } from '#core/store/companies';
import { placeholders, sql } from '#core/store/db';
import { getOrCreate, sumBy, uniqueBy } from '#shared/collections';
import { addDays, daysBetween } from '#shared/days';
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

function onceEach<Document extends Judged>(documents: readonly Document[]): Document[] {
  const repeated = repeatedPapers(documents.map(({ invoiceId }) => invoiceId));
  const settled = settledByPeople(documents.filter(({ invoiceId }) => repeated.has(invoiceId)));
  return documents.flatMap((document) => {
    const repetition = repeated.get(document.invoiceId)?.repetition;
    const question = repetition && QUESTIONS[repetition];
    if (!repetition || (question && settled.has(document.invoiceId))) return document;
    const isClaim = isOneOf(document.status, ['claimable', 'refund', 'review']);
    return question && isClaim ? { ...document, status: 'review', review: [question] } : [];
  });
}

/** The stored answers that a query finds, as far as they can be read. */
function* readAnswers(rows: Iterable<Names & { body: string }>): Steps<RunDocument[]> {
  const documents: RunDocument[] = [];
  yield* eachInSteps(rows, ANSWERS_PER_STEP, ({ body, ...names }) => {
    const answer = parseDetermination(body);
    if (answer) documents.push({ ...answer, ...names });
  });
  // To sort them in the query, SQLite would read every answer before it gives the first.
  return onceEach(documents).sort((a, b) => a.invoiceId - b.invoiceId);
}

export function* loadDeterminations(invoiceIds: number[]): Steps<RunDocument[]> {
  const rows = sql<Names & { body: string }>(`${ANSWERS} WHERE v.invoice_id IN (SELECT value FROM json_each(?))`);
  return yield* readAnswers(rows.iterate(JSON.stringify(invoiceIds)));
}

function* datedAnswers(primary: number, { from, to }: Period): Steps<RunDocument[]> {
  const scope = scopeSql(primary, 'v.managed_client_id');
  const rows = sql<Names & { body: string }>(`${ANSWERS} WHERE ${scope.sql} AND ${JUDGED_ON} BETWEEN ? AND ?`);
  return yield* readAnswers(rows.iterate(...scope.args, from, to));
}

/** The stored answers of the documents that some days hold. */
type AnswersOf = (days: Period) => Steps<RunDocument[]>;

/** The newest first, and of each period only that. */
function keptRuns(primary: number): KeptRun[] {
  const runs = sql<KeptRun>(`
    SELECT run_id AS runId, period_from AS "from", period_to AS "to" FROM vat_runs WHERE managed_client_id = ?
    ORDER BY created_at DESC, rowid DESC
  `).all(primary);
  return uniqueBy(runs, ({ from, to }) => `${from} ${to}`);
}

const isOf = (period: Period, run: KeptRun) => run.from === period.from && run.to === period.to;

type Facts = Record<'seller' | 'invoiceNo' | 'date' | 'amounts', string | null>;

/**
 * What tells that one paper took the place of another, the surest first: one fact of the four may have been misread, or an
 * invoice issued again with another day and sum.
 */
const TELLING: readonly (keyof Facts)[][] = [
  ['seller', 'invoiceNo', 'date', 'amounts'],
  ['seller', 'invoiceNo', 'date'],
  ['seller', 'invoiceNo', 'amounts'],
  ['invoiceNo', 'date', 'amounts'],
  ['seller', 'date', 'amounts'],
  ['seller', 'invoiceNo'],
];

/** In the order of `TELLING`; null where a fact is missing. */
function traitsOf({ vendor, number, date, sign, totals, lines }: RunDocument): (string | null)[] {
  const facts: Facts = {
    seller: normVendor(vendor),
    invoiceNo: normInvoiceNo(number),
    date,
    amounts: `${totals.vat} ${round2(sumBy(lines, ({ net }) => net))}`,
  };
  return TELLING.map((names) => {
    const told = names.map((name) => facts[name]);
    return told.every(Boolean) ? JSON.stringify([sign, names, told]) : null;
  });
}

/** Names a document that had no vault uid when its run was kept, on the device that kept it. */
const hereOf = ({ invoiceId, vendor }: RunDocument) => `#${invoiceId} ${(vendor ?? '').toLowerCase()}`;

interface KeptDocument extends Pick<RunDocument, 'ref' | 'invoiceId' | 'vendor' | 'number' | 'date'> {
  name: string;
  run: KeptRun;
  tax: number;
}

/** Only what the document itself decides. Whether it is deducted may change with the company's profile, and not for the past. */
const taxOf = ({ totals }: RunDocument) => totals.vat + totals.selfAssessedOutput;

/** Less is rounding, which another release may do otherwise. */
const CORRECTION = 1;

interface KeptDocuments {
  byName: Map<string, KeptDocument>;
  byTraits: Map<string, KeptDocument[]>;
}

const keptDocuments = perRun(() => new Map<string, KeptDocuments>());

/** A kept run never changes, and holds an answer of some pages for each document. */
function documentsOf(run: KeptRun): KeptDocuments {
  return getOrCreate(keptDocuments(), run.runId, () => {
    // What was still to be read or decided is in the run, but none of its figures.
    const counted = (getVatRun(run.runId)?.items.documents ?? []).filter(({ status }) => !isOneOf(status, UNDECIDED));
    const documents: KeptDocuments = { byName: new Map(), byTraits: new Map() };
    for (const document of counted) {
      const { ref, invoiceId, vendor, number, date } = document;
      const name = ref || hereOf(document);
      const kept = { name, ref, invoiceId, vendor, number, date, run, tax: taxOf(document) };
      documents.byName.set(name, kept);
      for (const traits of traitsOf(document)) if (traits) getOrCreate(documents.byTraits, traits, () => []).push(kept);
    }
    return documents;
  });
}

/** Another device's document of that id may be from the same supplier, but tells another number and day. */
const isItself = (kept: KeptDocument, { number, date }: RunDocument) => kept.number === number || kept.date === date;

function isStillHere(primary: number, { ref, ...kept }: KeptDocument): boolean {
  const scope = scopeSql(primary);
  const [condition, values] = ref
    ? ['vault_uid = ?', [ref]]
    : [
        'id = ? AND vendor_name IS ? AND (invoice_number IS ? OR issue_date IS ?)',
        [kept.invoiceId, kept.vendor, kept.number, kept.date],
      ];
  return Boolean(
    sql(`SELECT 1 FROM parsed_invoices WHERE ${scope.sql} AND ${condition}`).get(...scope.args, ...values),
  );
}

/** What the first of these runs that has it holds of a document, whatever was corrected in it since. */
function keptIn(runs: readonly KeptRun[]): (document: RunDocument) => KeptDocument | undefined {
  const held = runs.map(documentsOf);
  return (document) => {
    const here = hereOf(document);
    for (const { byName } of held) {
      const ofThatId = byName.get(here);
      const own = byName.get(document.ref ?? '') ?? (ofThatId && isItself(ofThatId, document) ? ofThatId : null);
      if (own) return own;
    }
    return undefined;
  };
}

/**
 * The kept papers that are gone, by the id of the one that took their place, as a better scan does. Each stands for one only, and
 * next month's bill for none, though it may bear the same number.
 */
function replacedBy(
  primary: number,
  runs: readonly KeptRun[],
  documents: readonly RunDocument[],
): Map<number, KeptDocument> {
  const held = runs.map(documentsOf);
  const newcomers = documents
    .filter(({ direction, late }) => direction !== 'none' && late !== 'corrected')
    .map((document) => ({ ...document, traits: traitsOf(document) }));
  const free = new Map<string, boolean>();
  const isFree = (kept: KeptDocument) => getOrCreate(free, kept.name, () => !isStillHere(primary, kept));
  const replaced = new Map<number, KeptDocument>();
  for (const rank of TELLING.keys()) {
    for (const { invoiceId, date, traits } of newcomers) {
      if (replaced.has(invoiceId)) continue;
      const alike = held.flatMap(({ byTraits }) => byTraits.get(traits[rank] ?? '') ?? []);
      const gone = alike.find(
        (kept) => Math.abs(daysBetween(kept.date ?? '', date ?? '')) <= CORRECTED_WITHIN && isFree(kept),
      );
      if (!gone) continue;
      replaced.set(invoiceId, gone);
      free.set(gone.name, false);
    }
  }
  return replaced;
}

/**
 * A purchase is deducted once its invoice is held, so one that came after the run of its days was kept goes into the next
 * run. VAT that the company owes stays due for its own days: that run is corrected.
 */
function* lateDocuments(period: Period, runs: readonly KeptRun[], answersOf: AnswersOf): Steps<RunDocument[]> {
  const earlier = runs.filter(({ to }) => to < period.from);
  if (!earlier.some(({ to }) => addDays(to, 1) === period.from)) return [];
  // What a run that begins in the period has counted late is the period's, too: a year has all of its quarters.
  const keptOf = keptIn(runs.filter(({ from }) => from < period.from || from > period.to));
  const found = new Map<number, RunDocument>();
  for (const run of earlier) {
    for (const document of yield* answersOf(run)) {
      const late = document.direction === 'none' ? null : latenessOf(document, keptOf(document));
      if (late) found.set(document.invoiceId, { ...document, late });
    }
    yield;
  }
  return [...found.values()];
}

function latenessOf(document: RunDocument, kept: KeptDocument | undefined): RunDocument['late'] {
  if (!kept) return isOwed(document) ? 'to-correct' : 'counted';
  const isCorrected = Math.abs(taxOf(document) - kept.tax) >= CORRECTION && !isOneOf(document.status, UNDECIDED);
  return isCorrected ? 'corrected' : undefined;
}

function isOwed({ direction, totals }: RunDocument): boolean {
  return direction === 'sale' || totals.selfAssessedOutput !== 0;
}

const isApart = (period: Period) => (run: KeptRun) => run.to < period.from || run.from > period.to;

/** Joins the documents of the period's days with those that came late, and marks what another run has counted already. */
export function* placeLate(primary: number, period: Period, dated: RunDocument[]): Steps<RunDocument[]> {
  // A run of the same days is only an earlier state of this one.
  const runs = keptRuns(primary).filter((run) => !isOf(period, run));
  if (runs.length === 0) return dated;
  const late = yield* lateDocuments(period, runs, (days) => datedAnswers(primary, days));
  const lateIds = new Set(late.map(({ invoiceId }) => invoiceId));
  const own = dated.filter(({ invoiceId }) => !lateIds.has(invoiceId));
  const apart = runs.filter(isApart(period));
  const keptOf = keptIn(apart);
  // A run looks at more documents than those of its days.
  const ofItsDays = own.filter(({ date }) => date && date >= period.from && date <= period.to);
  const kept = new Map(ofItsDays.map((document) => [document.invoiceId, keptOf(document)]));
  const unheld = ofItsDays.filter(({ invoiceId }) => !kept.get(invoiceId));
  const replaced = replacedBy(primary, apart, [...late, ...unheld]);
  const placed = own.map((document): RunDocument => {
    const held = kept.get(document.invoiceId) ?? replaced.get(document.invoiceId);
    if (!held) return document;
    const isLater = held.run.from > period.to && held.date && held.date < held.run.from;
    return { ...document, late: isLater ? 'counted-later' : 'counted-elsewhere' };
  });
  return [...placed, ...stillLate(late, replaced)];
}

/** Without those that took the place of a paper with the same VAT. */
function stillLate(late: readonly RunDocument[], replaced: ReadonlyMap<number, KeptDocument>): RunDocument[] {
  return late.flatMap((document) => {
    const gone = replaced.get(document.invoiceId);
    const lateness = gone ? latenessOf(document, gone) : document.late;
    return lateness ? { ...document, late: lateness } : [];
  });
}

/** Marks the purchases that came after the period's run was kept. The next run takes them, unless this one is kept again. */
export function markInNextRun(primary: number, period: Period, counted: RunDocument[]): RunDocument[] {
  const runs = keptRuns(primary);
  if (!runs.some((run) => isOf(period, run))) return counted;
  const keptOf = keptIn(runs);
  const unheld = counted.filter((document) => !isOwed(document) && !keptOf(document));
  const replaced = replacedBy(primary, runs, unheld);
  const inNextRun = new Set(unheld.filter(({ invoiceId }) => !replaced.has(invoiceId)));
  return counted.map((document) => (inNextRun.has(document) ? { ...document, inNextRun: true } : document));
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
  const dated = onceEach(judged.map((document) => ({ ...document, review: [] })));
  yield;
  const open = sql<Names & { body: string }>(`${ANSWERS} WHERE ${inDays} AND v.status IN (${placeholders(UNDECIDED)})`);
  const runs = keptRuns(primary).filter((run) => !isOf(period, run));
  const late = yield* lateDocuments(period, runs, ({ from, to }) =>
    readAnswers(open.iterate(...scope.args, from, to, ...UNDECIDED)),
  );
  const replaced = replacedBy(primary, runs.filter(isApart(period)), late);
  return [...dated, ...stillLate(late, replaced).filter((document) => document.late === 'counted')].filter(
    ({ status }) => isOneOf(status, UNDECIDED),
  ).length;
}
