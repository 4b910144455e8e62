/** Which documents a period's run counts, by the rules in `docs/vat-returns.md`. */
import type { Steps } from '#core/base/steps';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { untilWritten } from '#core/store/until-written';
import { uniqueBy } from '#shared/collections';
import { addDays } from '#shared/days';
import { isOneOf } from '#shared/values';
import { datedAnswers, datedStatuses } from './answers';
import {
  isOwed,
  type KeptDocument,
  keptIn,
  lacksRegistration,
  type ReplacedDocument,
  removedFrom,
  replacedBy,
  saidOf,
} from './kept';
import { countedIn, isWithin, type Period, type RunDocument, UNDECIDED } from './record';
import { type KeptRun, keptRuns, otherReturns } from './returns';

/**
 * The day on which a document was issued, by its reading. This is written just as in the index, so that the query can use that and
 * needn't open every reading.
 */
const ISSUED = `CASE WHEN json_valid(parsed_json) THEN
  CASE json_type(parsed_json, '$.issueDate') WHEN 'text' THEN parsed_json ->> 'issueDate' END END`;
const SUPPLIED = "iif(json_valid(parsed_json), parsed_json ->> 'supplyDate', NULL)";
/** Documents without an answer, and those that were read again or corrected by a person after their answer. */
const IS_UNJUDGED = `id NOT IN (SELECT invoice_id FROM vat_determinations)
  OR coalesce(vat_claim_computed_at, '') <= coalesce(vision_parsed_at, '')`;
/**
 * The documents that a run of these days depends on, as their readings are now: those dated within them, those without
 * a date, those that came or changed after the run of their days was kept, and the company's first, which tells the versions.
 */
export function documentsFor(primary: number, from: string, to: string): number[] {
  const scope = scopeSql(primary);
  // Each part of this query has an index of its own. The plus signs keep the columns' types out of the comparison, since the index
  // of days has none.
  return sql<number>(`
    SELECT id FROM parsed_invoices WHERE id = (SELECT min(id) FROM parsed_invoices WHERE ${scope.sql})
    UNION SELECT id FROM parsed_invoices
    WHERE ${scope.sql} AND (
      trim(coalesce(${ISSUED}, '')) = '' OR ${ISSUED} BETWEEN ? AND ? OR ${SUPPLIED} BETWEEN ? AND ?
    )
    UNION SELECT document.id
    FROM (SELECT period_from, period_to FROM vat_runs WHERE managed_client_id = ? AND period_to < ?)
    CROSS JOIN parsed_invoices AS document
    WHERE ${scope.sql} AND ${ISSUED} BETWEEN +period_from AND +period_to AND (${IS_UNJUDGED})
  `)
    .pluck()
    .all(...scope.args, ...scope.args, from, to, from, to, primary, from, ...scope.args);
}

/** Whether some document of these days has no answer at all yet, as those that have just arrived on a new Mac. */
export function isBeingJudged(primary: number, { from, to }: Period): boolean {
  const scope = scopeSql(primary);
  // This isn't written with NOT IN, because SQLite would then look up the answers of all documents before it compares the days.
  return Boolean(
    sql(`
      SELECT 1 FROM parsed_invoices WHERE ${scope.sql} AND (${ISSUED} BETWEEN ? AND ? OR ${SUPPLIED} BETWEEN ? AND ?)
        AND NOT EXISTS (SELECT 1 FROM vat_determinations WHERE invoice_id = parsed_invoices.id)
      LIMIT 1
    `).get(...scope.args, from, to, from, to),
  );
}

const LIKE_FILED =
  'Looks like a paper that an earlier return has. If it is another purchase, set what can be deducted here. If it is the same, prepare the period of its date again and keep it.';

const FILED = ['claimable', 'refund', 'output'] as const;

/**
 * In whole units of the currency, the difference from which on a figure counts as changed. Less is rounding, which another version
 * may do otherwise.
 */
const CORRECTION = 1;

const isIn = (run: KeptRun | undefined, held: KeptDocument | undefined) => run?.runId === held?.run.runId;

const claimOf = ({ totals }: RunDocument) => totals.deductibleInReturn + totals.refundable;

/** The VAT that was charged, with a minus if the company has charged it: a purchase that was filed may turn out to be a sale. */
const chargedOf = ({ direction, totals }: RunDocument) => (direction === 'sale' ? -totals.vat : totals.vat);

/**
 * Whether this is a mere receipt, of which nothing can be deducted without an invoice. An earlier version may have filed it
 * otherwise, which is no correction.
 */
function isMereReceipt(document: RunDocument): boolean {
  return document.documentValid === 'simplified' && claimOf(document) === 0 && !isOwed(document);
}

