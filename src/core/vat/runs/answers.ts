/** The engine's stored answers, in which each purchase counts once. */
import { eachInSteps, type Steps } from '#core/base/steps';
import { repeatedPapers } from '#core/documents/repeated-papers';
import { putAside, settledByPeople } from '#core/documents/repeated-papers/answers';
import type { Repetition } from '#core/documents/repeated-papers/paper';
import { creditsOfRejected, papersOfRejected } from '#core/payments/bills/filing/rejected';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { untilWritten } from '#core/store/until-written';
import { getOrCreate } from '#shared/collections';
import { isOneOf } from '#shared/values';
import { parseDetermination, type VatDetermination } from '../determinations';
import type { PaperNames, Period, RunDocument } from './record';

const ANSWERS_PER_STEP = 200;
const JUDGED_ON = "iif(json_valid(v.body), v.body ->> 'date', NULL)";

/** What a run asks of a paper that only seems to repeat another. Whoever says what can be deducted of it has answered. */
const QUESTIONS: Record<Exclude<Repetition, 'sure'>, string> = {
  alike:
    'Looks like a second copy of a paper that is counted. Set what can be deducted here: none if both are one purchase.',
  corrected:
    'Looks like the correction of an earlier invoice, which is counted. If so, set that none can be deducted of the earlier one, and all here. A return that was filed with it is to be corrected. If a credit note took the earlier one back, only set all here.',
};

/**
 * What a run asks if people have said that nothing can be deducted of the other paper. That one may then be the copy, or have been
 * for private use.
 */
const OF_NOTHING_DEDUCTED =
  'Looks like another paper of a purchase of which nothing is deducted so far. Set what can be deducted here.';

/** What a run asks of a purchase whose bill was rejected. It may have been paid all the same, as by an agent. */
const OF_REJECTED_BILL = 'Its bill was rejected in To Pay, and nothing here paid it. Set what can be deducted here.';

const CREDITS_REJECTED_BILL =
  'A bill of this sum was rejected in To Pay, and nothing is deducted of it. Set what can be deducted here: none if this credit note is for that bill.';

type Judged = Pick<RunDocument, 'invoiceId' | 'status' | 'review' | 'mayRepeat'> &
  Partial<Pick<VatDetermination, 'direction' | 'lines' | 'totals' | 'summary'>>;

type Repeated = ReturnType<typeof repeatedPapers>;

/** Kept by the papers' ids, since the tab's badge, the Overview and the homes all ask for those of one quarter. */
const repetitions = untilWritten(() => new Map<string, Repeated>());

function repeatedAmong(primary: number, ids: readonly number[]): Repeated {
  return getOrCreate(repetitions(primary), ids.join(), () => repeatedPapers(ids));
}

/**
 * The papers that repeat another one, by the id of that. Those of which people have said otherwise are left out. They are needed
 * because an earlier return may have one of them.
 */
function copiesOf(
  repeated: Repeated,
  settled: ReadonlyMap<number, number>,
): Map<number | undefined, NonNullable<RunDocument['copies']>> {
  const isSure = (id: number) => repeated.get(id)?.repetition === 'sure';
  const ids = [...repeated.keys()].filter((id) => isSure(id) || !settled.get(id));
  const copies = sql<PaperNames>(`
    SELECT id AS invoiceId, vault_uid AS ref, vendor_name AS vendor, invoice_number AS number, issue_date AS date
    FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(?))
  `).all(JSON.stringify(ids));
  const told = copies.map((copy) => ({ ...copy, isSure: isSure(copy.invoiceId) }));
  return Map.groupBy(told, ({ invoiceId }) => repeated.get(invoiceId)?.of?.id);
}

/**
 * The document as one that people have put aside. Nothing is asked of it any more, and it owes nothing under reverse charge either:
 * that VAT would be owed a second time, and never deducted.
 */
function asPutAside<Document extends Judged>(document: Document): Document {
  const { lines, totals } = document;
  return {
    ...document,
    isPutAside: true,
    status: totals?.vat ? 'not-recoverable' : 'none',
    review: [],
    summary: 'Put aside: another paper of this purchase is counted.',
    ...(lines && { lines: lines.map((line) => ({ ...line, selfAssessed: 0 })) }),
    ...(totals && { totals: { ...totals, selfAssessedOutput: 0 } }),
  };
}

