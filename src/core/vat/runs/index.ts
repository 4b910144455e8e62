/** Builds a period's VAT return run from the store. */

import { attempt } from '#core/base/background';
import { eachInSteps, type Steps } from '#core/base/steps';
import { bringPaidBillsFor } from '#core/payments/bills/filing';
import { primaryOf, scopeIds, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { hasDayShape } from '#shared/days';
import { assessCompany } from '../assess';
import { classifyCompanyTxns } from '../bank-rows';
import { parseDetermination, type VatDetermination } from '../determinations';
import { profileConfirmed } from '../law/activities';
import { runFiscalCheck } from '../passes';
import { getVatProfile } from '../profile';
import { requesterFor, runViesPass, viesCheck } from '../vies';
import { storeVies } from '../vies/answers';
import { buildRun, type RunInput } from './build';
import { refundClaims, returnDrafts } from './filings';
import { preconditions, uncheckedNumbers } from './gaps';
import { datedWithin, type RunDocument, type VatRunPreview, type VatRunSummary } from './record';

const VIES_NUMBERS_PER_RUN = 80;
const ANSWERS_PER_STEP = 200;

/** Every stored answer of the company that can be read. */
export function loadDeterminations(primary: number): RunDocument[] {
  const scope = scopeSql(primary, 'd.managed_client_id');
  const rows = sql<Pick<RunDocument, 'ref' | 'vendor' | 'number'> & { body: string }>(`
    SELECT v.body, d.vault_uid AS ref, d.vendor_name AS vendor, d.invoice_number AS number
    FROM vat_determinations v JOIN parsed_invoices d ON d.id = v.invoice_id WHERE ${scope.sql} ORDER BY d.id
  `).all(...scope.args);
  return rows.flatMap(({ body, ...names }) => {
    const answer = parseDetermination(body);
    return answer ? [{ ...answer, ...names }] : [];
  });
}

function storedInput(primary: number, from: string, to: string): RunInput {
  const profile = getVatProfile(primary);
  return {
    mcId: primary,
    from,
    to,
    profile,
    profileConfirmed: profileConfirmed(profile),
    documents: loadDeterminations(primary),
    transactions: classifyCompanyTxns(primary, from, to),
    extraGaps: [],
  };
}

/** The run as the stored answers give it; nothing is brought up to date. */
export function glanceVatRun(mcId: number, from: string, to: string): VatRunSummary {
  return buildRun(storedInput(primaryOf(mcId), from, to));
}

/** What a period's run would file, without the rest of the run. Run it `fromSnapshot`. */
export function* glanceFilings(
  mcId: number,
  from: string,
  to: string,
): Steps<Pick<VatRunSummary, 'returns' | 'refunds'>> {
  const primary = primaryOf(mcId);
  const scope = scopeSql(primary);
  const answers = sql<string | null>(`
    SELECT iif(json_valid(body) AND body ->> 'date' BETWEEN ? AND ?, body, NULL) FROM vat_determinations WHERE ${scope.sql}
  `).pluck();
  const documents: VatDetermination[] = [];
  yield* eachInSteps(answers.iterate(from, to, ...scope.args), ANSWERS_PER_STEP, (body) => {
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
async function checkCustomers(primary: number, from: string, to: string): Promise<void> {
  const sales = datedWithin(loadDeterminations(primary), { from, to }).filter(({ direction }) => direction === 'sale');
  const requester = requesterFor(primary);
  for (const vatId of [...uncheckedNumbers(sales)].slice(0, VIES_NUMBERS_PER_RUN)) {
    const answer = await viesCheck(vatId, null, requester);
    if (answer) storeVies({ ...answer, vatId });
  }
  // How a sale is taxed depends on the answer.
  assessCompany(primary);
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
  await bringPaidBillsFor(primary);
  for (const id of scopeIds(primary)) await runFiscalCheck(id);
  assessCompany(primary);
  if (askVies) await attempt('[vat] VIES for customers', () => checkCustomers(primary, from, to));

  const input = storedInput(primary, from, to);
  return {
    summary: buildRun({ ...input, extraGaps: preconditions(primary, input.documents, from, to) }),
    items: { documents: datedWithin(input.documents, input), transactions: input.transactions },
  };
}
