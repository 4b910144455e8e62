/** The engine's stored answers, in which each purchase counts once. */
import { eachInSteps, type Steps } from '#core/base/steps';
import { type Repetition, repeatedPapers } from '#core/documents/repeated-papers';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { isOneOf } from '#shared/values';
import { parseDetermination, type VatDetermination } from '../determinations';
import type { Period, RunDocument } from './record';

const ANSWERS_PER_STEP = 200;
const JUDGED_ON = "iif(json_valid(v.body), v.body ->> 'date', NULL)";

/** What a run asks of a paper that only seems to repeat another. Whoever says what can be deducted of it has answered. */
const QUESTIONS: Partial<Record<Repetition, string>> = {
  alike:
    'Looks like a second copy of a paper that is counted. Set what can be deducted here: none if both are one purchase.',
  corrected:
    'Looks like the correction of an earlier invoice, which is counted. If so, set that none can be deducted of the earlier one, and all here. A return that was filed with it is to be corrected.',
};

type Judged = Pick<RunDocument, 'invoiceId' | 'status' | 'review' | 'mayRepeat'> &
  Partial<Pick<VatDetermination, 'direction'>>;

/** Those of which a person has said what can be deducted. */
export function settledByPeople(invoiceIds: readonly number[]): Set<number> {
  const query = `SELECT invoice_id FROM vat_doc_overrides
    WHERE deductible_pct IS NOT NULL AND invoice_id IN (SELECT value FROM json_each(?))`;
  return new Set(sql<number>(query).pluck().all(JSON.stringify(invoiceIds)));
}

/** Null for what repeats another of these documents. Where only a person can tell, a purchase waits, and a sale is declared. */
function onceEach(invoiceIds: readonly number[]): <Document extends Judged>(document: Document) => Document | null {
  const repeated = repeatedPapers(invoiceIds);
  const settled = settledByPeople([...repeated.keys()]);
  return (document) => {
    const repetition = repeated.get(document.invoiceId)?.repetition;
    const question = repetition && QUESTIONS[repetition];
    if (!repetition || (question && settled.has(document.invoiceId))) return document;
    if (question && document.direction === 'sale') return { ...document, mayRepeat: true };
    const isClaim = isOneOf(document.status, ['claimable', 'refund', 'review']);
    return question && isClaim ? { ...document, status: 'review', review: [question] } : null;
  };
}

/** The answers are long, so only those that are needed are held. */
export function* loadDeterminations(
  invoiceIds: readonly number[],
  isNeeded: (document: RunDocument) => boolean = () => true,
): Steps<RunDocument[]> {
  const once = onceEach(invoiceIds);
  const documents: RunDocument[] = [];
  const rows = sql<Pick<RunDocument, 'ref' | 'vendor' | 'number'> & { body: string }>(`
    SELECT v.body, d.vault_uid AS ref, d.vendor_name AS vendor, d.invoice_number AS number
    FROM vat_determinations v LEFT JOIN parsed_invoices d ON d.id = v.invoice_id
    WHERE v.invoice_id IN (SELECT value FROM json_each(?))
  `).iterate(JSON.stringify(invoiceIds));
  yield* eachInSteps(rows, ANSWERS_PER_STEP, ({ body, ...names }) => {
    const answer = parseDetermination(body);
    const document = answer && once<RunDocument>({ ...answer, ...names });
    if (document && isNeeded(document)) documents.push(document);
  });
  return documents.sort((a, b) => a.invoiceId - b.invoiceId);
}

function judgedIn(primary: number, { from, to }: Period): Judged[] {
  const scope = scopeSql(primary, 'v.managed_client_id');
  const judged = sql<Pick<Judged, 'invoiceId' | 'status'>>(
    `SELECT v.invoice_id AS invoiceId, v.status FROM vat_determinations v WHERE ${scope.sql} AND ${JUDGED_ON} BETWEEN ? AND ?`,
  ).all(...scope.args, from, to);
  return judged.map((document) => ({ ...document, review: [] }));
}

const idsOf = (documents: readonly Judged[]) => documents.map(({ invoiceId }) => invoiceId);

export function datedAnswers(
  primary: number,
  period: Period,
  isNeeded?: (document: RunDocument) => boolean,
): Steps<RunDocument[]> {
  return loadDeterminations(idsOf(judgedIn(primary, period)), isNeeded);
}

/** Without the answers themselves. */
export function datedStatuses(primary: number, period: Period): Judged[] {
  const judged = judgedIn(primary, period);
  const once = onceEach(idsOf(judged));
  return judged.flatMap((document) => once(document) ?? []);
}
