/** Builds a period's VAT return run from the store. */

import { attempt, backgroundAfter } from '#core/base/background';
import { eachInSteps, promptly, type Steps } from '#core/base/steps';
import { consolidateNow } from '#core/documents/consolidate';
import { normInvoiceNo } from '#core/documents/consolidate/keys';
import { bringPaidBillsFor } from '#core/payments/bills/filing';
import { primaryOf, scopeIds, scopeSql } from '#core/store/companies';
import { fromSnapshot, sql } from '#core/store/db';
import { hasDayShape, SECOND_MS } from '#shared/days';
import { assessCompany } from '../assess';
import { classifyCompanyTxns } from '../bank-rows';
import { parseDetermination, type VatDetermination } from '../determinations';
import { profileConfirmed } from '../law/activities';
import { runFiscalCheck, runVatPass } from '../passes';
import { getVatProfile } from '../profile';
import { requesterFor, runViesPass, viesCheck } from '../vies';
import { storeVies } from '../vies/answers';
import { buildRun, type RunInput } from './build';
import { refundClaims, returnDrafts } from './filings';
import { preconditions, uncheckedNumbers } from './gaps';
import { datedWithin, type Period, type RunDocument, type VatRunPreview, type VatRunSummary } from './record';

const VIES_NUMBERS_PER_RUN = 80;
const ANSWERS_PER_STEP = 200;
const OTHERS_AFTER_MS = 3 * SECOND_MS;

/** The days that a reading names. Written as in their index, which spares the query every reading. */
const ISSUED = `CASE WHEN json_valid(parsed_json) THEN
  CASE json_type(parsed_json, '$.issueDate') WHEN 'text' THEN parsed_json ->> 'issueDate' END END`;
const SUPPLIED = "iif(json_valid(parsed_json), parsed_json ->> 'supplyDate', NULL)";

/**
 * The documents that a run of these days depends on, as their readings are now: those dated within them, those without
 * a date, and the company's first, which tells the versions.
 */
function documentsFor(primary: number, from: string, to: string): number[] {
  const scope = scopeSql(primary);
  return sql<number>(`
    SELECT id FROM parsed_invoices WHERE ${scope.sql} AND (
      id = (SELECT min(id) FROM parsed_invoices WHERE ${scope.sql})
      OR trim(coalesce(${ISSUED}, '')) = '' OR ${ISSUED} BETWEEN ? AND ? OR ${SUPPLIED} BETWEEN ? AND ?
    )
  `)
    .pluck()
    .all(...scope.args, ...scope.args, from, to, from, to);
}

/** Their stored answers, as far as they can be read. */
function* loadDeterminations(invoiceIds: number[]): Steps<RunDocument[]> {
  const documents: RunDocument[] = [];
  const rows = sql<Pick<RunDocument, 'ref' | 'vendor' | 'number'> & { body: string }>(`
    SELECT v.body, d.vault_uid AS ref, d.vendor_name AS vendor, d.invoice_number AS number
    FROM vat_determinations v JOIN parsed_invoices d ON d.id = v.invoice_id
    WHERE d.id IN (SELECT value FROM json_each(?)) ORDER BY d.id
  `).iterate(JSON.stringify(invoiceIds));
  yield* eachInSteps(rows, ANSWERS_PER_STEP, ({ body, ...names }) => {
    const answer = parseDetermination(body);
    if (answer) documents.push({ ...answer, ...names });
  });
  return documents;
}

function* storedInput(
  primary: number,
  from: string,
  to: string,
  invoiceIds = documentsFor(primary, from, to),
): Steps<RunInput> {
  const profile = getVatProfile(primary);
  return {
    mcId: primary,
    from,
    to,
    profile,
    profileConfirmed: profileConfirmed(profile),
    documents: yield* loadDeterminations(invoiceIds),
    transactions: yield* classifyCompanyTxns(primary, from, to),
    extraGaps: [],
  };
}

/** The run as the stored answers give it; nothing is brought up to date. */
export async function glanceVatRun(mcId: number, from: string, to: string): Promise<VatRunSummary> {
  return buildRun(await promptly(fromSnapshot(storedInput(primaryOf(mcId), from, to))));
}