/**
 * Whether the document was corrected since it was filed. Another deduction alone is no correction, since it may follow from a
 * change of the company's profile, which doesn't hold for the past. It is one if a person has set it for this document.
 */
function isCorrected(document: RunDocument, filed: KeptDocument): boolean {
  const differs = (amountOf: typeof claimOf) => Math.abs(amountOf(document) - amountOf(filed)) >= CORRECTION;
  const isDueElsewhere =
    document.direction === 'sale' && document.registration?.country !== filed.registration?.country;
  const isOwedOtherwise = !isMereReceipt(document) && differs(({ totals }) => totals.selfAssessedOutput);
  const isTaxedOtherwise = differs(chargedOf) || isOwedOtherwise;
  if (document.currency !== filed.currency || isDueElsewhere || isTaxedOtherwise) return true;
  const [now, then] = [saidOf(document), filed.said];
  if (now.shares !== then.shares) return differs(claimOf);
  return now.natures !== then.natures && Math.abs(now.lost - then.lost) >= CORRECTION;
}

/**
 * Whether the same VAT is deducted at another share than in the kept run. A share holds for one year, and the company's profile has
 * only the last one.
 */
function hasOtherShare(document: RunDocument, kept: KeptDocument): boolean {
  const isDecided = [document, kept].every(({ status }) => !isOneOf(status, UNDECIDED));
  return (
    isDecided &&
    !isMereReceipt(document) &&
    !isCorrected(document, kept) &&
    Math.abs(claimOf(document) - claimOf(kept)) >= CORRECTION
  );
}

/**
 * What a document from the days of an earlier return is to this run; undefined if it is nothing to it. `filed` is what another
 * return has of the document.
 */
function latenessOf(document: RunDocument, filed: ReplacedDocument | undefined): RunDocument['late'] {
  const isOpen = isOneOf(document.status, UNDECIDED);
  if (!filed) {
    if (isOwed(document)) return isOpen ? 'to-decide' : 'to-correct';
    const isNothing = document.isPutAside || document.direction === 'none' || lacksRegistration(document);
    return isNothing ? undefined : 'counted';
  }
  if (filed.isUnsure) return 'counted';
  // A registration abroad may be entered months after it began to hold, and its state then refunds nothing.
  if (filed.status === 'refund' && document.status === 'claimable') return 'reclaimed';
  const isFiled = [document, filed].some(({ status }) => isOneOf(status, FILED));
  // A document that had no VAT when it was filed may have some to deduct now, so it is enough if either of the two has any.
  const isNews = isCorrected(document, filed) ? isFiled || isOpen : isFiled && isOpen;
  return isNews ? 'corrected' : undefined;
}

/**
 * Places a document that came late or has changed. `held` is what a kept run has of it, or of the paper whose place it took. `own`
 * is the run that was kept for the period itself.
 */
function placeLate(document: RunDocument, held: ReplacedDocument | undefined, own?: KeptRun): RunDocument | null {
  const filed = isIn(own, held) ? undefined : held;
  if (filed?.isUnsure) return { ...document, late: 'counted', status: 'review', review: [LIKE_FILED] };
  const late = latenessOf(document, filed);
  return late ? { ...document, late, filedIn: filed?.run, inNextRun: Boolean(own && !held) } : null;
}

function placeDated(document: RunDocument, held: KeptDocument | undefined, period: Period, own?: KeptRun): RunDocument {
  if (!held) return { ...document, inNextRun: Boolean(own && !isOwed(document)) };
  if (isIn(own, held)) return { ...document, hasOtherShare: hasOtherShare(document, held) || undefined };
  const isLater = held.run.from > period.to && held.date && held.date < held.run.from;
  return { ...document, late: isLater ? 'counted-later' : 'counted-elsewhere', filedIn: held.run };
}

/**
 * The documents from the days of these returns that came late, or say something else by now. `filedOf` answers what any return has
 * of a document.
 */
function* lateDocuments(
  primary: number,
  returns: readonly KeptRun[],
  filedOf: ReturnType<typeof keptIn>,
): Steps<RunDocument[]> {
  const isLate = (document: RunDocument) => latenessOf(document, filedOf(document)) !== undefined;
  const late: RunDocument[] = [];
  for (const run of returns) late.push(...(yield* datedAnswers(primary, run, isLate)));
  return late;
}

/**
 * Compares these documents with the kept runs. `heldOf` answers what the runs have of a document, or of the paper whose place it
 * took. `missing` is what they have of deleted papers whose place no other one took.
 */
