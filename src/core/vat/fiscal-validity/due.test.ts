/*
 * Runs fiscal checks against an offline store and verifies which documents wait for one, and when
 * they come up again. The tests insert rows or read invoices, run `ensureFiscalCheck`, and then
 * look at the stored checks, the flags or the count of documents still due. Time is moved by the
 * test clock, because an invoice dated ahead becomes due through the passing of days alone.
 */
import { expect, test } from 'vitest';
import { getTxnCompliance } from '#core/documents/compliance/reports';
import { linkDocument } from '#core/documents/links';
import { addBankConnection } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import { add, update } from '#core/store/managed-clients';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { addPayment } from '#testing/fixtures/documents';
import { addBank, column } from '#testing/fixtures/store';
import { addReadInvoice, CHARTER_COMPANY, LAW_FIRM } from '#testing/fixtures/vat';
import { FISCAL_RULES_VERSION } from '../versions';
import { storeVies } from '../vies/answers';
import { remainingToCheck } from './due';
import { ensureFiscalCheck } from './pass';

test('a document is due until it is checked under the current rules, and a payslip never is', async () => {
  await startOfflineCore();
  const checkedAt = '2025-01-01 00:00:00';
  // A null version makes the comparison in `DUE` null, which counts as due. Version 100 shows that
  // numbers are compared: as text it would sort before 5 and be checked again.
  const cases = [
    { source: null, checkedAt: null, version: FISCAL_RULES_VERSION, due: 1 },
    { source: null, checkedAt, version: null, due: 1 },
    { source: null, checkedAt, version: 'tolvik-fiscal-rules/5', due: 1 },
    { source: null, checkedAt, version: FISCAL_RULES_VERSION, due: 0 },
    // By a colleague's later release.
    { source: null, checkedAt, version: 'tolvik-fiscal-rules/100', due: 0 },
    { source: 'payslip', checkedAt: null, version: null, due: 0 },
  ];
  // Each case gets a company of its own, so the count for it can only be 0 or 1.
  for (const [index, document] of cases.entries()) {
    const { id } = add({ label: `Company ${index}`, crm_email: `office${index}@example.com` });
    sql(
      'INSERT INTO parsed_invoices (managed_client_id, source, fiscal_checked_at, fiscal_rules_version) VALUES (?, ?, ?, ?)',
    ).run(id, document.source, document.checkedAt, document.version);
    expect(remainingToCheck(id), JSON.stringify(document)).toBe(document.due);
  }
});

test('what a colleague’s computer was told of a supplier stands where nobody has asked since', async () => {
  await startOfflineCore();
  const mcId = addBank(CHARTER_COMPANY.name);
  addReadInvoice(mcId, { vendor: LAW_FIRM, vatScheme: 'reverse_charge', rate: 0 });
  const { vatId } = LAW_FIRM;
  // Stored before the first pass, so that this pass finds the answer and writes it into the checks
  // of the reverse-charge invoice.
  storeVies({ vatId, valid: false, name: null, address: null, checkedAt: '', consultation: null, requester: null });
  await ensureFiscalCheck(mcId);
  const [found] = column('SELECT fiscal_checks FROM parsed_invoices');
  expect(found).toContain(`${vatId} not registered in VIES`);

  // The first statement turns the answer round but dates it earlier, the second removes it. After
  // either one the finding has to come out word for word as before.
  const answersThere = [
    "UPDATE vies_checks SET valid = 1, checked_at = '2024-01-01 08:00:00'",
    'DELETE FROM vies_checks',
  ];
  for (const [index, query] of answersThere.entries()) {
    sql(query).run();
    // All are judged anew where the company comes to be known otherwise.
    update(mcId, { legal_name: `Aurora Yachting ${index} Ltd` });
    await ensureFiscalCheck(mcId);
    expect(column('SELECT fiscal_checks FROM parsed_invoices')).toEqual([found]);
  }
});

test('an invoice dated ahead is judged again once its day has come', async () => {
  const { clock } = await startOfflineCore();
  const mcId = addBank();
  // One date lies ahead of the clock and the other before the earliest plausible day, so both get
  // the same flag for opposite reasons.
  addReadInvoice(mcId, { issueDate: '2026-06-20' });
  addReadInvoice(mcId, { issueDate: '1926-06-20' });
  const passes = async () =>
    [await ensureFiscalCheck(mcId), await ensureFiscalCheck(mcId)].map(({ checked }) => checked);
  const misdated = () => column("SELECT issue_date FROM parsed_invoices WHERE instr(fiscal_flags, 'issue-date')");
  expect(await passes()).toEqual([2, 0]);
  expect(misdated()).toEqual(['2026-06-20', '1926-06-20']);
  await clock.jump(5 * DAY_MS);
  // Only the 2026 invoice comes up again. The one from 1926 keeps its flag, but lies below the
  // lower bound of `DAY_HAS_COME` and is not checked endlessly.
  expect(await passes()).toEqual([1, 0]);
  expect(misdated()).toEqual(['1926-06-20']);
});

test('a payment from the company’s second bank is documented once its invoice is found valid', async () => {
  const { clock } = await startOfflineCore();
  const mcId = addBank(CHARTER_COMPANY.name);
  const { id: second } = addBankConnection(mcId, 'revolut');
  const invoice = addReadInvoice(mcId, { issueDate: '2026-06-20' });
  // The invoice is stored under the first connection and the payment under the second, so a new
  // verdict has to carry across the two.
  linkDocument(invoice, addPayment(second, 't'), { txnMc: second });
  await ensureFiscalCheck(mcId);
  await clock.advance(MINUTE_MS);
  // The invoice is still dated ahead, which leaves it at 'review' and its payment without proof.
  expect(getTxnCompliance(second, 't')).toMatchObject({ status: 'unverified' });
  await clock.jump(5 * DAY_MS);
  await ensureFiscalCheck(mcId);
  await clock.advance(MINUTE_MS);
  expect(getTxnCompliance(second, 't')).toMatchObject({ status: 'complete' });
});