/** The document with the question. There is nothing to ask yet if it is still to be read, nor if it deducts nothing. */
function withQuestion<Document extends Judged>(document: Document, question: string): Document | null {
  const { status, review } = document;
  if (status === 'not-read') return null;
  if (!isOneOf(status, ['claimable', 'refund', 'review'])) return { ...document, isPutAside: true };
  // The person's answer settles all questions about the document at once, so they are shown together.
  return { ...document, status: 'review', review: [[question, ...review].join(' ')] };
}

/** What a run asks of papers whose bill people have rejected, by their ids. */
function askedOfRejected(ids: readonly number[]): ReadonlyMap<number, string> {
  return new Map([
    ...[...papersOfRejected(ids)].map((id) => [id, OF_REJECTED_BILL] as const),
    ...creditsOfRejected(ids).map((id) => [id, CREDITS_REJECTED_BILL] as const),
  ]);
}

/**
 * Answers, for each document, what the run has of it: null if it surely repeats another one. Where only a person can tell, a
 * purchase waits for them, and a sale is declared. A purchase that nobody has paid since its bill was rejected waits as well.
 */
function onceEach(
  repeated: Repeated,
  rejected: ReadonlyMap<number, string>,
  settled = settledByPeople(),
): <Document extends Judged>(document: Document) => Document | null {
  const aside = putAside(repeated, settled);
  const originals = new Set([...repeated.values()].map(({ of }) => of?.id));
  return (document) => {
    const { invoiceId, direction } = document;
    const { repetition, of } = repeated.get(invoiceId) ?? {};
    if (repetition === 'sure') return null;
    const isOpen = repetition !== undefined && !settled.has(invoiceId);
    if (direction === 'sale') return isOpen ? { ...document, mayRepeat: true } : document;
    if (aside.has(invoiceId)) return asPutAside(document);
    if (isOpen) {
      const isOfNothing = of && settled.get(of.id) === 0;
      return withQuestion(document, isOfNothing ? OF_NOTHING_DEDUCTED : QUESTIONS[repetition]);
    }
    // If a purchase has two bills, people mostly reject the second as a copy. So a paper that stands for another isn't asked about,
    // nor one about which people have already decided.
    const question = settled.has(invoiceId) || originals.has(invoiceId) ? undefined : rejected.get(invoiceId);
    return question ? withQuestion(document, question) : document;
  };
}

/**
 * Whether the run lists the document. A copy that deducts nothing, and about which nobody was asked, matters only to a return that
 * has deducted it.
 */
const isListed = ({ isPutAside, isSettled }: RunDocument) => !isPutAside || isSettled === true;

/** Loads the engine's answers. Each is long, so only the documents that are needed are held. */
export function* loadDeterminations(
  primary: number,
  invoiceIds: readonly number[],
  isNeeded: (document: RunDocument) => boolean = isListed,
): Steps<RunDocument[]> {
  yield;
  const settled = settledByPeople();
  const repeated = repeatedAmong(primary, invoiceIds);
  yield;
  const copies = copiesOf(repeated, settled);
  const once = onceEach(repeated, askedOfRejected(invoiceIds), settled);
  const documents: RunDocument[] = [];
  const rows = sql<Pick<RunDocument, 'ref' | 'vendor' | 'number'> & { body: string }>(`
    SELECT v.body, d.vault_uid AS ref, d.vendor_name AS vendor, d.invoice_number AS number
    FROM vat_determinations v LEFT JOIN parsed_invoices d ON d.id = v.invoice_id
    WHERE v.invoice_id IN (SELECT value FROM json_each(?))
  `).iterate(JSON.stringify(invoiceIds));
  yield* eachInSteps(rows, ANSWERS_PER_STEP, ({ body, ...names }) => {
    const answer = parseDetermination(body);
    if (!answer) return;
    const { invoiceId } = answer;
    const told = { isSettled: settled.has(invoiceId) || undefined, copies: copies.get(invoiceId) };
    const document = once<RunDocument>({ ...answer, ...names, ...told });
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
  return loadDeterminations(primary, idsOf(judgedIn(primary, period)), isNeeded);
}

/** The same documents with their status alone, which is faster to load than the whole answers. */
export function datedStatuses(primary: number, period: Period): Judged[] {
  const judged = judgedIn(primary, period);
  const ids = idsOf(judged);
  const once = onceEach(repeatedAmong(primary, ids), askedOfRejected(ids));
  return judged.flatMap((document) => once(document) ?? []);
}