function heldBy(primary: number, runs: readonly KeptRun[], documents: readonly RunDocument[]) {
  const keptOf = keptIn(runs);
  const newcomers = documents.filter((document) => document.direction !== 'none' && !keptOf(document));
  const removed = removedFrom(primary, runs);
  const replaced = replacedBy(newcomers, removed);
  const succeeded = new Set([...replaced.values()].map(({ name }) => name));
  return {
    heldOf: (document: RunDocument) => keptOf(document) ?? replaced.get(document.invoiceId),
    missing: removed.filter(({ name }) => !succeeded.has(name)),
  };
}

/** The deleted papers that these returns have filed. */
function missingFrom(returns: readonly KeptRun[], missing: readonly KeptDocument[]): RunDocument[] {
  const runIds = returns.map(({ runId }) => runId);
  const filed = missing.filter(({ ref, status, run }) => ref && isOneOf(status, FILED) && runIds.includes(run.runId));
  return uniqueBy(filed, ({ name }) => name).map((document) => ({
    ...document,
    late: 'removed',
    filedIn: document.run,
  }));
}

/**
 * Marks documents that have a day in the period, but belong to an earlier one of which no run was kept. In the first quarter with
 * Tolvik that may be December's work that was invoiced in January, and in the first summer a charter that was invoiced in autumn.
 */
function withUnkept(documents: RunDocument[], { from, to }: Period, returns: readonly KeptRun[]): RunDocument[] {
  const earlier = documents.filter(
    (document) =>
      (document.date ?? from) < from &&
      isOneOf(document.status, [...FILED, ...UNDECIDED]) &&
      !returns.some((run) => isWithin(document, run)),
  );
  if (earlier.length === 0) return documents;
  const ofTheseDays = sql<number>(`
    SELECT id FROM parsed_invoices
    WHERE id IN (SELECT value FROM json_each(?)) AND (${ISSUED} BETWEEN ? AND ? OR ${SUPPLIED} BETWEEN ? AND ?)
  `).pluck();
  const ids = JSON.stringify(earlier.map(({ invoiceId }) => invoiceId));
  const unkept = new Set(ofTheseDays.all(ids, from, to, from, to));
  return documents.map((document) => (unkept.has(document.invoiceId) ? { ...document, late: 'unkept' } : document));
}

/**
 * All documents that concern the period's run: those of its days, those that came late for earlier returns, and those that an
 * earlier return has and that were deleted since.
 */
export function* placeDocuments(primary: number, period: Period, stored: RunDocument[]): Steps<RunDocument[]> {
  const kept = keptRuns(primary);
  const own = kept.find(({ from, to }) => from === period.from && to === period.to);
  const others = otherReturns(period, kept);
  const runs = own ? [...others, own] : others;
  const dated = withUnkept(stored, period, others);
  if (runs.length === 0) return dated;

  const isNext = others.some(({ to }) => addDays(to, 1) === period.from);
  const earlier = isNext ? others.filter(({ to }) => to < period.from) : [];
  const late = yield* lateDocuments(primary, earlier, keptIn(others));

  const ofItsDays = dated.filter((document) => isWithin(document, period));
  const { heldOf, missing } = heldBy(primary, runs, [...late, ...ofItsDays]);
  const lateIds = new Set(late.map(({ invoiceId }) => invoiceId));
  return [
    // The stored documents also include some of other days, which stay as they are.
    ...dated
      .filter(({ invoiceId }) => !lateIds.has(invoiceId))
      .map((document) => (isWithin(document, period) ? placeDated(document, heldOf(document), period, own) : document)),
    ...late.flatMap((document) => placeLate(document, heldOf(document), own) ?? []),
    ...missingFrom(earlier, missing),
  ];
}

/** The stored answers of the documents that the period's run counts. */
export function* countedDocuments(primary: number, period: Period): Steps<RunDocument[]> {
  return countedIn(yield* placeDocuments(primary, period, yield* datedAnswers(primary, period)), period);
}

/** How many are undecided, by the days of the period. It is remembered until something is written. */
const undecided = untilWritten(() => new Map<string, number>());

/** How many documents the period's run lists as still to be read or decided, late ones among them. */
export function* countUndecided(primary: number, period: Period): Steps<number> {
  const known = undecided(primary);
  const days = `${period.from} ${period.to}`;
  if (!known.has(days)) {
    const isAlone = otherReturns(period, keptRuns(primary)).length === 0;
    const documents = isAlone ? datedStatuses(primary, period) : yield* countedDocuments(primary, period);
    known.set(days, documents.filter(({ status }) => isOneOf(status, UNDECIDED)).length);
  }
  return known.get(days) ?? 0;
}