/** What a period's run would file, without the rest of the run. Run it `fromSnapshot`. */
export function* glanceFilings(
  mcId: number,
  from: string,
  to: string,
): Steps<Pick<VatRunSummary, 'returns' | 'refunds'>> {
  const primary = primaryOf(mcId);
  const scope = scopeSql(primary);
  const answers = sql<string>(`
    SELECT body FROM vat_determinations
    WHERE ${scope.sql} AND iif(json_valid(body), body ->> 'date', NULL) BETWEEN ? AND ?
  `).pluck();
  const documents: VatDetermination[] = [];
  yield* eachInSteps(answers.iterate(...scope.args, from, to), ANSWERS_PER_STEP, (body) => {
    const answer = parseDetermination(body);
    if (answer) documents.push(answer);
  });
  // To sort them in the query, SQLite would read every answer before it gives the first.
  documents.sort((a, b) => a.invoiceId - b.invoiceId);
  const profile = getVatProfile(primary);
  return {
    returns: returnDrafts(documents, profile, { from, to }),
    refunds: refundClaims(documents, profile, { from, to }),
  };
}

/** The VIES pass knows only suppliers, while a run also wants the numbers of its customers checked. */
async function checkCustomers(primary: number, invoiceIds: number[], period: Period): Promise<void> {
  const documents = await promptly(fromSnapshot(loadDeterminations(invoiceIds)));
  const sales = datedWithin(documents, period).filter(({ direction }) => direction === 'sale');
  const requester = requesterFor(primary);
  for (const vatId of [...uncheckedNumbers(sales)].slice(0, VIES_NUMBERS_PER_RUN)) {
    const answer = await viesCheck(vatId, null, requester);
    if (answer) storeVies({ ...answer, vatId });
  }
  // How a sale is taxed depends on the answer.
  await assessCompany(primary, invoiceIds);
}

/** Checks and assesses the documents that the run depends on, and answers their ids. */
async function judgeDocuments(primary: number, from: string, to: string): Promise<number[]> {
  for (const id of scopeIds(primary)) await runFiscalCheck(id);
  const invoiceIds = documentsFor(primary, from, to);
  await assessCompany(primary, invoiceIds);
  return invoiceIds;
}

/**
 * Answers how many copies it folded. An invoice may have been stored twice since the last fold, as a scan and as a bill's
 * file, and its VAT must not count twice.
 */
async function foldCopies(primary: number, invoiceIds: number[]): Promise<number> {
  const rows = sql<{ number: string; total: number }>(`
    SELECT invoice_number AS number, total FROM parsed_invoices
    WHERE id IN (SELECT value FROM json_each(?)) AND invoice_number <> '' AND total IS NOT NULL
  `).all(JSON.stringify(invoiceIds));
  // Whether these are copies is for the fold to say, which reads every document of the company.
  const alike = new Set(rows.map(({ number, total }) => `${normInvoiceNo(number)}|${total}`));
  let folded = 0;
  if (alike.size < rows.length) {
    await attempt('[vat] folding copies', async () => {
      folded = (await consolidateNow([primary])).merged;
    });
  }
  return folded;
}

/** Brings the inputs up to date and builds the run. An update that fails leaves it to be built from what is there. */
export async function prepareVatRun(
  mcId: number,
  from: string,
  to: string,
  { askVies = false } = {},
): Promise<VatRunPreview> {
  if (!hasDayShape(from) || !hasDayShape(to) || from > to) throw new Error('A period needs a start and an end date');
  const primary = primaryOf(mcId);
  if (askVies) await attempt('[vat] VIES pass', () => runViesPass(primary, VIES_NUMBERS_PER_RUN));
  // The service is asked meanwhile, and rarely has a bill that is not here yet.
  const bills = bringPaidBillsFor(primary);
  let invoiceIds = await judgeDocuments(primary, from, to);
  const mayHaveAdded = await bills;
  const folded = await foldCopies(primary, mayHaveAdded ? documentsFor(primary, from, to) : invoiceIds);
  if (mayHaveAdded || folded > 0) invoiceIds = await judgeDocuments(primary, from, to);
  if (askVies) await attempt('[vat] VIES for customers', () => checkCustomers(primary, invoiceIds, { from, to }));

  const input = await promptly(fromSnapshot(storedInput(primary, from, to, invoiceIds)));
  // For the documents of other days. It lets the reads go first that follow a run on screen.
  backgroundAfter(OTHERS_AFTER_MS, '[vat] pass', () => runVatPass(primary));
  return {
    summary: buildRun({ ...input, extraGaps: preconditions(primary, input.documents, from, to) }),
    items: { documents: datedWithin(input.documents, input), transactions: input.transactions },
  };
}
