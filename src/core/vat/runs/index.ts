/** Builds a period's VAT return run from the store. */

import { attempt, backgroundAfter } from '#core/base/background';
import { promptly, type Steps } from '#core/base/steps';
import { consolidateNow } from '#core/documents/consolidate';
import { countBillsToFile } from '#core/payments/bills/filing/papers';
import { primaryOf, scopeIds } from '#core/store/companies';
import { fromSnapshot, sql } from '#core/store/db';
import { hasDayShape, SECOND_MS } from '#shared/days';
import { normInvoiceNo } from '#shared/papers/invoice-numbers';
import { assessCompany } from '../assess';
import { classifyCompanyTxns } from '../bank-rows';
import { profileConfirmed } from '../law/activities';
import { runFiscalCheck, runVatPass } from '../passes';
import { bringPapers } from '../passes/papers';
import { getVatProfile } from '../profile';
import { requesterFor, runViesPass, viesCheck } from '../vies';
import { storeVies } from '../vies/answers';
import { loadDeterminations } from './answers';
import { buildRun, type RunInput } from './build';
import { filingsOf } from './filings';
import { countedDocuments, documentsFor, isBeingJudged, placeDocuments } from './period';
import { preconditions, uncheckedNumbers } from './preconditions';
import { countedIn, type FiledFigures, type Period, type VatRunPreview, type VatRunSummary } from './record';

const VIES_NUMBERS_PER_RUN = 80;
const OTHERS_AFTER_MS = 3 * SECOND_MS;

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
    documents: yield* placeDocuments(primary, { from, to }, yield* loadDeterminations(primary, invoiceIds)),
    transactions: yield* classifyCompanyTxns(primary, from, to),
    extraGaps: [],
  };
}

/** The run as the stored answers give it. Unlike `prepareVatRun`, this brings nothing up to date first. */
export async function glanceVatRun(mcId: number, from: string, to: string): Promise<VatRunSummary> {
  return buildRun(await promptly(fromSnapshot(storedInput(primaryOf(mcId), from, to))));
}

/**
 * What a period's run would file, without the rest of the run. Null while some of its documents have no answer yet: the
 * others' alone would be a wrong return. Run it `fromSnapshot`.
 */
export function* glanceFilings(mcId: number, from: string, to: string): Steps<FiledFigures | null> {
  const primary = primaryOf(mcId);
  if (isBeingJudged(primary, { from, to })) return null;
  const counted = yield* countedDocuments(primary, { from, to });
  const { returns, refunds } = filingsOf(counted, getVatProfile(primary), { from, to });
  return {
    returns: returns.map(({ country, currency, netDue, otherFiling }) => ({ country, currency, netDue, otherFiling })),
    refunds: refunds.map(({ country, currency, vat }) => ({ country, currency, vat })),
  };
}

/** Checks the VAT numbers of the run's customers. The regular VIES pass only checks suppliers. */
async function checkCustomers(primary: number, invoiceIds: number[], period: Period): Promise<void> {
  const documents = await promptly(fromSnapshot(loadDeterminations(primary, invoiceIds)));
  const sales = countedIn(documents, period).filter(({ direction }) => direction === 'sale');
  const requester = requesterFor(primary);
  for (const vatId of [...uncheckedNumbers(sales)].slice(0, VIES_NUMBERS_PER_RUN)) {
    const answer = await viesCheck(vatId, null, requester);
    if (answer) storeVies({ ...answer, vatId });
  }
  // Whether a sale bears VAT depends on the customer's number, so the documents are judged again.
  await assessCompany(primary, invoiceIds);
}

/** Checks and assesses the documents that the run depends on, and answers their ids. */
async function judgeStored(primary: number, from: string, to: string): Promise<number[]> {
  for (const id of scopeIds(primary)) await runFiscalCheck(id);
  const invoiceIds = documentsFor(primary, from, to);
  await assessCompany(primary, invoiceIds);
  return invoiceIds;
}

/**
 * Folds copies of the period's invoices into one, and answers how many. An invoice may have been stored twice since the last fold,
 * as a scan and as a bill's file, and its VAT must not count twice.
 */
async function foldCopies(primary: number, invoiceIds: number[]): Promise<number> {
  const rows = sql<{ number: string; total: number }>(`
    SELECT invoice_number AS number, abs(total) AS total FROM parsed_invoices
    WHERE id IN (SELECT value FROM json_each(?)) AND invoice_number <> '' AND total IS NOT NULL
  `).all(JSON.stringify(invoiceIds));
  // This only finds out whether a fold is worth its time, as it reads every document of the company. It decides by itself which are
  // copies.
  const alike = new Set(rows.map(({ number, total }) => `${normInvoiceNo(number)}|${total}`));
  let folded = 0;
  if (alike.size < rows.length) {
    await attempt('[vat] folding copies', async () => {
      folded = (await consolidateNow([primary])).merged;
    });
  }
  return folded;
}

/**
 * Brings the documents up to date on which the period's VAT rests, and answers their ids. Every screen that shows its figures
 * begins with this, so that all show the same ones, whichever is opened first.
 */
export async function judgeDocuments(mcId: number, from: string, to: string): Promise<number[]> {
  const primary = primaryOf(mcId);
  // The service is asked at the same time, since it rarely has a bill or an invoice that isn't here yet.
  const papers = bringPapers(primary);
  const invoiceIds = await judgeStored(primary, from, to);
  const mayHaveAdded = await papers;
  const folded = await foldCopies(primary, mayHaveAdded ? documentsFor(primary, from, to) : invoiceIds);
  return mayHaveAdded || folded > 0 ? judgeStored(primary, from, to) : invoiceIds;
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
  const invoiceIds = await judgeDocuments(primary, from, to);
  if (askVies) await attempt('[vat] VIES for customers', () => checkCustomers(primary, invoiceIds, { from, to }));

  const input = await promptly(fromSnapshot(storedInput(primary, from, to, invoiceIds)));
  // This judges the documents of other days. It waits a little, so that the screen which shows the run is served first.
  backgroundAfter(OTHERS_AFTER_MS, '[vat] pass', () => runVatPass(primary));
  return {
    summary: {
      ...buildRun({ ...input, extraGaps: preconditions(input) }),
      billsToPay: countBillsToFile(primary, from, to),
    },
    items: { documents: countedIn(input.documents, input), transactions: input.transactions },
  };
}
